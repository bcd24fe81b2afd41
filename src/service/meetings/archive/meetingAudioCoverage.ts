/*
 * Judges whether the archived sound of a note is complete enough, and gives a reason when it is
 * not. The tracks a session should have are checked for presence, start and length; then the
 * stretches between their gaps are laid on one shared span, which yields a covered ratio and a
 * longest hole for each track. A note passes only if it has sessions and none of them fails.
 * Instants are epoch milliseconds, while durations and gaps come in seconds.
 */
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { AudioCoverageProblem } from '../../../shared/bridge/postMeetingRecords.ts';
import {
  type ArchivedSession,
  type ArchivedTrack,
  type MeetingAudioMeta,
  tracksOf,
} from '../../../shared/meetings/audioMeta.ts';

export const MIN_COVERAGE_RATIO = 0.9;
/**
 * A hole of exactly this length still passes; only a longer one is refused.
 */
export const MAX_HOLE_SECONDS = 10;
/** The two sounds open and close one after the other. In a brief recording that is a large share, and yet no loss. */
const START_AND_STOP_SECONDS = 5;

type Figure = 'spanSeconds' | `${MeetingTrackKind}${'Ratio' | 'LongestHoleSeconds'}`;

export interface SessionCoverage extends Partial<Record<Figure, number>> {
  sessionId: string;
  micOnly?: true;
  ok: boolean;
  reason: AudioCoverageProblem | null;
  upload?: true;
}

export interface ArchiveCoverage {
  ok: boolean;
  reason: AudioCoverageProblem | null;
  /** The first that fails. */
  sessionId: string | null;
  sessions: SessionCoverage[];
}

/** Epoch milliseconds. */
type Interval = [start: number, end: number];
type Session = Pick<ArchivedSession, 'id' | 'source' | 'systemAudio'> & {
  tracks: Partial<Record<MeetingTrackKind, Track>>;
};
type Track = Pick<ArchivedTrack, 'startedAt' | 'durationSeconds' | 'gaps'>;

const rounded = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals;

/**
 * Whether the kept audio may replace the live transcript, which holds words also of stretches whose audio is lost. One
 * failing session keeps all of it.
 */
export function evaluateArchiveCoverage(meta: Pick<MeetingAudioMeta, 'sessions'> | null): ArchiveCoverage {
  const sessions = (meta?.sessions ?? []).map(evaluateSessionCoverage);
  const failing = sessions.find(({ ok }) => !ok);
  // An empty list has no failing session, so without a reason of its own it would pass as
  // complete.
  const reason = sessions.length === 0 ? 'no-audio' : (failing?.reason ?? null);
  return { ok: reason === null, reason, sessionId: failing?.sessionId ?? null, sessions };
}

export function evaluateSessionCoverage(session: Session): SessionCoverage {
  const { system, mic } = session.tracks;
  // An upload with a system track alone is not asked for a microphone. With both tracks it is
  // judged like a recording.
  if (session.source === 'upload' && system && !mic) return { ...judge(session, ['system']), upload: true };
  return judge(session, session.systemAudio === 'none' && mic && !system ? ['mic'] : ['system', 'mic']);
}

function judge({ id: sessionId, tracks }: Session, kinds: MeetingTrackKind[]): SessionCoverage {
  const refuse = (reason: AudioCoverageProblem) => ({ sessionId, ok: false, reason });
  const judged: Array<[MeetingTrackKind, Track]> = [];
  for (const kind of kinds) {
    const track = tracks[kind];
    if (!track) return refuse(`missing-${kind}-track`);
    judged.push([kind, track]);
  }
  for (const [kind, { startedAt, durationSeconds }] of judged) {
    if (startedAt === null) return refuse(`${kind}-start-unknown`);
    // The negated comparison also catches NaN. A positive length keeps the span above zero, by
    // which measure divides.
    if (!(durationSeconds > 0)) return refuse(`${kind}-empty`);
  }
  // The span runs from the earliest start to the latest end, so a track that opens late or ends
  // early is measured against its partner.
  const edges = judged.flatMap(([, track]) => extentOf(track));
  const span: Interval = [Math.min(...edges), Math.max(...edges)];
  const measures = judged.map(([kind, track]) => ({
    kind,
    track,
    ...measure(coveredIntervals(track), span),
  }));
  // A track without gaps may lack up to five seconds of the span: 12 of 15 seconds passes although
  // its ratio is 0.8, while 9 of 15 does not.
  const isWhole = ({ gaps, durationSeconds }: Track) =>
    !gaps?.length && (span[1] - span[0]) / 1000 - durationSeconds <= START_AND_STOP_SECONDS;
  // The kinds come in the order system, mic, so findLast names the microphone when both are thin.
  // A thin track outranks a hole in either.
  const thin = measures.findLast(({ track, ratio }) => ratio < MIN_COVERAGE_RATIO && !isWhole(track));
  const holed = measures.findLast(({ holeMs }) => holeMs > MAX_HOLE_SECONDS * 1000);
  const reason = (thin && (`${thin.kind}-coverage` as const)) ?? (holed && (`${holed.kind}-hole` as const));
  return {
    sessionId,
    ...(!kinds.includes('system') && { micOnly: true as const }),
    spanSeconds: rounded((span[1] - span[0]) / 1000, 1),
    ...Object.fromEntries(measures.map(({ kind, ratio }) => [`${kind}Ratio`, ratio])),
    ...Object.fromEntries(
      measures.map(({ kind, holeMs }) => [`${kind}LongestHoleSeconds`, rounded(holeMs / 1000, 1)]),
    ),
    ok: !reason,
    reason: reason ?? null,
  };
}

export const extentOf = ({ startedAt, durationSeconds }: Track): Interval => [
  startedAt ?? 0,
  (startedAt ?? 0) + durationSeconds * 1000,
];

/** Epoch milliseconds. Null for a note without kept audio. */
export function recordedUntil(meta: Pick<MeetingAudioMeta, 'sessions'> | null): number | null {
  const tracks = (meta?.sessions ?? []).flatMap((session) => tracksOf(session).map(([, track]) => track));
  return tracks.length > 0 ? Math.max(...tracks.map((track) => extentOf(track)[1])) : null;
}

/** The stretches that hold real audio, in order. */
export function coveredIntervals(track: Track): Interval[] {
  const [start, end] = extentOf(track);
  const covered: Interval[] = [];
  let cursor = start;
  // Gaps may come unsorted and overlap. With 7 seconds at 104 and 6 seconds at 100, the cursor
  // moves to 106, then to 111, which makes one hole of 11 seconds. The backward stretch from 106
  // to 104 is filtered out at the end.
  for (const { at, seconds } of (track.gaps ?? []).toSorted((first, second) => first.at - second.at)) {
    covered.push([cursor, Math.min(start + at * 1000, end)]);
    cursor = Math.max(cursor, start + (at + seconds) * 1000);
  }
  covered.push([cursor, end]);
  return covered.filter(([from, to]) => to > from);
}

/**
 * Needs the stretches in order and without overlap. What is missing before the first and after the
 * last counts as a hole too; with no stretch at all, the ratio is 0 and the hole is the whole
 * span.
 */
function measure(covered: Interval[], [start, end]: Interval): { ratio: number; holeMs: number } {
  let [cursor, coveredMs, holeMs] = [start, 0, 0];
  for (const [from, to] of covered) {
    holeMs = Math.max(holeMs, from - cursor);
    coveredMs += to - from;
    cursor = to;
  }
  return { ratio: rounded(coveredMs / (end - start), 3), holeMs: Math.max(holeMs, end - cursor) };
}
