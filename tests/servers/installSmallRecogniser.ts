import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';

const PROGRAM = 'whisper-server';

/**
 * Puts the small recogniser into a folder of resources under the speech server's name. The application started with
 * `ORVANE_RESOURCES` set to that folder runs it as it runs the real one. Answers the program's path.
 */
export async function installSmallRecogniser(resources: string): Promise<string> {
  const bin = join(resources, 'bin');
  mkdirSync(bin, { recursive: true });
  await build({
    input: join(import.meta.dirname, 'smallRecogniser.ts'),
    platform: 'node',
    logLevel: 'warn',
    output: { file: join(bin, `${PROGRAM}.mjs`), format: 'esm' },
  });
  const program = join(bin, PROGRAM);
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "$0.mjs" "$@"\n`);
  chmodSync(program, 0o755);
  return program;
}

if (import.meta.filename === process.argv[1]) {
  console.log(await installSmallRecogniser(process.argv[2] ?? 'build/development'));
}
