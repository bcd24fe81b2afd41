import { accessSync, constants, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';

/** Anybody may read a game pad; what the user types is only for those who were given the right. */
export function canReadKeyboards(folder = '/dev/input/by-path'): boolean {
  const devices = attempt(() => readdirSync(folder), []).filter((name) => name.endsWith('-kbd'));
  return devices.some((name) =>
    attempt(() => {
      accessSync(join(folder, name), constants.R_OK);
      return true;
    }, false),
  );
}
