import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import type { ArchivedSession } from '../../../shared/meetings/audioMeta.ts';
import {
  alignerClockOffset,
  type TimedWord,
  toAlignerClock,
} from '../../../shared/meetings/words/timedWords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { forgetPieces, heardPieces } from './heardPieces.ts';
import type { PassOptions, TrackTranscription } from './passOptions.ts';
import { readStage, writeStage } from './stageCache.ts';

/** A decoded track of a session. */
export interface TrackWork {
  noteId: number;
  session: Pick<ArchivedSession, 'dir' | 'source'>;
  track: MeetingTrackKind;
  wav: string;
}

export interface TrackWords {
  /** On the aligner's clock. */
  words: TimedWord[];
  engineId: string;
  /** The speech model behind the engine. */
  model: string;
  /** A provider's finished lines and its speaker turns. */
  direct?: Required<Omit<TrackTranscription, 'words' | 'model'>>;
}

export interface TrackTurns {
  segments: DiarizationSegment[];
  /** ISO time at which an earlier run found them; null when they are new. */
  turnsFoundAt: string | null;
}

const isOfThisPass = ({ createdAt }: { createdAt: string | null }, { resumesFrom }: PassOptions): boolean =>
  !!createdAt && !!resumesFrom && createdAt >= resumesFrom;

export async function trackWords(
  { session, track, wav }: TrackWork,
  options: PassOptions,
): Promise<TrackWords> {
  const cached = readStage(session.dir, 'words', track);
  if (cached && (options.redo?.words === false || isOfThisPass(cached, options))) {
    return {
      engineId: cached.engineId,
      model: cached.model ?? cached.engineId,
      words: toAlignerClock(cached.engineId, cached.words, cached.clockOffset),
    };
  }
  const { engineId, signal, language, context } = options;
  options.onProgress?.({ stage: 'transcribing', track });
  const piecesOf = (by: string) => heardPieces(session.dir, track, by);
  const heard = await options.transcribe(engineId, wav, { signal, language, context, piecesOf });
  const { transcriptSegments, speakerSegments = [], model = engineId } = heard;
  const direct = session.source === 'upload' && transcriptSegments && { transcriptSegments, speakerSegments };
  const words = toAlignerClock(engineId, heard.words ?? []);
  if (!direct || heard.words) {
    const clockOffset = alignerClockOffset(engineId);
    writeStage(session.dir, 'words', track, { engineId, model, clockOffset, words });
  }
  forgetPieces(session.dir, track);
  return { engineId, model, words, ...(direct && { direct }) };
}

/** A diarizer that fails costs the track its speakers, not its words; the next pass tries again. */
export async function trackTurns(
  { noteId, session, track, wav }: TrackWork,
  { direct }: TrackWords,
  numSpeakers: number | null,
  options: PassOptions,
): Promise<TrackTurns> {
  const { diarizerId, signal, logger } = options;
  const keep = (by: string, segments: DiarizationSegment[]) =>
    writeStage(session.dir, 'speakers', track, { diarizerId: by, params: { numSpeakers }, segments });
  const stage = readStage(session.dir, 'speakers', track);
  const fits = stage?.diarizerId === diarizerId && stage.params.numSpeakers === numSpeakers;
  if (direct?.speakerSegments.length) keep('provider:native', direct.speakerSegments);
  if (options.skipSpeakers || direct) return { segments: [], turnsFoundAt: null };
  if (fits && (options.redo?.speakers === false || isOfThisPass(stage, options))) {
    return { segments: stage.segments, turnsFoundAt: stage.createdAt };
  }
  options.onProgress?.({ stage: 'diarizing', track });
  try {
    const { segments } = await options.diarize(diarizerId, wav, { signal, numSpeakers });
    keep(diarizerId, segments);
    return { segments, turnsFoundAt: null };
  } catch (error) {
    if (signal?.aborted) throw error;
    const about = { noteId, track, error: messageOf(error) };
    logger.warn('Track diarization failed; continuing without speaker segments', about, 'meeting-audio');
    return { segments: [], turnsFoundAt: null };
  }
}
