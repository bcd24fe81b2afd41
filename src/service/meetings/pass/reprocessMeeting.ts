import { type MeetingAudioMeta, secondsBetween, timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { YOU_SPEAKER_KEY } from '../../../shared/meetings/transcript/segmentFields.ts';
import {
  type AlignedSegment,
  type AlignedTranscript,
  REMOTE_PREFIX,
  ROOM_PREFIX,
  type SpokenWord,
} from '../alignment/records.ts';
import type { PassOptions, PassProgress } from './passOptions.ts';
import { reprocessSession, type SessionResult } from './reprocessSession.ts';
import { returningVoices } from './returningVoices.ts';

/** A whole note, in seconds of its timeline. */
export interface PassResult extends AlignedTranscript {
  /** Of the voices on the call. */
  embeddings: Map<string, Float32Array>;
  /** Each voice's clusters, one for every recording in which it was recognised. */
  voices: string[][];
  run: {
    engineId: string;
    /** The speech model behind the engine. */
    model: string;
    /** The clusters are the very same as in the last pass. */
    speakersReused: boolean;
  };
}

/** Rebuilds a transcript from a note's kept audio. Writes nothing but the stage cache. Null when no track is there. */
export async function reprocessMeeting(
  meta: MeetingAudioMeta,
  options: PassOptions,
): Promise<PassResult | null> {
  const { noteId, sessions } = meta;
  const results: SessionResult[] = [];
  for (const [sessionIndex, session] of sessions.entries()) {
    const onProgress = (progress: PassProgress) =>
      options.onProgress?.({ ...progress, sessionIndex, sessionCount: sessions.length });
    const result = await reprocessSession(noteId, session, { ...options, onProgress });
    if (result) results.push(result);
  }
  if (results.length === 0) return null;
  const joined = joinSessions(results, timelineOrigin(meta));
  options.logger.debug('Meeting reprocessed', { noteId, ...joined.stats }, 'meeting-audio');
  const used = results.flatMap((result) => result.used);
  const { engineId = options.engineId, model = engineId } = used[0] ?? {};
  // Turns that a pass found and then broke off have never been given speakers of the note.
  const lastRun = meta.pipeline?.ranAt ?? '';
  const speakersReused = used.every(({ turnsFoundAt }) => turnsFoundAt !== null && turnsFoundAt <= lastRun);
  return { ...joined, run: { engineId, model, speakersReused } };
}

/**
 * Without a call nothing tells which of several voices is the user's. Whoever talks most may be the one who is
 * interviewed.
 */
function inRoom(segments: readonly AlignedSegment[]): (speaker: string) => string {
  const isRoom =
    segments.every(({ source }) => source === 'mic') &&
    segments.some(({ speaker }) => speaker.startsWith(ROOM_PREFIX));
  return (speaker) => (isRoom && speaker === YOU_SPEAKER_KEY ? `${ROOM_PREFIX}${speaker}` : speaker);
}

/** Each session is diarized by itself, so its clusters mean nothing in another. */
function scopeSpeaker(speaker: string, session: number): string {
  const prefix = [REMOTE_PREFIX, ROOM_PREFIX].find((start) => speaker.startsWith(start));
  return prefix ? `${prefix}s${session}_${speaker.slice(prefix.length)}` : speaker;
}

function joinSessions(results: readonly SessionResult[], origin: number | null): Omit<PassResult, 'run'> {
  const joined = {
    segments: [],
    callEndedAt: null,
    echoes: [],
    isOnlyEcho: (from, to) =>
      results.some(({ isOnlyEcho, ...session }) => {
        const shift = secondsBetween(origin, session.origin);
        return isOnlyEcho?.(from - shift, to - shift);
      }),
    stats: {},
  } as Required<AlignedTranscript>;
  const fingerprints: Array<Map<string, Float32Array>> = [];
  for (const [
    index,
    { segments, callEndedAt, echoes = [], stats, embeddings, ...session },
  ] of results.entries()) {
    const shift = secondsBetween(origin, session.origin);
    const placed = inRoom(segments);
    const scoped = (speaker: string) =>
      results.length > 1 ? scopeSpeaker(placed(speaker), index) : placed(speaker);
    // What was followed by another recording belongs to the meeting.
    const isLast = index === results.length - 1;
    const moved = (word: SpokenWord): SpokenWord => ({
      ...word,
      speaker: scoped(word.speaker),
      start: word.start + shift,
      end: word.end + shift,
      ...(word.echo && { echo: moved(word.echo) }),
    });
    for (const segment of segments) {
      joined.segments.push({
        ...segment,
        speaker: scoped(segment.speaker),
        timestamp: segment.timestamp + shift,
        end: segment.end + shift,
        afterCall: isLast && segment.afterCall,
        words: segment.words?.map(moved),
      });
    }
    joined.echoes = joined.echoes.concat(echoes.map(moved));
    fingerprints.push(new Map([...embeddings].map(([speaker, vector]) => [scoped(speaker), vector])));
    for (const [name, count] of Object.entries(stats)) {
      joined.stats[name] = name === 'coupling' ? count : (joined.stats[name] ?? 0) + count;
    }
    joined.callEndedAt = callEndedAt === null ? null : callEndedAt + shift;
  }
  joined.stats.sessions = results.length;
  const embeddings = new Map(fingerprints.flatMap((ofSession) => [...ofSession]));
  return { ...joined, embeddings, voices: returningVoices(fingerprints) };
}
