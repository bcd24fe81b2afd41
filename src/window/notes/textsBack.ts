import type { Bridge } from '../../shared/bridge/index.ts';

/** Whether replaced texts came back: `below` what somebody has written since, where that is so. */
export type TextsBack = boolean | 'below';

export async function takeBackTexts(
  bridge: Pick<Bridge, 'takeBackNoteTexts'>,
  keptId: number,
): Promise<TextsBack> {
  const { success, isBelow } = await bridge.takeBackNoteTexts(keptId);
  return isBelow ? 'below' : success;
}
