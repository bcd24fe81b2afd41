/*
 * Gathers the functions with which one upload job transcribes, tells speakers apart and makes
 * embeddings. uploadEngines names the engine from the settings, refuses a local one that cannot
 * run, and then binds the job's signal and cloud request into the returned functions. Where the
 * pass engines cannot tell speakers, the diarizer from openDiarizer takes their place.
 */
import type { ProcessUploadOptions } from '../../../shared/bridge/audioFiles.ts';
import { codedError } from '../../../shared/codedError.ts';
import { FLUID_DIARIZER_ID, parseEngineId } from '../../../shared/meetings/engineIds.ts';
import { cloudFileRequestOf } from '../../../shared/speech/cloudFileRequest.ts';
import type { PassEngines } from '../../meetings/postmeeting/passEngines.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import type { UploadEngines } from './processUpload.ts';
import type { UploadNeeds } from './uploadNeeds.ts';
import { uploadEngineId } from './uploadOptions.ts';

type Diarizer = Pick<UploadEngines, 'diarizerId' | 'diarize'>;

const NO_MODEL = { messageKey: 'notes.upload.modelUnavailable' };

/** One that times no words will do: its text becomes one line. */
function assertUsable(engineId: string, engines: PassEngines): void {
  // An engine without an unavailableReason falls back to the one accepted reason and passes. An
  // unknown id or any other reason throws.
  const engine = engines.listEngines().find(({ id }) => id === engineId);
  if (!engine || (engine.unavailableReason ?? 'no-word-timings') !== 'no-word-timings') {
    throw codedError(`Selected upload engine unavailable: ${engineId}`, NO_MODEL);
  }
  if (!engine.downloaded) throw codedError('Selected upload model is not downloaded', NO_MODEL);
}

/** For a machine on which no pass can run. */
const openDiarizer = ({ speakers: { diarization } }: UploadNeeds): Diarizer => ({
  diarizerId: 'legacy:sherpa',
  async diarize(_diarizerId, wav, { signal, numSpeakers }) {
    // Tested when speakers are first asked for, so a job that never diarizes does not fail over a
    // missing speaker model.
    if (!diarization.models.isModelDownloaded()) throw new Error('Speaker model unavailable');
    return {
      segments: await diarization.diarize(wav, { signal, numSpeakers: numSpeakers ?? undefined }),
    };
  },
});

/** What this job hears its file with. Throws when its local engine cannot run. */
export async function uploadEngines(
  { filePath, transcription, diarization }: ProcessUploadOptions,
  signal: AbortSignal,
  needs: UploadNeeds,
): Promise<UploadEngines> {
  const { engines, transcribeLocalFile } = needs.meetings.postMeeting;
  const engineId = uploadEngineId(transcription);
  // Must come before the runs are requested, so that a missing model stops the job early. Cloud
  // engines have ids starting with provider: and are not looked up in the list.
  if (transcription.useLocalWhisper) assertUsable(engineId, engines);
  // Kept apart from the transcribe choice below, because diarize is taken from these runs even
  // when transcribe comes from those without the helper.
  const runs = await engines.runs();
  // Without the helper no second recogniser times the words anew.
  const { transcribe } = engineId.startsWith('fluid:') ? runs : await engines.runs({ helper: null });
  // Built for local jobs too, but sent only if transcribeByok is called. The fields after the
  // spread win over those derived from the settings.
  const cloudRequest = {
    ...cloudFileRequestOf(transcription),
    filePath,
    diarize: diarization.enabled,
    timestamps: true,
  };
  return {
    ffmpegPath: getFFmpegPath(),
    transcribe,
    // Stops on the job's signal, not on one passed by the caller. A null language is handed on as
    // undefined.
    transcribeUntimed: (wav, { language, onHeard }) =>
      transcribeLocalFile(wav, {
        ...parseEngineId(engineId),
        language: language ?? undefined,
        signal,
        onHeard,
      }),
    transcribeByok: () => needs.cloudSpeech.transcribeFile(cloudRequest, signal),
    embed: needs.speakers.embedder(),
    ...(engines.canTellSpeakers()
      ? { diarizerId: FLUID_DIARIZER_ID, diarize: runs.diarize }
      : openDiarizer(needs)),
  };
}
