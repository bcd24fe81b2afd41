import type { Platform } from '../../shared/platform.ts';

/** macOS keeps the place to which the user dragged the icon under it. Never changes, and stays in lower case. */
const MACOS_TRAY_GUID = 'f98e5620-95e5-4c46-8e94-5fe90cc6d3d9';
/** The system's own name for that place. Zero is beside its own icons, where a new one is seen. */
export const MACOS_TRAY_POSITION_KEY = `NSStatusItem Preferred Position ${MACOS_TRAY_GUID}`;
/** Windows ties the identity of an unsigned program to its path, so only signed production builds have one. */
const WINDOWS_PRODUCTION_TRAY_GUID = 'b034d495-41c1-47dc-be7d-77cdf2c719ff';

export interface Build {
  platform: Platform;
  channel: string | undefined;
  /** Set by the configuration that signs the program. */
  windowsTrayIdentity: boolean;
}

/** Under what the system remembers the icon from one start to the next. */
export function resolveTrayIdentity({ platform, channel, windowsTrayIdentity }: Build): string | undefined {
  if (platform === 'darwin') return MACOS_TRAY_GUID;
  const isSignedRelease = platform === 'win32' && channel === 'production' && windowsTrayIdentity;
  return isSignedRelease ? WINDOWS_PRODUCTION_TRAY_GUID : undefined;
}
