/*
 * Turns the kept audio of one session into aligned transcript segments, with voice fingerprints
 * taken from the system track. Each track whose file exists is decoded to a WAV in a private
 * folder, measured for loudness, transcribed and then divided into speaker turns, one track after
 * the other. The results gather in `heard`, which the aligner merges unless the system track
 * already brought a finished transcript. Fingerprints come last, because they need the final
 * segments as well as the system WAV.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { type ArchivedSession, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { isAudible } from '../../../shared/meetings/words/loudness.ts';
import { SAMPLE_RATE } from '../../../shared/meetings/words/timedWords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { embedCallSpeakers } from '../../speakers/embedding/meetingSpeakerEmbeddings.ts';
import { alignMeetingTranscript } from '../alignment/alignMeetingTranscript.ts';
import type { AlignedSegment, AlignedTranscript, AlignerTrackInput } from '../alignment/records.ts';
import { assertNotCancelled } from '../engines/runHelper.ts';
import { decodeToWav, wavLoudness, wavOnDisk } from '../engines/wavFiles.ts';
import { type PassOptions, trackSpeakerCount } from './passOptions.ts';
import { type TrackTurns, type TrackWords, trackTurns, trackWords } from './trackStages.ts';

export interface SessionResult extends AlignedTranscript {
  /** Epoch milliseconds of its second 0. */
  origin: number | null;
  /**
   * Keyed by speaker cluster. Empty without a system track, without an embedder or after a failed
   * embedding.
   */
  embeddings: Map<string, Float32Array>;
  /**
   * One entry for each track that was heard, also for a mic track whose words a direct transcript
   * left out.
   */
  used: Array<{ engineId: string; model: string; turnsFoundAt: string | null }>;
}

interface HeardTrack extends AlignerTrackInput, TrackWords, TrackTurns {
  wav: string;
}

/** One step at a time: each loads a large model, and a dictation may need memory beside it. */
export async function reprocessSession(
  noteId: number,
  session: ArchivedSession,
  options: PassOptions,
): Promise<SessionResult | null> {
  // A track that is listed but has lost its file is left out, so a session can still be rebuilt
  // from the other one.
  const tracks = tracksOf(session).filter(([, { path }]) => existsSync(path));
  if (tracks.length === 0) return null;
  return withPrivateFolder('meeting-reprocess', async (folder) => {
    const heard: Partial<Record<MeetingTrackKind, HeardTrack>> = {};
    for (const [track, { path, startedAt }] of tracks) {
      assertNotCancelled(options.signal);
      options.onProgress?.({ stage: 'decoding', track });
      const work = { noteId, session, track, wav: join(folder, `${track}.wav`) };
      await decodeToWav(options.ffmpegPath, path, work.wav, options.signal);
      const loudness = await wavLoudness(work.wav);
      const words = await trackWords(work, options);
      // Reads what an earlier turn of this loop stored, so the order of the tracks matters: a mic
      // track handled before the system track would get false here, even with an audible call.
      const callAudio = heard.system?.loudness.some(isAudible) ?? false;
      const count = trackSpeakerCount(track, options, {
        callAudio,
        uploadedMix: session.source === 'upload',
      });
      const turns = await trackTurns(work, words, count, options);
      heard[track] = { ...words, ...turns, wav: work.wav, startedAt, loudness };
    }
    options.onProgress?.({ stage: 'aligning', track: null });
    const { system, mic } = heard;
    // A direct transcript is taken as it stands: the mic track adds no segments, and no end of the
    // call is known.
    const aligned = system?.direct
      ? { segments: system.direct.transcriptSegments, callEndedAt: null, stats: {} }
      : await alignMeetingTranscript(heard, session.callEndedAt);
    return {
      ...aligned,
      origin: system?.startedAt ?? mic?.startedAt ?? null,
      embeddings: system ? await fingerprints(noteId, aligned.segments, system.wav, options) : new Map(),
      used: Object.values(heard).map(({ engineId, model, turnsFoundAt }) => ({
        engineId,
        model,
        turnsFoundAt,
      })),
    };
  });
}

/** Without them the note still gets its transcript; only its voices are not recognised. */
async function fingerprints(
  noteId: number,
  segments: AlignedSegment[],
  wav: string,
  { embed, logger }: PassOptions,
): Promise<Map<string, Float32Array>> {
  try {
    if (embed)
      return await embedCallSpeakers({
        segments,
        samples: wavOnDisk(wav),
        sampleRate: SAMPLE_RATE,
        embed,
      });
  } catch (error) {
    const about = { noteId, error: messageOf(error) };
    logger.warn('Speaker embeddings skipped for the reprocessed call', about, 'meeting-audio');
  }
  // Reached without an embedder as well as after a failure.
  return new Map();
}
