import { spawn } from 'node:child_process';
import type { Environment } from '../../shared/brand.ts';

const OZONE_PLATFORM_PREFIX = '--ozone-platform=';
const XWAYLAND_FLAG = `${OZONE_PLATFORM_PREFIX}x11`;

/** The pill's placement and the global shortcuts need X11, which a Wayland desktop offers through XWayland. */
export const shouldForceXWayland = (
  argv: readonly string[],
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): boolean =>
  platform === 'linux' &&
  env.XDG_SESSION_TYPE === 'wayland' &&
  !argv.some((argument) => argument.startsWith(OZONE_PLATFORM_PREFIX));

/** Starts the same program again on X11. Nobody waits for it: this process is about to end. */
export function relaunchUnderXWayland(): void {
  const args = [...process.execArgv, ...process.argv.slice(1), XWAYLAND_FLAG];
  spawn(process.execPath, args, { detached: true, stdio: 'inherit' }).unref();
}
