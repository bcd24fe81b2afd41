/*
 * Lets windows manage the diarization models, diarize an audio file and put speakers into a text.
 * Arguments from a window count as unknown values: they are checked, cut or replaced by defaults
 * before use. A file is resolved to an allowed path, converted to WAV in a private folder,
 * diarized, and its clusters are thinned out. Failures of downloads, deletions and file runs come
 * back as results with `success: false` rather than as rejections.
 */
import { join } from 'node:path';
import { isAbortError } from '../../../shared/async/abortError.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { diarizationMembers } from '../../../shared/bridge/speakers.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import type { AudioPaths } from '../../core/hub/audioPaths.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import type { UploadCancelRegistry } from '../../core/hub/uploadCancelRegistry.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { convertToWav } from '../../speech/audio/ffmpegUtils.ts';
import { type DiarizationManager, wavSeconds } from './diarizationManager.ts';
import { capSpeakerClusters, dropNegligibleClusters, requestedThreshold } from './diarizationPolicy.ts';
import { formatSpeakerTranscript, mergeSpeakersWithText } from './speakerMerge.ts';

/**
 * Bounds for what a window may send to be merged; larger input is refused, while a long label is
 * only cut.
 */
const MAX_TURNS = 10_000;
const MAX_TEXT_LENGTH = 1_000_000;
const MAX_LABEL_LENGTH = 100;

export interface DiarizationChannelNeeds {
  diarization: DiarizationManager;
  audioPaths: Pick<AudioPaths, 'resolveAllowedAudioPath'>;
  uploadCancels: Pick<UploadCancelRegistry, 'register'>;
  logger: Logger;
}

interface FileOptions {
  numSpeakers?: unknown;
  threshold?: unknown;
  requestId?: unknown;
}

const refusal = (error: string) => ({ success: false, error });

async function diarizeFile(
  diarization: DiarizationManager,
  file: string,
  options: FileOptions,
  signal?: AbortSignal,
) {
  // -1 leaves the count open. A missing count gives NaN and then -1, 0 also gives -1, 2.6 gives 3,
  // and a huge number ends at the maximum.
  const numSpeakers = clamp(Math.round(Number(options.numSpeakers)) || -1, -1, MAX_SPEAKER_COUNT);
  return withPrivateFolder('diarize', async (folder) => {
    const wav = join(folder, 'diarized.wav');
    await convertToWav(file, wav, { signal });
    const durationSeconds = wavSeconds(wav);
    const threshold = requestedThreshold(options.threshold);
    const turns = await diarization.diarize(wav, { numSpeakers, threshold, signal });
    // An abort may come while the diarizer is finishing and still returns turns. Throwing here
    // makes the caller answer with a cancellation instead of a success.
    signal?.throwIfAborted();
    // Negligible clusters go first, so that they do not take a place among the speakers that the
    // cap allows.
    const segments = capSpeakerClusters(
      dropNegligibleClusters(turns),
      numSpeakers > 0 ? numSpeakers : MAX_SPEAKER_COUNT,
    );
    return { success: true, segments, durationSeconds };
  });
}

async function diarizeAudioFile(needs: DiarizationChannelNeeds, path: unknown, options: FileOptions) {
  const { diarization, audioPaths, uploadCancels, logger } = needs;
  // Registered before the first check, so each way out below, early refusals included, passes the
  // release in `finally`.
  const { signal, release } = uploadCancels.register(options.requestId);
  try {
    if (!diarization.models.isModelDownloaded()) return refusal('Diarization models not downloaded');
    if (typeof path !== 'string') return refusal('Invalid file path');
    const file = audioPaths.resolveAllowedAudioPath(path);
    // The `await` is needed: without it a rejection would pass by the `catch`, and `finally` would
    // release the request while the file is still being worked on.
    return file ? await diarizeFile(diarization, file, options, signal) : refusal('File path not allowed');
  } catch (error) {
    // A cancelled step can fail with an error of another kind, so the signal is asked as well as
    // the error.
    if (signal?.aborted || isAbortError(error)) {
      logger.debug('Diarization cancelled', { requestId: options.requestId });
      return { ...refusal('Cancelled'), code: 'UPLOAD_CANCELLED' };
    }
    logger.error('Diarization error', error);
    return refusal(messageOf(error));
  } finally {
    release();
  }
}

function turnFrom(given: unknown): DiarizationSegment {
  // `Object` turns null and undefined into an empty object, so a broken turn becomes `unknown`
  // from 0 to 0 instead of throwing. Numbers are not converted: a start of '3' counts as 0.
  const { speaker, start, end } = Object(given);
  return {
    speaker: typeof speaker === 'string' ? speaker.slice(0, MAX_LABEL_LENGTH) : 'unknown',
    start: Number.isFinite(start) ? start : 0,
    end: Number.isFinite(end) ? end : 0,
  };
}

function mergeSpeakerText(turns: unknown, text: unknown, duration: number) {
  if (!Array.isArray(turns) || typeof text !== 'string' || !Number.isFinite(duration))
    return refusal('Invalid arguments');
  // Comes before the turns are copied, so an oversized list costs no work.
  if (turns.length > MAX_TURNS || text.length > MAX_TEXT_LENGTH) return refusal('Input too large');
  return {
    success: true,
    text: formatSpeakerTranscript(mergeSpeakersWithText(turns.map(turnFrom), text, duration)),
  };
}

export function registerDiarizationChannels(hub: Hub, needs: DiarizationChannelNeeds): void {
  const { diarization, logger } = needs;
  const { models } = diarization;
  hub.handle(diarizationMembers, {
    // A failure is told twice, as a last progress event and as the answer to the call, with the
    // same message and code in both. Progress goes only to the window that asked.
    downloadDiarizationModels: (window) =>
      models
        .downloadModels((progress) => hub.push.to(window, 'onDiarizationDownloadProgress', progress))
        .catch((failure) => {
          const { error, code = 'DOWNLOAD_FAILED' } = toIpcFailure(failure);
          hub.push.to(window, 'onDiarizationDownloadProgress', { type: 'error', error, code });
          return { ...refusal(error), code };
        }),
    getDiarizationModelStatus: () => ({
      available: diarization.isAvailable(),
      modelsDownloaded: models.isComplete(),
    }),
    deleteDiarizationModels: () =>
      models.deleteModels().catch((error) => {
        logger.error('Failed to delete diarization models', error);
        return refusal(messageOf(error));
      }),
    cancelDiarizationDownload: () => models.cancelDownload(),
    // Options may be left out or null; the defaults then apply.
    diarizeAudioFile: (_window, path, options) => diarizeAudioFile(needs, path, options ?? {}),
    mergeSpeakerText: (_window, turns, text, duration) => mergeSpeakerText(turns, text, duration),
  });
}
