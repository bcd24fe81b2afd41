/*
 * Picks the class that knows how to paste on the desktop at hand and gives it one `KeyTools` to
 * press keys with.
 */
import type { Logger } from '../../../../shared/logger.ts';
import type { TextDesktop } from '../../linuxDesktop.ts';
import type { LentKeyboard } from '../../remoteKeyboard/remoteKeyboard.ts';
import type { DesktopKeys } from './desktopKeys.ts';
import { GnomeKeys } from './gnomeKeys.ts';
import { HyprlandKeys } from './hyprlandKeys.ts';
import { KdeKeys } from './kdeKeys.ts';
import { KeyTools, type KeyToolsNeeds } from './keyTools.ts';
import { SwayKeys } from './swayKeys.ts';
import { WaylandKeys } from './waylandKeys.ts';
import { WlrootsKeys } from './wlrootsKeys.ts';
import { X11Keys } from './x11Keys.ts';

export interface DesktopKeysNeeds extends KeyToolsNeeds {
  tools: KeyTools;
  keyboard: LentKeyboard;
  logger: Logger;
}

const KEYS: Record<TextDesktop, new (needs: DesktopKeysNeeds) => DesktopKeys> = {
  x11: X11Keys,
  gnome: GnomeKeys,
  kde: KdeKeys,
  hyprland: HyprlandKeys,
  sway: SwayKeys,
  wlroots: WlrootsKeys,
  other: WaylandKeys,
};

/**
 * The tools are made here once for each desktop object and live as long as it does. `KeyTools`
 * remembers that the kernel keyboard hung, so opening the desktop anew for every paste would wait
 * for it every time.
 */
export const openDesktopKeys = (desktop: TextDesktop, needs: Omit<DesktopKeysNeeds, 'tools'>): DesktopKeys =>
  new KEYS[desktop]({ ...needs, tools: new KeyTools(needs) });
