import { readFileSync } from 'node:fs';

const MACOS_VERSION_FILE = '/System/Library/CoreServices/SystemVersion.plist';

/** The version of macOS, such as "15.5"; undefined elsewhere and where it cannot be told. */
export function getMacOSVersion(): string | undefined {
  if (process.platform !== 'darwin') return undefined;
  try {
    const facts = readFileSync(MACOS_VERSION_FILE, 'utf8');
    return /<key>ProductVersion<\/key>\s*<string>([\d.]+)</.exec(facts)?.[1];
  } catch {
    return undefined;
  }
}
