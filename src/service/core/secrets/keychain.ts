import { createRequire } from 'node:module';
import { PRODUCT_NAME } from '../../../shared/brand.ts';
import { runProgram } from '../processes/runProgram.ts';

export const SERVICE = PRODUCT_NAME;
const ACCOUNT = 'nwxbcdk-rjapbf-fvx';

/** One item of the operating system's keychain. Each call fails when the keychain is missing or locked. */
export interface KeychainItem {
  read(): Promise<string | null>;
  write(value: string): Promise<void>;
}

/** Writes what comes on its input; without input it prints what is stored. */
const PROGRAM = `
  const [library, service, account] = process.argv.slice(1);
  try {
    const entry = new (require(library).Entry)(service, account, { linux: { store: 'secret-service' } });
    const value = require('node:fs').readFileSync(0, 'utf8');
    if (value) entry.setPassword(value);
    else process.stdout.write(entry.getPassword() ?? '');
  } catch (error) {
    process.stderr.write(error.message);
    process.exitCode = 1;
  }`;

/**
 * Each call is a short process of its own. A keychain that asks for its password blocks the caller's thread, and a
 * process with such a thread cannot end. `signal` gives up the wait.
 */
export function keychainItem(signal?: AbortSignal): KeychainItem {
  const ask = async (input: string) => {
    const library = createRequire(import.meta.url).resolve('@napi-rs/keyring');
    const args = ['-e', PROGRAM, library, SERVICE, ACCOUNT];
    const { code, stdout, stderr } = await runProgram(process.execPath, args, {
      input,
      signal,
      endsWithService: true,
    });
    if (code !== 0) throw new Error(stderr || 'The keychain did not answer');
    return stdout;
  };
  return {
    read: async () => (await ask('')) || null,
    write: async (value) => void (await ask(value)),
  };
}
