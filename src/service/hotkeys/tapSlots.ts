import type { HotkeyUpdateResult } from '../../shared/bridge/hotkeys.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Push } from '../core/hub/hub.ts';
import type { HotkeyPress } from './desktopShortcuts.ts';
import type { PressDispatch } from './dispatch/pressDispatch.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import { TAP_SLOTS, type TapSlot, type TapSlotSettings } from './savedTapSlots.ts';

export interface TapSlotsNeeds {
  hotkeys: HotkeyManager;
  presses: PressDispatch;
  settings: TapSlotSettings;
  push: Push;
  logger: Logger;
}

/** The slots that are never held. Each has its own action, and keeps its hotkeys over a restart. */
export class TapSlots {
  readonly #needs: TapSlotsNeeds;
  readonly #presses: Record<TapSlot, HotkeyPress>;

  constructor(needs: TapSlotsNeeds) {
    this.#needs = needs;
    this.#presses = {
      voiceAgent: needs.presses.createAssistantCallback(),
      translation: needs.presses.createTranslationCallback(),
      meeting: needs.presses.createMeetingCallback(),
    };
    needs.hotkeys.on('chosenOnDesktop', (slot, hotkey) => {
      if (slot === 'dictation') return;
      const { save, setting } = TAP_SLOTS[slot];
      needs.settings[save](hotkey);
      needs.push.broadcastToWindows('onSettingUpdated', { key: setting, value: hotkey });
    });
  }

  async restore(): Promise<void> {
    const { hotkeys, settings, logger } = this.#needs;
    for (const slot of Object.keys(TAP_SLOTS) as TapSlot[]) {
      const { name, read } = TAP_SLOTS[slot];
      const hotkey = settings[read]();
      if (!hotkey) continue;
      const result = await hotkeys.registerSlot(slot, hotkey, this.#presses[slot]);
      if (result.success) continue;
      logger.warn(`Failed to restore ${name.toLowerCase()}`, { hotkey, error: result.error }, 'hotkey');
    }
  }

  /** An empty text clears the slot. A refusal leaves it as it was, with what is saved. */
  async update(slot: TapSlot, list: string): Promise<HotkeyUpdateResult> {
    const { hotkeys, settings } = this.#needs;
    const { name, save } = TAP_SLOTS[slot];
    if (!list) {
      if (!(await hotkeys.unregisterSlot(slot))) return { success: false, message: '' };
      settings[save]('');
      return { success: true, message: `${name} cleared` };
    }
    const result = await hotkeys.registerSlot(slot, list, this.#presses[slot], { atomic: true });
    if (!result.success) return { success: false, message: result.error };
    settings[save](list);
    return { success: true, message: `${name} updated to: ${list}` };
  }
}
