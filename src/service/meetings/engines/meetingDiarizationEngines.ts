/*
 * Offers diarization by id: diarize accepts the one known diarizer, fetches the helper from the
 * dependencies and passes the work to builtInSpeakers.
 */
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { FLUID_DIARIZER_ID } from '../../../shared/meetings/engineIds.ts';
import { builtInHelperOf, type TranscriptionEngineDeps } from './engineDeps.ts';
import { builtInSpeakers, type SpeakerOptions } from './helperEngines.ts';

/** Takes a WAV file of 16 kHz and one channel. */
export const createDiarizationEngines = (deps: TranscriptionEngineDeps) => ({
  async diarize(
    diarizerId: string,
    wav: string,
    options: SpeakerOptions = {},
  ): Promise<{ segments: DiarizationSegment[] }> {
    // Checked before the helper is looked up, so a wrong id is reported as such even without a
    // helper.
    if (diarizerId !== FLUID_DIARIZER_ID) throw new Error(`Unknown diarizer: ${diarizerId}`);
    return { segments: await builtInSpeakers(builtInHelperOf(deps), wav, options) };
  },
});
