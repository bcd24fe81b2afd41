import type { SystemAudioSource } from '../../systemAudio/captureHelper.ts';

/** The programs that record the computer's sound for a meeting. They listen to sound devices, and are no sign of a call. */
export const collectAudioCaptureHelperPids = (
  managers: ReadonlyArray<Pick<SystemAudioSource, 'process'>>,
): number[] => managers.flatMap(({ process }) => process?.pid ?? []);

/** Whose recording is this application's own. Asked anew each time: a capture counts from its start to its end. */
export const createExcludedProcessIdProvider =
  (getAudioCaptureHelperPids: () => number[], getOwnPids: () => Promise<number[]>) =>
  async (): Promise<number[]> => [...(await getOwnPids()), ...getAudioCaptureHelperPids()];
