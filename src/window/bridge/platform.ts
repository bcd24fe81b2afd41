import type { Platform } from '../../shared/platform.ts';

/** The service's name for the system that the browser names, as in "Linux x86_64" or "MacIntel". */
export function platformOf(browserPlatform: string): Platform {
  if (browserPlatform.startsWith('Mac')) return 'darwin';
  return browserPlatform.startsWith('Win') ? 'win32' : 'linux';
}
