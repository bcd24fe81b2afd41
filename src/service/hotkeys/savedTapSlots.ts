import { parseHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';

/** Beside dictation, and bound after it. */
export const TAP_SLOTS = {
  voiceAgent: {
    name: 'Voice agent hotkey',
    setting: 'voiceAgentKey',
    read: 'getVoiceAgentKey',
    save: 'saveVoiceAgentKey',
  },
  translation: {
    name: 'Translation hotkey',
    setting: 'translationKey',
    read: 'getTranslationKey',
    save: 'saveTranslationKey',
  },
  meeting: {
    name: 'Meeting hotkey',
    setting: 'meetingKey',
    read: 'getMeetingKey',
    save: 'saveMeetingKey',
  },
} as const;

export type TapSlot = keyof typeof TAP_SLOTS;
type Row = (typeof TAP_SLOTS)[TapSlot];

export type SavedTapSlots = Record<Row['read'], () => string>;
export type TapSlotSettings = SavedTapSlots & Record<Row['save'], (hotkeys: string) => unknown>;

export const savedTapHotkeys = (settings: SavedTapSlots): string[] =>
  Object.values(TAP_SLOTS).flatMap(({ read }) => parseHotkeyList(settings[read]()));
