// Bundles each program of src/engines into `<resources>/bin/engines`, and lays a launcher under its name beside that.
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import { ENGINE_PROGRAMS } from '../src/engines/programs.ts';
import { nodeLauncher } from './package/nodeLauncher.ts';

const NATIVE_PACKAGES = ['better-sqlite3', 'onnxruntime-node', 'sherpa-onnx-node', 'sqlite-vec'];

/** Builds the programs whose names begin with one of `only`, or all. */
export async function buildEngines(resources: string, only: readonly string[] = ['']): Promise<void> {
  const bin = join(resources, 'bin');
  mkdirSync(bin, { recursive: true });
  const programs = Object.entries(ENGINE_PROGRAMS).filter(([name]) =>
    only.some((one) => name.startsWith(one)),
  );
  await Promise.all(
    programs.map(async ([name, source]) => {
      await build({
        input: join(import.meta.dirname, '../src/engines', source),
        platform: 'node',
        external: NATIVE_PACKAGES,
        logLevel: 'warn',
        output: { file: join(bin, 'engines', `${name}.mjs`), format: 'esm', codeSplitting: false },
      });
      // The program keeps the launcher's process id, and its name shows in the command line
      writeFileSync(join(bin, `${name}.new`), nodeLauncher(`engines/${name}.mjs`), { mode: 0o755 });
      renameSync(join(bin, `${name}.new`), join(bin, name));
    }),
  );
}

if (import.meta.filename === process.argv[1]) await buildEngines('resources');
