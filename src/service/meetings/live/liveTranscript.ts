import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { buildMergedCandidates, isRepeatOf } from '../../../shared/meetings/transcript/transcriptText.ts';
import {
  DUPLICATE_TRANSCRIPT_WINDOW_MS,
  type HasNearbyTranscriptMatch,
  isDuplicateMicSegment,
  isRiskyMicDuplicateProfile,
  type PendingMicFinal,
  partitionOverlappingPendingMicFinals,
  partitionPendingMicFinals,
  type SpokenText,
  selectRacingMicEntries,
} from '../sound/meetingMicHoldback.ts';
import type { MeetingLines } from './meetingLines.ts';
import type { LiveTranscriptEntry, MicSegmentSuppression } from './records.ts';

export interface SpokenAnswer extends SpokenText {
  /** Most of its sound is surely no echo, whatever the rest of the line is. */
  isUser: boolean;
}

interface MicLine extends SpokenText {
  /** What of it was said while the others were silent. That stays if the line proves to be their echo. */
  own?: SpokenText | null;
  /** Where it is several answers with pauses between them, each at its time. */
  answers?: readonly SpokenAnswer[] | undefined;
}

type WrittenLines = Pick<MeetingLines, 'showPartial' | 'add' | 'takeBack'>;
type HeldLine = MicLine & PendingMicFinal;

const DUPLICATE_TRANSCRIPT_MERGE_LIMIT = 3;
/** The echo detector has no reference yet. */
const MEETING_STARTUP_WARMUP_MS = 1500;

/** Passes on the lines of one meeting. The microphone hears the loudspeakers too; this keeps their words from standing twice. */
export class LiveTranscript {
  readonly #lines: WrittenLines;
  readonly #logger: Logger;
  readonly #now: () => number;
  readonly #startedAt: number;
  #entries: Array<LiveTranscriptEntry & MicLine> = [];
  #pending: HeldLine[] = [];
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor({ lines, now, logger }: { lines: WrittenLines; now(): number; logger: Logger }) {
    this.#now = now;
    this.#startedAt = now();
    this.#lines = lines;
    this.#logger = logger;
  }

  showPartial(source: MeetingTrackKind, text: string): void {
    if (!this.#isClosed) this.#lines.showPartial(source, text);
  }

  addSystemFinal(line: SpokenText): void {
    if (this.#isClosed) return;
    const { kept, removed } = partitionOverlappingPendingMicFinals(
      this.#pending,
      line,
      this.#hasNearbyTranscriptMatch,
    );
    this.#setPending(kept);
    const shown = selectRacingMicEntries(this.#entries, line, this.#hasNearbyTranscriptMatch);
    this.#entries = this.#entries.filter((entry) => !shown.includes(entry));
    for (const entry of shown) this.#lines.takeBack(entry, 'mic');
    this.#sendMeetingFinalSegment('system', line);
    for (const echo of [...removed, ...shown]) this.#keepOwnWords(echo);
  }

  /** A line that may be an echo waits `holdbackMs` for the system's text. */
  addMicFinal(
    line: MicLine,
    micSuppression: MicSegmentSuppression | undefined,
    holdbackMs: number,
  ): 'committed' | 'held' | 'dropped' {
    if (this.#isClosed) return 'dropped';
    if (
      micSuppression?.suppress ||
      isDuplicateMicSegment(line, micSuppression, this.#hasNearbyTranscriptMatch)
    ) {
      this.#log('Dropping mic segment as an echo', micSuppression);
      this.#keepOwnWords(line);
      return 'dropped';
    }
    const now = this.#now();
    const isRisky = isRiskyMicDuplicateProfile(
      micSuppression,
      now - this.#startedAt < MEETING_STARTUP_WARMUP_MS,
    );
    if (isRisky)
      this.#setPending([...this.#pending, { ...line, micSuppression, releaseAt: now + holdbackMs }]);
    else this.#sendMeetingFinalSegment('mic', line, micSuppression);
    return isRisky ? 'held' : 'committed';
  }

  /** Lets go of what is held back, and answers all lines in the order in which they were spoken. */
  finish(): LiveTranscriptEntry[] {
    this.#flushPendingMicFinals(Number.POSITIVE_INFINITY);
    this.abandon();
    return this.#entries
      .map(({ own: _own, ...entry }) => entry)
      .sort((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0));
  }

  abandon(): void {
    this.#isClosed = true;
    this.#setPending([]);
  }

  readonly #hasNearbyTranscriptMatch: HasNearbyTranscriptMatch = (
    { text, timestamp },
    { relaxed, extraSegment },
  ) =>
    buildMergedCandidates({
      segments: this.#entries.filter((entry) => entry.source === 'system' && entry.timestamp !== undefined),
      timestamp,
      extraSegment,
      windowMs: DUPLICATE_TRANSCRIPT_WINDOW_MS,
      mergeLimit: DUPLICATE_TRANSCRIPT_MERGE_LIMIT,
    }).some((said) => isRepeatOf(said, text, { relaxed }));

  #keepOwnWords({ own }: MicLine): void {
    if (own) this.#sendMeetingFinalSegment('mic', own);
  }

  #setPending(pending: HeldLine[]): void {
    clearTimeout(this.#timer);
    this.#pending = pending.sort((a, b) => a.releaseAt - b.releaseAt);
    const [next] = this.#pending;
    if (next)
      this.#timer = setTimeout(
        () => this.#flushPendingMicFinals(this.#now()),
        Math.max(0, next.releaseAt - this.#now()),
      );
  }

  #flushPendingMicFinals(until: number): void {
    const { deferred, duplicates, releases } = partitionPendingMicFinals(
      this.#pending,
      until,
      this.#hasNearbyTranscriptMatch,
    );
    this.#setPending(deferred);
    for (const held of duplicates) {
      this.#log(
        'Dropping buffered mic segment after system context confirmed duplicate',
        held.micSuppression,
      );
      this.#keepOwnWords(held);
    }
    for (const { micSuppression, ...held } of releases) {
      const message = micSuppression?.hasBleedEvidence
        ? 'Releasing bleed-flagged mic segment after holdback (no transcript match)'
        : 'Releasing buffered mic segment after duplicate holdback';
      this.#log(message, micSuppression);
      this.#sendMeetingFinalSegment('mic', held, micSuppression);
    }
  }

  #log(message: string, verdict?: MicSegmentSuppression): void {
    this.#logger.debug(message, { reason: verdict?.reason }, 'meeting');
  }

  #sendMeetingFinalSegment(
    source: MeetingTrackKind,
    { answers, ...line }: MicLine,
    micSuppression?: MicSegmentSuppression,
  ): void {
    if (answers) {
      for (const { isUser, ...answer } of answers)
        this.#sendMeetingFinalSegment(source, answer, isUser ? undefined : micSuppression);
      return;
    }
    const { text, timestamp, own } = line;
    this.#entries.push({
      text,
      source,
      timestamp,
      own,
      committedAt: this.#now(),
      suppressionReason: micSuppression?.reason,
      hasBleedEvidence: micSuppression?.hasBleedEvidence ?? false,
      likelyRenderBleed: micSuppression?.likelyRenderBleed ?? false,
    });
    this.#lines.add({ text, timestamp }, source);
  }
}
