/*
 * Answers a window's requests to pick, measure, transcribe, keep, cancel and attach audio files. A
 * path named by a window goes through allowedFile before it is measured, transcribed or attached,
 * and paths picked in the dialog are approved on the same audioPaths. Both transcribing channels
 * run inside cancellable, which turns a failure into an answer and shares uploadCancels with the
 * cancel channel. The jobs themselves go through work.run. The busy sets and the unfinished
 * uploads belong to one call of registerUploadChannels, so two registrations would not see each
 * other's jobs.
 */
import { statSync } from 'node:fs';
import { isAbortError } from '../../../shared/async/abortError.ts';
import { attempt } from '../../../shared/attempt.ts';
import { audioFileMembers, uploadMembers } from '../../../shared/bridge/audioFiles.ts';
import { only } from '../../../shared/bridge/member.ts';
import { codedError } from '../../../shared/codedError.ts';
import { speakersToldBy } from '../../../shared/speech/fileProvider.ts';
import { UPLOAD_AUDIO_EXTENSIONS } from '../../../shared/speech/uploadFormats.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import { fileFailure } from '../fileFailure.ts';
import { UnfinishedUploads } from './unfinishedUploads.ts';
import type { UploadNeeds } from './uploadNeeds.ts';
import { validateUploadOptions } from './uploadOptions.ts';

const CANCELLED = { success: false, error: 'Cancelled', code: 'UPLOAD_CANCELLED' };

/** The real path of a file that a window may name. */
function allowedFile(path: unknown, { audioPaths }: UploadNeeds): string {
  if (typeof path !== 'string') throw new Error('Invalid file path');
  const file = audioPaths.resolveAllowedAudioPath(path);
  // statSync throws for a file that is gone, so that case surfaces as the file system's own error;
  // a folder gets INVALID_UPLOAD.
  if (!file || !statSync(file).isFile())
    throw codedError('File path not allowed', { code: 'INVALID_UPLOAD' });
  return file;
}

/** Once the user has cancelled, that is the answer, whatever broke because of it. */
async function cancellable<Answer>(
  requestId: unknown,
  { uploadCancels }: UploadNeeds,
  work: (cancel: AbortSignal | undefined) => Promise<Answer>,
) {
  // Registered before the work starts, so that a cancel arriving while the job still waits finds
  // it.
  const { signal, release } = uploadCancels.register(requestId);
  try {
    return await work(signal);
  } catch (failure) {
    // An aborted signal is looked at first, because a cancel can surface as some unrelated error
    // from a closed file or connection.
    return signal?.aborted || isAbortError(failure) ? CANCELLED : fileFailure(failure);
  } finally {
    release();
  }
}

/** Runs the work unless some under the same key still runs. */
function oneAtATime<Key>(busy: () => Error) {
  // Each call of oneAtATime has its own set, so a busy note never blocks an upload.
  const running = new Set<Key>();
  return async <Answer>(key: Key, work: () => Promise<Answer>): Promise<Answer> => {
    // Nothing is awaited between this test and the add, so two calls in a row cannot both pass.
    // The function is async, so the throw reaches the caller as a rejection.
    if (running.has(key)) throw busy();
    running.add(key);
    // The key is freed once the promise settles, whether it succeeds or fails, so work has to
    // report its failures by rejecting.
    return work().finally(() => running.delete(key));
  };
}

