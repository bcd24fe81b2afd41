import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import {
  buildMergedCandidates,
  transcriptsLooselyOverlap,
  transcriptsOverlap,
} from '../../../shared/meetings/transcript/transcriptText.ts';
import {
  DUPLICATE_TRANSCRIPT_WINDOW_MS,
  isDuplicateMicSegment,
  isRiskyMicDuplicateProfile,
  type MatchesSystemText,
  type SpokenText,
  selectRacingMicEntries,
} from '../sound/meetingMicHoldback.ts';
import type { LiveTranscriptEntry, MicSegmentSuppression, PushToOwner } from './records.ts';

interface PendingMicFinal extends SpokenText {
  suppression: MicSegmentSuppression;
  releaseAt: number;
}

const DUPLICATE_TRANSCRIPT_MERGE_LIMIT = 3;
/** The echo detector has no reference yet. */
const MEETING_STARTUP_WARMUP_MS = 1500;

/** The lines of one meeting. The microphone hears the loudspeakers too; this keeps their words from standing twice. */
export class LiveTranscript {
  readonly #push: PushToOwner;
  readonly #logger: Logger;
  readonly #startedAt = Date.now();
  #entries: LiveTranscriptEntry[] = [];
  #pending: PendingMicFinal[] = [];
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor({ push, logger }: { push: PushToOwner; logger: Logger }) {
    this.#push = push;
    this.#logger = logger;
  }

  /** In the order in which they were committed. */
  get entries(): readonly LiveTranscriptEntry[] {
    return this.#entries;
  }

  showPartial(source: MeetingTrackKind, text: string): void {
    if (!this.#isClosed) this.#push('onMeetingTranscriptionSegment', { text, source, type: 'partial' });
  }

  addSystemFinal(line: SpokenText): void {
    if (this.#isClosed) return;
    this.#setPending(
      this.#pending.filter(
        (held) =>
          !this.#matches(held, { relaxed: held.suppression.reason === 'double_talk', extraSegment: line }),
      ),
    );
    const echoes = selectRacingMicEntries(this.#entries, line, this.#matches);
    this.#entries = this.#entries.filter((entry) => !echoes.includes(entry));
    for (const { text, timestamp } of echoes) {
      this.#push('onMeetingTranscriptionSegment', { text, source: 'mic', type: 'retract', timestamp });
    }
    this.#commit('system', line);
  }

  /** A line that may be an echo waits `holdbackMs` for the system's text. */
  addMicFinal(
    line: SpokenText,
    suppression: MicSegmentSuppression,
    holdbackMs: number,
  ): 'committed' | 'held' | 'dropped' {
    if (this.#isClosed) return 'dropped';
    if (suppression.suppress || isDuplicateMicSegment(line, suppression, this.#matches)) {
      this.#logger.debug('Dropping mic segment as an echo', { reason: suppression.reason }, 'meeting');
      return 'dropped';
    }
    const now = Date.now();
    const isRisky = isRiskyMicDuplicateProfile(
      suppression,
      now - this.#startedAt < MEETING_STARTUP_WARMUP_MS,
    );
    if (isRisky) this.#setPending([...this.#pending, { ...line, suppression, releaseAt: now + holdbackMs }]);
    else this.#commit('mic', line, suppression);
    return isRisky ? 'held' : 'committed';
  }

  /** Lets go of what is held back, and answers all lines in the order in which they were spoken. */
  finish(): LiveTranscriptEntry[] {
    this.#release(Number.POSITIVE_INFINITY);
    this.abandon();
    return this.#entries.toSorted((a, b) => (a.timestamp ?? 0) - (b.timestamp ?? 0));
  }

  abandon(): void {
    this.#isClosed = true;
    this.#setPending([]);
  }

  readonly #matches: MatchesSystemText = ({ text, timestamp }, { relaxed, extraSegment }) =>
    buildMergedCandidates({
      segments: this.#entries.filter((entry) => entry.source === 'system' && entry.timestamp !== undefined),
      timestamp,
      extraSegment,
      windowMs: DUPLICATE_TRANSCRIPT_WINDOW_MS,
      mergeLimit: DUPLICATE_TRANSCRIPT_MERGE_LIMIT,
    }).some((candidate) => (relaxed ? transcriptsLooselyOverlap : transcriptsOverlap)(text, candidate));

  #setPending(pending: PendingMicFinal[]): void {
    clearTimeout(this.#timer);
    this.#pending = pending.sort((a, b) => a.releaseAt - b.releaseAt);
    const [next] = this.#pending;
    if (next)
      this.#timer = setTimeout(() => this.#release(Date.now()), Math.max(0, next.releaseAt - Date.now()));
  }

  #release(until: number): void {
    const due = this.#pending.filter(({ releaseAt }) => releaseAt <= until);
    this.#setPending(this.#pending.slice(due.length));
    for (const held of due) {
      if (!isDuplicateMicSegment(held, held.suppression, this.#matches))
        this.#commit('mic', held, held.suppression);
      else this.#logger.debug('Dropping buffered mic segment after system context confirmed duplicate');
    }
  }

  #commit(
    source: MeetingTrackKind,
    { text, timestamp }: SpokenText,
    suppression?: MicSegmentSuppression,
  ): void {
    this.#entries.push({
      text,
      source,
      timestamp,
      committedAt: Date.now(),
      suppressionReason: suppression?.reason,
      hasBleedEvidence: suppression?.hasBleedEvidence ?? false,
      likelyRenderBleed: suppression?.likelyRenderBleed ?? false,
    });
    this.#push('onMeetingTranscriptionSegment', { text, source, type: 'final', timestamp });
  }
}
