import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Environment } from '../../../shared/brand.ts';
import { ownAppImage } from '../../core/processes/ownAppImage.ts';

export interface RunningProgram {
  env: Environment;
  execPath: string;
  /** The script that it runs. */
  script: string;
  /** The folder that holds `package.json`. */
  source: string;
}

/** What a user starts to get this program: it lives longer than the process and sets up what the process needs. */
export function resolveLaunchCommand({ env, execPath, script, source }: RunningProgram): string[] {
  // The process itself runs from a folder that is gone when it ends
  const appImage = ownAppImage(env, { source });
  if (appImage) return [appImage];
  // Packages put a starting script in front of the program, under its plain name
  const packaged = execPath.endsWith('-app') ? execPath.slice(0, -'-app'.length) : '';
  const starter = [packaged, join(source, 'scripts/start')].find((path) => path && existsSync(path));
  return starter ? [starter] : [execPath, script];
}
