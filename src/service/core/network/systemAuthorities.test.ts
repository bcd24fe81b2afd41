/*
 * Checks that a certificate from a bundle file is accepted for connections once
 * `trustSystemAuthorities` has run. The test makes a self-signed certificate with `openssl`,
 * serves HTTPS with it, and sees a fetch fail before the call and succeed after it.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { expect, it } from 'vitest';
import { trustSystemAuthorities } from './systemAuthorities.ts';

it("connects to a server that only the system's authorities vouch for, and reads them once", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-ca-'));
  const [key, cert] = ['key.pem', 'cert.pem'].map((name) => join(folder, name)) as [string, string];
  // The host name is checked against the alternative name, so the certificate has to list
  // `localhost` there.
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
  execFileSync(
    'openssl',
    ['req', '-x509', '-newkey', 'ed25519', '-nodes', '-keyout', key, '-out', cert, ...subject],
    {
      stdio: 'ignore',
    },
  );
  const server = createServer({ key: readFileSync(key), cert: readFileSync(cert) }, (_request, response) =>
    response.end('welcome'),
  ).listen(0, 'localhost');
  await once(server, 'listening');
  const address = `https://localhost:${(server.address() as AddressInfo).port}`;
  // `trustSystemAuthorities` replaces this function on the shared `tls` module, so the original is
  // kept to be put back.
  const { createSecureContext } = tls;
  try {
    await expect(fetch(address)).rejects.toThrow();
    // The unreadable first path counts as empty, and the search moves on to the next bundle.
    trustSystemAuthorities([join(folder, 'missing.pem'), cert]);
    for (let connection = 0; connection < 2; connection++) {
      // Closing each connection forces the second round to open a new one.
      const response = await fetch(address, { headers: { connection: 'close' } });
      expect(await response.text()).toBe('welcome');
      // The second round succeeds without the file, which shows that it was read only once.
      rmSync(cert, { force: true });
    }
  } finally {
    tls.createSecureContext = createSecureContext;
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true });
  }
});
