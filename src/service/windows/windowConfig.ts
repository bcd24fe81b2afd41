import { PRODUCT_SLUG } from '../../shared/brand.ts';
import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Platform } from '../../shared/platform.ts';
import { PAGES, type WindowRole } from '../../shared/windows/windowRole.ts';
import type { ShellWindow, Size, WindowLevel, WindowSpec } from '../../shell/index.ts';

/** The desktop that the windows stand on. */
export interface Desktop {
  platform: Platform;
  session: LinuxSessionInfo;
}

const pageOf = (role: WindowRole) => ({ path: PAGES[role], name: `${PRODUCT_SLUG}-${role}` });

export const CONTROL_PANEL_SIZE: Size = { width: 1200, height: 800 };
/** Less than a third of a small display, which it takes beside a meeting. */
const CONTROL_PANEL_MIN_SIZE: Size = { width: 400, height: 420 };
export const NOTIFICATION_SIZE: Size = { width: 392, height: 92 };
/** The control panel's own frames while the first run is in it. */
export const ONBOARDING_WINDOW_SIZES: Readonly<Record<'compact' | 'expanded', Size>> = {
  compact: { width: 480, height: 624 },
  expanded: { width: 1000, height: 740 },
};

/** How far above other windows a floating one stands. Only macOS lets the caller choose. */
export function resolveStackingLevel(
  { platform }: Pick<Desktop, 'platform'>,
  requested: WindowLevel = 'floating',
): WindowLevel {
  if (platform === 'darwin') return requested;
  return platform === 'win32' ? 'pop-up-menu' : 'screen-saver';
}

/** Keeps a floating window above the others. For when it appears, and whenever something may have come over it. */
export function setupAlwaysOnTop(window: ShellWindow, desktop: Desktop, requested?: WindowLevel): void {
  const level = resolveStackingLevel(desktop, requested);
  window.setLevel(level);
  if (desktop.platform !== 'darwin') return;
  // Asked for without need, it takes the window off the screen for a moment
  if (!window.onAllWorkspaces) window.setAllWorkspaces(true);
  if (window.chrome.fullscreenable) window.setChrome({ fullscreenable: false });
  if (window.visible) window.setLevel(level);
}

/** The agent pill and the meeting prompt. */
const NOTIFICATION_WINDOW_CONFIG = {
  transparent: true,
  focusable: false,
  resizable: false,
  inTaskbar: false,
} as const satisfies Partial<WindowSpec>;

const MAIN_WINDOW_CONFIG = {
  ...NOTIFICATION_WINDOW_CONFIG,
  ...pageOf('pill'),
} satisfies WindowSpec;

const CONTROL_PANEL_CONFIG = {
  ...pageOf('control-panel'),
  resizable: true,
  minSize: CONTROL_PANEL_MIN_SIZE,
  inTaskbar: true,
} satisfies WindowSpec;

const aboveOthers = (desktop: Desktop) => ({
  level: resolveStackingLevel(desktop),
  allWorkspaces: desktop.platform !== 'win32',
  ...(desktop.platform === 'darwin' && ({ kind: 'panel' } as const)),
});

export const pillSpec = (desktop: Desktop): WindowSpec => ({
  ...MAIN_WINDOW_CONFIG,
  ...aboveOthers(desktop),
});

export const notificationWindowSpec = (
  role: 'agent-dictation-pill' | 'meeting-notification',
  desktop: Desktop,
): WindowSpec => ({
  ...NOTIFICATION_WINDOW_CONFIG,
  ...aboveOthers(desktop),
  ...pageOf(role),
});

/** Elsewhere than on macOS a transparent window cannot be maximised or snapped, and may turn black. */
export const controlPanelSpec = ({ platform }: Desktop): WindowSpec => ({
  ...CONTROL_PANEL_CONFIG,
  ...(platform === 'darwin'
    ? { transparent: true, background: '#00000000', buttonsOverPage: { x: 20, y: 20 } }
    : { background: '#1c1c2e', hasGrips: true }),
});
