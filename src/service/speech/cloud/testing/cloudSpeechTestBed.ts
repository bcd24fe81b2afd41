import { onTestFinished } from 'vitest';
import { silentLogger as logger } from '../../../../shared/logger.ts';
import { AudioPaths } from '../../../core/hub/audioPaths.ts';
import { fakeWindow, startProvidersWithKeys } from '../../../providers/testing/providersTestBed.ts';
import { createCloudSpeech } from '../createCloudSpeech.ts';

/** Cloud speech with every key saved, and one window that calls it. Files may be read from its `userData`. */
export async function startCloudSpeech() {
  const bed = await startProvidersWithKeys();
  const previews = {
    showTranscriptionPreview: (text: string) => void bed.pushed.push(['preview', text]),
    hideTranscriptionPreview: () => void bed.pushed.push(['no preview']),
  };
  const cloud = createCloudSpeech({ ...bed, previews, audioPaths: new AudioPaths([bed.userData]), logger });
  onTestFinished(async () => void (await cloud.stop()));
  const window = fakeWindow();
  const call = async (name: string, ...values: unknown[]) =>
    Object(await bed.callFrom(window, name, ...values));
  return { ...bed, cloud, window, call };
}

/** 16-bit sound that counts as speech. */
export const speechOf = (bytes: number): Uint8Array => new Uint8Array(bytes).fill(0x20);
