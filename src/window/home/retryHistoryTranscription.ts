import type { RetryResult, TranscriptionItem } from '../../shared/bridge/history.ts';
import { codedError, failureOf } from '../../shared/codedError.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import { recordCleanupFailure } from '../reasoning/cleanupFailureStore.ts';
import { hearAgain } from '../recording/session/hearAgain.ts';

async function retry(item: TranscriptionItem): Promise<RetryResult> {
  const sound = await bridge.getAudioBuffer(item.id);
  if (!sound)
    throw codedError('Audio file not found', { messageKey: 'hooks.audioRecording.reasons.audioMissing' });
  const heard = await hearAgain(new Uint8Array(sound), item);
  // A text that stands there may be the translation
  if (heard.isUntranslated && item.text)
    throw codedError('The translation failed', {
      messageKey: 'hooks.audioRecording.translationFallback.failedTitle',
    });
  if (heard.cleanupFailure) recordCleanupFailure(heard.cleanupFailure);
  return bridge.completeTranscription(item.id, {
    text: heard.text,
    rawText: heard.rawText ?? heard.text,
    provider: heard.source ?? null,
    model: heard.model ?? null,
  });
}

/** Has a kept recording heard again. Its row changes only once there is a finished text. */
export async function retryHistoryTranscription(item: TranscriptionItem): Promise<RetryResult> {
  try {
    return await retry(item);
  } catch (error) {
    const { message, ...details } = failureOf(error);
    logger.warn('A dictation could not be heard again', { error: message, ...details }, 'transcription');
    return { success: false, error: message, ...details };
  }
}
