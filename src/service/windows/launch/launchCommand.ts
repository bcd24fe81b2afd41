import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { ownAppImage } from '../../core/processes/ownAppImage.ts';
import { lastingPath } from '../../core/processes/packageFolder.ts';

interface RunningProgram {
  env: Environment;
  execPath: string;
  /** The script that it runs. */
  script: string;
  /** The folder that holds `package.json`. */
  source: string;
}

/** The file that a packaged program was started from, and that brings its newest version. */
export function packagedStarter({
  env,
  execPath,
  source,
}: Pick<RunningProgram, 'env' | 'execPath' | 'source'>): string | null {
  // The process itself runs from a folder that is gone when it ends
  const appImage = ownAppImage(env, { source });
  if (appImage || !execPath.endsWith('-app')) return appImage;
  // Packages put a starting script in front of the program, under its plain name
  const script = lastingPath(execPath.slice(0, -'-app'.length), { source });
  return existsSync(script) ? script : null;
}

/** What a user starts to get this program: it lives longer than the process and sets up what the process needs. */
export function resolveLaunchCommand(program: RunningProgram): string[] {
  const script = join(program.source, 'scripts/start');
  const starter = packagedStarter(program) ?? (existsSync(script) ? script : null);
  return starter ? [starter] : [program.execPath, program.script];
}
