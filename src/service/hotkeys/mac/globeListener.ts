import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { becomesExecutable, helperPlaces } from '../../core/processes/binaryResolver.ts';

const PROGRAM = 'macos-globe-listener';
const HOW_TO_BUILD = `Build ${PROGRAM} for this machine and put it into resources/bin.`;

const MAGIC = 0xfeedfacf;
/** The machines that a program can be made for, by the number in its file. */
const MACHINES: ReadonlyMap<number, string> = new Map([
  [0x0100000c, 'arm64'],
  [0x01000007, 'x86_64'],
]);
const WANTED: Partial<Record<NodeJS.Architecture, string>> = { arm64: 'arm64', x64: 'x86_64' };

/** The listener's place. Throws a text for the user when there is none that runs on this machine. */
export function resolveListenerBinary(logger: Logger, folders = applicationFolders()): string {
  const path = helperPlaces(PROGRAM, folders).find((place) => attempt(() => statSync(place).isFile(), false));
  if (path === undefined) throw new Error(`macOS Globe listener binary not found. ${HOW_TO_BUILD}`);
  const start = attempt(() => readStart(path), null);
  if (!start) logger.warn('Could not verify binary architecture', { path }, 'hotkey');
  const mismatch = start && checkArchMismatch(start);
  if (mismatch !== null) throw new Error(mismatch);
  if (!becomesExecutable(path))
    throw new Error(`macOS Globe listener is not executable and chmod failed: ${path}`);
  return path;
}

/** Why a program that begins so does not run here, which the system itself says less clearly. Null when it does. */
export function checkArchMismatch(start: Buffer, arch: NodeJS.Architecture = process.arch): string | null {
  const magic = start.readUInt32LE(0);
  if (magic !== MAGIC) {
    return `Globe listener binary is not a valid 64-bit Mach-O file (magic: 0x${magic.toString(16)})`;
  }
  const machine = start.readUInt32LE(4);
  const made = MACHINES.get(machine) ?? `unknown(0x${machine.toString(16)})`;
  if (WANTED[arch] === undefined || WANTED[arch] === made) return null;
  return `Globe listener binary architecture mismatch: binary is ${made} but this Mac requires ${arch}. The app may have been built incorrectly. Try reinstalling. ${HOW_TO_BUILD}`;
}

function readStart(path: string): Buffer {
  const start = Buffer.alloc(8);
  const file = openSync(path, 'r');
  readSync(file, start);
  closeSync(file);
  return start;
}
