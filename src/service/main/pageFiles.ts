import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import type { PageRequest, PageResponse } from '../../shell/index.ts';

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.onnx': 'application/octet-stream',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/**
 * Only what was built for it. The worklets that cut sound into pieces are made in the page, and the few lines that fetch a
 * view ahead stand in it.
 */
function securityPolicyOf(body: Buffer, type: string): string {
  const inline = type === '.html' ? /<script>(.*?)<\/script>/s.exec(body.toString())?.[1] : undefined;
  const known = inline ? ` 'sha256-${createHash('sha256').update(inline).digest('base64')}'` : '';
  return `script-src 'self'${known} blob: 'wasm-unsafe-eval'; object-src 'none'; base-uri 'none'`;
}

const NOT_FOUND: PageResponse = { status: 404, headers: { 'content-type': 'text/plain' }, body: 'Not found' };

/** Null for an address that leaves the folder. */
function fileBelow(folder: string, pathname: string): string | null {
  const path = normalize(join(folder, decodeURIComponent(pathname)));
  return path.startsWith(folder + sep) ? path : null;
}

/** Serves the built page and its assets. Every window loads the one page; its query says which role it plays. */
export function pageFiles(folder: string): (request: PageRequest) => Promise<PageResponse> {
  return async ({ url: { pathname }, method }) => {
    if (method !== 'GET') return { status: 405 };
    try {
      const path = fileBelow(folder, pathname === '/' ? '/index.html' : pathname);
      if (!path) return NOT_FOUND;
      const body = await readFile(path);
      const type = extname(path);
      const headers = {
        'content-type': MEDIA_TYPES[type] ?? 'application/octet-stream',
        // The names of built assets change with their content.
        'content-security-policy': securityPolicyOf(body, type),
        'cache-control': pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-store',
      };
      return { status: 200, headers, body };
    } catch {
      return NOT_FOUND;
    }
  };
}
