import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';

/** Gives this test file a temporary folder of its own. Answers how to list what the service left there. */
export function privateTemp(): () => string[] {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-io-test-'));
  vi.stubEnv('TMPDIR', folder);
  afterAll(() => rmSync(folder, { recursive: true, force: true }));
  return () => readdirSync(folder).filter((name) => /^orvane-(?!test|storage-test|audio-host)/.test(name));
}
