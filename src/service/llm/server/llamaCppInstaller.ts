import { mkdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../shared/messageOf.ts';
import { mayExecute } from '../../core/processes/binaryResolver.ts';
import { programName } from '../../core/processes/helperPrograms.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

const PROGRAM = programName('llama-server');
const ANSWER_TIMEOUT_MS = 5000;
const BY_HAND =
  'Please install llama.cpp by hand (on macOS: brew install llama.cpp), or make sure that llama-server ships with the application.';

async function findOnSearchPath(): Promise<string | null> {
  const lookup = process.platform === 'win32' ? 'where.exe' : 'which';
  const { code, stdout } = await runProgram(lookup, [PROGRAM], { timeoutMs: ANSWER_TIMEOUT_MS });
  return (code === 0 && stdout.trim().split(/\r?\n/)[0]) || null;
}

async function versionOf(program: string): Promise<string | null> {
  const { stdout, stderr } = await runProgram(program, ['--version'], { timeoutMs: ANSWER_TIMEOUT_MS });
  return /^version: (.+)$/m.exec(`${stdout}\n${stderr}`)?.[1]?.trim() ?? null;
}

/** Tells of a server that the user installed. It installs none, and does not decide which one runs. */
export function llamaCppInstaller(userData: string) {
  const folder = join(userData, 'llama-cpp');
  const installed = join(folder, PROGRAM);
  return {
    async check() {
      const program = (await findOnSearchPath()) ?? (mayExecute(installed) ? installed : null);
      return { isInstalled: program !== null, version: program && (await versionOf(program)) };
    },
    install: () =>
      mkdir(folder, { recursive: true }).then(
        () => ({ success: false, message: BY_HAND }),
        (failure) => ({ success: false, message: `Installation failed: ${messageOf(failure)}` }),
      ),
    /** Never touches a program on the search path. */
    uninstall: () =>
      unlink(installed).then(
        () => ({ success: true }),
        (failure) => ({ success: false, message: `Uninstall failed: ${messageOf(failure)}` }),
      ),
  };
}
