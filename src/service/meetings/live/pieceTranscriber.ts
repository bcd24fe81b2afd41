import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { MeetingLinesMissing, MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { detailsOf } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  computePcm16Rms,
  downsample24kTo16k,
  MEETING_BYTES_PER_SECOND,
  MEETING_MIC_ACTIVITY_RMS,
  MEETING_SYSTEM_ACTIVITY_RMS,
  pcm16ToWav,
} from '../../../shared/speech/audioUtils.ts';
import { mayPassByItself } from '../../../shared/speech/mayPassByItself.ts';
import type { MeetingClock } from '../sound/meetingClock.ts';
import { computeChunkStats, resolveMicChunkAction } from '../sound/meetingMicGate.ts';
import { showsEcho } from '../sound/meetingMicHoldback.ts';
import type { MeetingEar } from './ears.ts';
import { type EchoEvidence, msOf } from './echoControl.ts';
import type { LiveTranscript, SpokenAnswer } from './liveTranscript.ts';
import type { MeetingChunk, MeetingTranscriber, PushToOwner } from './records.ts';

interface PieceTranscriberNeeds {
  ear: MeetingEar;
  transcript: LiveTranscript;
  echo: EchoEvidence;
  push: PushToOwner;
  clock: MeetingClock;
  logger: Logger;
}

/** The sound of one source since its last pass. Times are epoch milliseconds. `speech` is its level, or 0 for none. */
type Batch = Array<{ bytes: Uint8Array; at: number; speech: number; mayBeEcho: boolean; isUser?: boolean }>;

/** So much sound waits for a provider that is out of reach. More would be too large for one request. */
const LONGEST_WAITING_MS = 5 * 60_000;
/** For so long the end of a batch may wait for the next one. */
const LONGEST_TAIL_MS = 1500;
/** The next recording cannot start before the last words are there, and a stuck server would never deliver them. */
const LAST_WORDS_LIMIT_MS = 120_000;
/** Less than this is a click or a cough. */
const SHORTEST_WORD_BYTES = MEETING_BYTES_PER_SECOND * 0.3;
const ACTIVITY_RMS = { mic: MEETING_MIC_ACTIVITY_RMS, system: MEETING_SYSTEM_ACTIVITY_RMS };

/**
 * A line stands where its speech began: the speakers and the player are found by that time. On the microphone the echo
 * of a question may lie before the user's answer.
 */
const speechStartOf = (batch: Batch) =>
  (
    batch.find(({ speech, mayBeEcho: isEcho }) => speech > 0 && !isEcho) ??
    batch.find(({ speech }) => speech > 0) ??
    batch[0]
  )?.at;

/** Of several answers in one piece, two at least lie so far apart. The others may have spoken between them. */
const LONG_PAUSE_MS = 800;
/** Within a sentence people pause for less. */
const SENTENCE_PAUSE_MS = 400;

/** Puts the pauses between the sentences. Undefined where the sound has none that are long enough. */
function answersIn(text: string, batch: Batch): SpokenAnswer[] | undefined {
  const sentences = text.split(/(?<=[.!?…])\s+/);
  const spoken = batch.filter(({ speech }) => speech > 0);
  const pauses = spoken
    .map(({ at }, index) => ({ at, length: at - (spoken[index - 1]?.at ?? at) }))
    .sort((one, other) => other.length - one.length)
    .slice(0, sentences.length - 1);
  const [longest, shortest] = [pauses[0]?.length ?? 0, pauses.at(-1)?.length ?? 0];
  if (longest < LONG_PAUSE_MS || shortest < SENTENCE_PAUSE_MS) return undefined;
  const starts = [spoken[0], ...pauses.sort((one, other) => one.at - other.at)];
  return sentences.map((sentence, index) => {
    const [start = 0, next = Number.POSITIVE_INFINITY] = [starts[index]?.at, starts[index + 1]?.at];
    const own = spoken.filter(({ at }) => at >= start && at < next);
    const isUser = own.filter((chunk) => chunk.isUser).length * 2 > own.length;
    return { text: sentence, timestamp: starts[index]?.at, isUser };
  });
}

const speechBytesOf = (batch: Batch): number =>
  batch.reduce((sum, { speech, bytes }) => sum + (speech > 0 ? bytes.byteLength : 0), 0);

/** A quiet batch is judged by all its sound, any other by what was said. */
function mayBeEcho(batch: Batch): boolean {
  const spoken = batch.filter(({ speech }) => speech > 0);
  return (spoken.length > 0 ? spoken : batch).some((chunk) => chunk.mayBeEcho);
}