function registerAudioFileChannels(needs: UploadNeeds): void {
  const { hub, shell, audioPaths, meetings, work, translate } = needs;
  hub.handle(only(audioFileMembers, 'selectAudioFile', 'getFileSize', 'transcribeAudioFile'), {
    async selectAudioFile(window, options) {
      const multiple = options?.multiple === true;
      const filters = [
        { name: translate('fileTypes.audioAndVideo'), extensions: [...UPLOAD_AUDIO_EXTENSIONS] },
      ];
      const filePaths = (await shell.dialogs.open({ multiple, filters }, window)) ?? [];
      if (filePaths.length === 0) return { canceled: true };
      // Approved before the window learns the paths, since it sends them back to channels that
      // resolve them through audioPaths.
      for (const path of filePaths) audioPaths.approveAudioPath(path);
      return { canceled: false, ...(multiple ? { filePaths } : { filePath: filePaths[0] }) };
    },
    // A path that is refused or missing counts as 0 bytes here, so the caller cannot tell it from
    // an empty file.
    getFileSize: (_window, path) => attempt(() => statSync(allowedFile(path, needs)).size, 0),
    transcribeAudioFile: (_window, path, options = {}) =>
      cancellable(options.requestId, needs, (cancel) => {
        const file = allowedFile(path, needs);
        // The signal is spread in last, so nothing the window sends under that name can replace
        // it.
        return work.run(
          (signal) => meetings.postMeeting.transcribeLocalFile(file, { ...options, signal }),
          cancel,
        );
      }),
  });
}

export function registerUploadChannels(needs: UploadNeeds): void {
  const { hub, uploadCancels, meetings, work, logger } = needs;
  const uploading = oneAtATime<string>(() => codedError('Upload already running', { code: 'UPLOAD_BUSY' }));
  const attaching = oneAtATime<number>(() => new Error('Note is busy'));
  const unfinished = new UnfinishedUploads(needs);
  registerAudioFileChannels(needs);
  hub.handle(uploadMembers, {
    // A quit fails them one after the other
    keepUploads: (_window, sources) => void (work.isEnding || unfinished.keep(sources)),
    getKeptUploads: () => unfinished.read(),

    processUpload: (window, payload) =>
      cancellable(payload?.requestId, needs, (cancel) => {
        // Validation and the path check happen inside cancellable, so bad options come back as a
        // failure answer and not as a rejected call.
        const checked = validateUploadOptions(payload);
        // The job gets the resolved path, while whileHearing below gets the path as the window
        // sent it.
        const options = { ...checked, filePath: allowedFile(checked.filePath, needs) };
        // The upload code is loaded when a job first runs, not when the channels are registered.
        const job = async (signal: AbortSignal) =>
          (await import('./runUpload.ts')).runUpload(options, { window, signal }, needs);
        // A function and not a started job: work.run must not begin before the queue's chain gets
        // to it.
        const run = () => work.run(job, cancel);
        // Nothing of it needs a model on this computer, so it need not wait until a meeting has been recorded
        const { transcription, diarization } = options;
        const tellsSpeakers = diarization.enabled && speakersToldBy(transcription) !== null;
        const isElsewhere = !transcription.useLocalWhisper && !tellsSpeakers;
        // The request id is taken outside the queue, so a second call with the same id is refused
        // with UPLOAD_BUSY even while the first is still waiting. Uploads with different ids do
        // not exclude each other here.
        return uploading(options.requestId, () =>
          unfinished.whileHearing(checked.filePath, () =>
            isElsewhere ? run() : meetings.postMeeting.queue.chain.run(run),
          ),
        );
      }),

    // False when no request was registered under this id, for example because it has already
    // ended.
    cancelUploadTranscription: (_window, requestId) => ({ success: uploadCancels.cancel(requestId) > 0 }),

    async attachUploadAudio(_window, noteId, path, options) {
      if (positiveIdOrNull(noteId) === null || typeof path !== 'string')
        return { success: false, error: 'Invalid upload' };
      const attach = async (signal: AbortSignal) => {
        // The window's options come first, so its noteId, file and signal cannot override the
        // checked ones.
        const attachment = { ...options, noteId, file: allowedFile(path, needs), signal };
        return (await import('./attachUploadAudio.ts')).attachUploadAudio(attachment, needs);
      };
      // The catch stands outside attaching, so a busy note is answered the same way as a failed
      // attachment.
      return attaching(noteId, () => work.run(attach)).catch((failure) => {
        // The code goes to the log only; the window receives just the error text.
        const { error, code = 'UPLOAD_AUDIO_FAILED' } = toIpcFailure(failure);
        logger.warn('Upload audio attachment failed', { noteId, code }, 'upload');
        return { success: false, error };
      });
    },
  });
}
