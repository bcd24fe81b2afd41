import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';

const MACHINE = `${process.platform}-${process.arch}`;
const WHISPER = 'whisper-server';
const PROGRAMS = {
  [WHISPER]: 'smallRecogniser.ts',
  [`sherpa-onnx-ws-${MACHINE}`]: 'smallSherpaServer.ts',
  [`sherpa-onnx-online-ws-${MACHINE}`]: 'smallSherpaServer.ts',
};

/**
 * Puts the small recogniser into a folder of resources under the speech servers' names. The application started with
 * `ORVANE_RESOURCES` set to that folder runs it as it runs the real ones. Answers the whisper server's path.
 */
export async function installSmallRecogniser(resources: string): Promise<string> {
  const bin = join(resources, 'bin');
  mkdirSync(bin, { recursive: true });
  await build({
    input: Object.fromEntries(
      Object.entries(PROGRAMS).map(([name, source]) => [name, join(import.meta.dirname, source)]),
    ),
    platform: 'node',
    logLevel: 'warn',
    output: { dir: bin, format: 'esm', entryFileNames: '[name].mjs', chunkFileNames: '[name]-[hash].mjs' },
  });
  for (const name of Object.keys(PROGRAMS)) {
    const program = join(bin, name);
    writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "$0.mjs" "$@"\n`);
    chmodSync(program, 0o755);
  }
  return join(bin, WHISPER);
}

if (import.meta.filename === process.argv[1]) {
  console.log(await installSmallRecogniser(process.argv[2] ?? 'build/development'));
}
