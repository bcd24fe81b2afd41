import { APPLICATION_ID } from '../../../shared/brand.ts';
import type { HotkeySlot } from '../../../shared/hotkeys/hotkeyClasses.ts';
import type { SessionBus } from '../../../shell/index.ts';
import type { HotkeyPress } from '../desktopShortcuts.ts';

const DBUS_SERVICE_NAME = APPLICATION_ID;
const DBUS_OBJECT_PATH = '/ai/marrowfin/Orvane';

/** What a press of each slot's keys calls. */
export const SLOT_TOGGLE_METHOD: Readonly<Record<HotkeySlot, string>> = {
  dictation: 'Toggle',
  meeting: 'ToggleMeeting',
  voiceAgent: 'ToggleVoiceAgent',
  translation: 'ToggleTranslation',
  cancel: 'CancelRecording',
};
/** Where a desktop can bind the two ends of a press, dictation is called with both. */
export const HOLD_METHODS = { down: 'PttDown', up: 'PttUp' } as const;

export const COMMAND_START = `--dest=${DBUS_SERVICE_NAME} ${DBUS_OBJECT_PATH} ${DBUS_SERVICE_NAME}.`;
/** The command line that a desktop runs when the keys of a binding are pressed. */
export const commandFor = (method: string): string =>
  `dbus-send --session --type=method_call ${COMMAND_START}${method}`;

export type Presses = ReadonlyMap<HotkeySlot, HotkeyPress>;

/** Answers the calls that the desktop's own bindings make. False: another process gets them until it ends. */
export async function serveDesktopCalls(
  bus: SessionBus,
  presses: Presses,
  { withHold = false } = {},
): Promise<boolean> {
  const answer = (slot: HotkeySlot, phase?: 'down' | 'up') => ({
    answers: '',
    run: () => {
      const press = presses.get(slot);
      if (phase) press?.(undefined, phase);
      else press?.();
      return [];
    },
  });
  const toggles = Object.entries(SLOT_TOGGLE_METHOD).map(([slot, method]) => [
    method,
    answer(slot as HotkeySlot),
  ]);
  const holds = Object.entries(HOLD_METHODS).map(([phase, method]) => [
    method,
    answer('dictation', phase as keyof typeof HOLD_METHODS),
  ]);
  const methods = Object.fromEntries([...toggles, ...(withHold ? holds : [])]);
  bus.serve(DBUS_OBJECT_PATH, { interface: DBUS_SERVICE_NAME, properties: {}, methods });
  return bus.requestName(DBUS_SERVICE_NAME);
}
