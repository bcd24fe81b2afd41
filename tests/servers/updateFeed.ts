// Serves releases as the maker's host does, signed with a key of its own.
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { describeRelease } from '../../scripts/package/describeRelease.ts';

export interface UpdateFeed {
  /** What a build for this feed has in its environment. */
  readonly env: Readonly<Record<string, string>>;
  /** What is served, by path. A test may spoil it. */
  readonly files: Map<string, string>;
  /** The paths that were asked for. */
  readonly requests: string[];
  publish(version: string, appImage: string): void;
  stop(): Promise<void>;
}

export async function startUpdateFeed(): Promise<UpdateFeed> {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const files = new Map<string, string>();
  const requests: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    requests.push(url);
    const file = files.get(url);
    response.writeHead(file === undefined ? 404 : 200).end(file);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    env: {
      ORVANE_UPDATE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/updates`,
      ORVANE_UPDATE_PUBLIC_KEY: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    },
    files,
    requests,
    publish(version, appImage) {
      const path = `Orvane-${version}.AppImage`;
      files.set(`/updates/latest/${path}`, appImage);
      const release = { version, path, appImage: Buffer.from(appImage) };
      files.set('/updates/latest/latest-linux.yml', describeRelease(release, privateKey));
    },
    async stop() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
