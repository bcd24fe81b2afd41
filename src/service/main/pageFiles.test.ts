import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { pageFiles } from './pageFiles.ts';

let root: string;
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'orvane-pages-'));
  mkdirSync(join(root, 'window', 'assets'), { recursive: true });
  writeFileSync(join(root, 'window', 'index.html'), '<p>');
  writeFileSync(join(root, 'window', 'assets', 'a b.js'), '1');
  writeFileSync(join(root, 'windowsecret'), 's');
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

it.each([
  ['/?role=pill', 200, 'text/html; charset=utf-8'],
  ['/assets/a%20b.js', 200, 'text/javascript; charset=utf-8'],
  ['/assets', 404, 'text/plain'],
  ['/..%2fwindowsecret', 404, 'text/plain'],
  ['/%ff', 404, 'text/plain'],
])('%s: %s', async (path, status, type) => {
  const url = new URL(path, 'https://app.orvane.localhost');
  const response = await pageFiles(join(root, 'window'))({ url, method: 'GET', headers: {} });
  expect([response.status, response.headers?.['content-type']]).toEqual([status, type]);
});

it('lets the page run its own lines, and no other that might get into it', async () => {
  writeFileSync(join(root, 'window', 'index.html'), '<script>\nfetchAhead();</script><p>');
  const url = new URL('/', 'https://app.orvane.localhost');
  const { headers } = await pageFiles(join(root, 'window'))({ url, method: 'GET', headers: {} });
  const hash = createHash('sha256').update('\nfetchAhead();').digest('base64');
  expect(headers?.['content-security-policy']).toMatch(`script-src 'self' 'sha256-${hash}' blob:`);
});
