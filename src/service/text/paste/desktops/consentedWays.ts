import type { LentKeyboard } from '../../remoteKeyboard/remoteKeyboard.ts';
import type { LinuxPasteTarget } from '../linuxPasteTarget.ts';
import type { PasteAdvice, PasteWay } from './desktopKeys.ts';
import type { KeyTools } from './keyTools.ts';

export interface ConsentedKeys {
  tools: KeyTools;
  keyboard: LentKeyboard;
}

/**
 * Where the desktop asks its user before a program may press keys. Who has set a keyboard up for that by hand is not
 * asked; after a refusal nothing else is tried behind his back.
 */
export async function* consentedWays(
  { tools, keyboard }: ConsentedKeys,
  { chord, isTerminal }: LinuxPasteTarget,
): AsyncGenerator<PasteWay> {
  const portal: PasteWay = {
    method: 'portal',
    chord,
    press: (afterQuestion) => keyboard.press(isTerminal ? 'terminal' : 'plain', afterQuestion),
  };
  const permission = await keyboard.permission();
  if (permission === 'granted') yield portal;
  yield* await tools.ydotool('insert');
  if (permission === 'unasked') yield portal;
  if ((await keyboard.permission()) !== 'refused') yield* tools.uinput();
}

export const adviseConsent = async ({ keyboard }: ConsentedKeys): Promise<PasteAdvice> =>
  (await keyboard.permission()) === 'refused' ? 'notAllowed' : 'linux';
