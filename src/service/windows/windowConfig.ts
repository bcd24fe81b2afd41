import type { Platform } from '../../shared/platform.ts';
import { PAGE_QUERIES, type WindowRole } from '../../shared/windows/windowRole.ts';
import type { Size, WindowKind, WindowLevel, WindowSpec } from '../../shell/index.ts';
import { type LinuxSessionInfo, usesGnomeOverlayPolicy } from '../core/linuxSession.ts';

/** The desktop that the windows stand on. */
export interface Desktop {
  platform: Platform;
  session: LinuxSessionInfo;
}

/** The pill, or one of its companions: the agent pill and the meeting prompt. */
export type OverlayRole = 'main' | 'notification';

const pagePath = (role: WindowRole): string => `/${PAGE_QUERIES[role]}`;

export const CONTROL_PANEL_SIZE: Size = { width: 1200, height: 800 };
/** Less than a third of a small display, which it takes beside a meeting. */
export const CONTROL_PANEL_MIN_SIZE: Size = { width: 400, height: 420 };
export const NOTIFICATION_SIZE: Size = { width: 392, height: 92 };
/** The control panel's own frames while the first run is in it. */
export const ONBOARDING_WINDOW_SIZES: Readonly<Record<'compact' | 'expanded', Size>> = {
  compact: { width: 480, height: 624 },
  expanded: { width: 1000, height: 740 },
};

export function resolveOverlayWindowType(role: OverlayRole, { platform, session }: Desktop): WindowKind {
  if (platform === 'darwin') return 'panel';
  if (platform !== 'linux') return 'normal';
  // Sway asks an unmanaged window whether it wants the keyboard: a toolbar says yes, a notification no.
  if (session.isSway && session.xwaylandAvailable) return 'notification';
  if (session.isKde || (role === 'main' && usesGnomeOverlayPolicy(session))) return 'normal';
  return 'toolbar';
}

/** How far above other windows a floating one stands. Only macOS lets the caller choose. */
export function resolveStackingLevel(
  { platform, session }: Desktop,
  requested: WindowLevel = 'floating',
): WindowLevel {
  if (platform === 'darwin') return requested;
  if (platform === 'win32') return 'pop-up-menu';
  return usesGnomeOverlayPolicy(session) ? 'floating' : 'screen-saver';
}

function overlay(role: OverlayRole, desktop: Desktop): Omit<WindowSpec, 'path'> {
  return {
    transparent: true,
    focusable: false,
    resizable: false,
    inTaskbar: false,
    level: resolveStackingLevel(desktop),
    allWorkspaces: desktop.platform !== 'win32',
    kind: resolveOverlayWindowType(role, desktop),
  };
}

export const pillWindowSpec = (desktop: Desktop): WindowSpec => ({
  ...overlay('main', desktop),
  path: pagePath('pill'),
  title: 'Voice Recorder',
});

/** The agent pill and the meeting prompt. */
export const companionWindowSpec = (
  role: 'agent-dictation-pill' | 'meeting-notification',
  desktop: Desktop,
): WindowSpec => ({ ...overlay('notification', desktop), path: pagePath(role) });

/** Elsewhere than on macOS a transparent window cannot be maximised or snapped, and may turn black. */
export const controlPanelSpec = ({ platform }: Desktop): WindowSpec => ({
  path: pagePath('control-panel'),
  title: 'Control Panel',
  transparent: platform === 'darwin',
  background: platform === 'darwin' ? '#00000000' : '#1c1c2e',
  resizable: true,
  minSize: CONTROL_PANEL_MIN_SIZE,
  hasGrips: platform !== 'darwin',
  inTaskbar: true,
});