/** The last chunk of a batch that ends between two words, as far as there was a pause lately. */
function findLastPause(batch: Batch): number {
  const earliest = Math.max((batch[0]?.at ?? 0) + LONGEST_TAIL_MS, (batch.at(-1)?.at ?? 0) - LONGEST_TAIL_MS);
  let pause = batch.length - 1;
  batch.forEach(({ at, speech }, index) => {
    if (at >= earliest && speech <= (batch[pause]?.speech ?? 0)) pause = index;
  });
  return pause;
}

/** The sound at a cut lies in both batches. Where nobody paused, each makes the same whole word of it. */
function withoutWordAtCut(text: string, textBefore: string): string {
  const [lastWord] = /[\p{L}\p{N}'’]+(?=[^\p{L}\p{N}]*$)/u.exec(textBefore) ?? [];
  const [begin = '', firstWord] = /^[^\p{L}\p{N}]*([\p{L}\p{N}'’]+)[^\p{L}\p{N}]*/u.exec(text) ?? [];
  return firstWord?.toLowerCase() === lastWord?.toLowerCase() ? text.slice(begin.length) : text;
}

/** Hands what has been recorded to a speech server every few seconds. A slow server makes the batches longer. */
export class PieceTranscriber implements MeetingTranscriber {
  readonly needsSteadySound = false;
  readonly #needs: PieceTranscriberNeeds;
  readonly #abandoned = new AbortController();
  readonly #batches: Record<MeetingTrackKind, Batch> = { system: [], mic: [] };
  readonly #lastHeard: Partial<Record<MeetingTrackKind, { end: Batch[number] | undefined; text: string }>> =
    {};
  /** Of these a piece is to be heard again. */
  readonly #owed = new Set<MeetingTrackKind>();
  #isFinishing = false;
  #hasWrittenAll = true;
  #missing: MeetingLinesMissing | null = null;
  #timer: NodeJS.Timeout | undefined;

  constructor(needs: PieceTranscriberNeeds) {
    this.#needs = needs;
  }

  get hasWrittenAll(): boolean {
    return this.#hasWrittenAll && this.#owed.size === 0;
  }

  /** A missing model is told at once, and the sound is recorded for one that comes later. */
  async start(): Promise<void> {
    const { ear, logger } = this.#needs;
    this.#tellOfMissing(ear.lacks());
    this.#timer = setInterval(this.#transcribeBatches, ear.pieceMs);
    logger.debug('Meeting transcription started in pieces', { by: ear.name }, 'meeting');
  }

  take(source: MeetingTrackKind, { bytes, synthetic, capturedAt }: MeetingChunk): void {
    if (synthetic) return;
    const { clock } = this.#needs;
    const at = Math.round(
      capturedAt === undefined ? clock.now() - msOf(bytes.byteLength) : clock.ofWall(capturedAt),
    );
    const level = computePcm16Rms(bytes);
    this.#batches[source].push({
      bytes,
      at,
      speech: level >= ACTIVITY_RMS[source] ? level : 0,
      mayBeEcho: source === 'mic' && this.#needs.echo.mayHearEcho(at),
    });
  }

  async dropSystem(): Promise<void> {}

  /** All its text has gone into the transcript, so it has none to add. */
  async finish(): Promise<string> {
    clearInterval(this.#timer);
    this.#isFinishing = true;
    // The first call may only join a pass that began before the last words.
    const lastWords = this.#transcribeBatches().then(this.#transcribeBatches);
    const isInTime = await answerWithin(
      lastWords.then(() => true),
      LAST_WORDS_LIMIT_MS,
      false,
    );
    if (!isInTime) this.#hasWrittenAll = false;
    this.#abandoned.abort();
    return '';
  }

  async abandon(): Promise<void> {
    clearInterval(this.#timer);
    this.#abandoned.abort();
  }

  /**
   * Both batches are cut and judged at one moment, as the evidence of an echo fades while a server works. The
   * system's text comes first: the microphone's is compared with it.
   */
  readonly #transcribeBatches = singleFlight(async () => {
    const { transcript, echo, ear } = this.#needs;
    // The next pass may still bring the system's text for words that lay across two batches
    const holdbackMs = ear.pieceMs + 1000;
    const [system, mic] = [this.#takeBatch('system'), this.#takeBatch('mic')];
    for (const chunk of mic) {
      chunk.isUser = echo.isUser(chunk.at, chunk.at + msOf(chunk.bytes.byteLength));
      chunk.mayBeEcho &&= !chunk.isUser;
    }
    const [systemWav, micWav] = [this.#toWav('system', system), this.#toWav('mic', mic)];
    // What was said while the others were silent is no echo, whatever they said before and after.
    const verdict = mayBeEcho(mic) ? echo.judgeMicLine(mic[0]?.at) : undefined;
    const systemLine = await this.#hear('system', system, systemWav);
    if (systemLine) transcript.addSystemFinal(systemLine);
    const line = verdict?.suppress ? null : await this.#hear('mic', mic, micWav);
    if (this.#owed.has('mic')) return;
    // One batch can hold the others' question and the user's answer, which must not go with its echo.
    const ownLine = showsEcho(verdict) ? await this.#hearOwnWords(mic) : null;
    if (line) transcript.addMicFinal({ ...line, own: ownLine }, verdict, holdbackMs);
    else if (ownLine) transcript.addMicFinal(ownLine, undefined, holdbackMs);
  });

  /** A word that is cut in two is lost to both batches. The pause between them belongs to both. */
  #takeBatch(source: MeetingTrackKind): Batch {
    const batch = this.#batches[source];
    const pause = this.#isFinishing ? batch.length - 1 : findLastPause(batch);
    this.#batches[source] = pause < batch.length - 1 ? batch.slice(pause) : [];
    return batch.slice(0, pause + 1);
  }

  async #hearOwnWords(mic: Batch) {
    const own = mic.filter((chunk) => !chunk.mayBeEcho);
    return speechBytesOf(own) >= SHORTEST_WORD_BYTES ? this.#hear('mic', own, this.#toWav('mic', own)) : null;
  }

  async #hear(source: MeetingTrackKind, batch: Batch, wav: Uint8Array | null) {
    const heard = wav && (await this.#transcribe(source, batch, wav));
    if (!heard) return null;
    const before = this.#lastHeard[source];
    this.#lastHeard[source] = { end: batch.at(-1), text: heard };
    const text = before?.end === batch[0] ? withoutWordAtCut(heard, before?.text ?? '') : heard;
    if (!text) return null;
    const answers = source === 'mic' ? answersIn(text, batch) : undefined;
    return { text, timestamp: speechStartOf(batch), answers };
  }

  /** Null where nobody spoke: servers invent text for silence. */
  #toWav(source: MeetingTrackKind, batch: Batch): Uint8Array | null {
    if (batch.length === 0) return null;
    const pcm = downsample24kTo16k(Buffer.concat(batch.map(({ bytes }) => bytes)));
    const stats = computeChunkStats(pcm);
    const isSystemSpeaking = () => mayBeEcho(batch);
    const verdict = resolveMicChunkAction({ ...stats, mode: 'local', source, isSystemSpeaking });
    if (verdict.action === 'send') return pcm.byteLength > 0 ? pcm16ToWav(pcm) : null;
    const message =
      verdict.reason === 'silence' ? 'Skipping silent meeting chunk' : 'Skipping system-dominant mic chunk';
    this.#needs.logger.debug(message, { source, ...stats }, 'meeting');
    return null;
  }

  async #transcribe(source: MeetingTrackKind, batch: Batch, wav: Uint8Array): Promise<string | null> {
    const { ear, logger } = this.#needs;
    try {
      const text = await ear.hear(wav, this.#abandoned.signal);
      this.#owed.delete(source);
      this.#tellOfMissing(null);
      return text.trim() || null;
    } catch (failure) {
      if (this.#abandoned.signal.aborted) return null;
      const error = messageOf(failure);
      logger.error('Meeting transcription piece failed', { source, error });
      if (!ear.triesAgain || !mayPassByItself(failure) || !this.#putBack(source, batch))
        this.#hasWrittenAll = false;
      this.#tellOfMissing(ear.lacks() ?? { reason: 'failing', error, ...detailsOf(failure) });
      return null;
    }
  }

  /** It is heard again with what has been said since. False where it has become too long. */
  #putBack(source: MeetingTrackKind, batch: Batch): boolean {
    const later = this.#batches[source];
    const from = batch[0]?.at ?? 0;
    if ((later.at(-1)?.at ?? from) - from > LONGEST_WAITING_MS) return false;
    // The pause between two batches belongs to both
    this.#batches[source] = [...batch, ...later.slice(later[0] === batch.at(-1) ? 1 : 0)];
    this.#owed.add(source);
    return true;
  }

  /** Without its model a server fails every few seconds, for the whole meeting. */
  #tellOfMissing(missing: MeetingLinesMissing | null): void {
    if (JSON.stringify(missing) !== JSON.stringify(this.#missing))
      this.#needs.push('onMeetingLinesMissing', missing);
    this.#missing = missing;
  }
}
