/*
 * Stands between a meeting's two sounds and its provider streams. Each chunk is put on the
 * meeting's clock, microphone sound passes the echo gate, and both go out through the streams.
 * Text comes back through the listener given at the start: partial words are only shown, while
 * final lines enter the transcript, those of the microphone with a judgement on echo. Finishing
 * closes the streams in order, so the last lines still arrive through that listener.
 */
import type { MeetingTrackKind } from '../../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../../shared/logger.ts';
import type { MeetingClock } from '../../sound/meetingClock.ts';
import { computeChunkStats } from '../../sound/meetingMicGate.ts';
import { type EchoEvidence, msOf } from '../echoControl.ts';
import type { LiveTranscript } from '../liveTranscript.ts';
import type { MeetingChunk, MeetingTranscriber, PushToOwner } from '../records.ts';
import type { MeetingStreams } from './meetingStreams.ts';

interface StreamingTranscriberNeeds {
  streams: MeetingStreams;
  transcript: LiveTranscript;
  echo: EchoEvidence;
  push: PushToOwner;
  clock: MeetingClock;
  logger: Logger;
}

const STREAMING_RISKY_MIC_SEGMENT_HOLDBACK_MS = 3000;
const CHUNKS_BETWEEN_LEVEL_LINES = 200;
const LEVEL_LINES = { mic: 'Meeting mic audio stats', system: 'Meeting system audio stats' };

/** Sends a meeting's sound to a provider as it comes, and its text to the transcript. */
export class StreamingTranscriber implements MeetingTranscriber {
  readonly needsSteadySound = true;
  readonly #needs: StreamingTranscriberNeeds;
  readonly #chunkCounts = { mic: 0, system: 0 };

  constructor(needs: StreamingTranscriberNeeds) {
    this.#needs = needs;
  }

  get hasWrittenAll(): boolean {
    return this.#needs.streams.hasAllText;
  }

  async start(): Promise<void> {
    const { streams, transcript, echo, push } = this.#needs;
    await streams.serve({
      push,
      // While the microphone hears mostly echo, an empty text takes the place of its partial
      // words, so the other side's speech is not shown as the user's.
      onPartial: (source, text) =>
        transcript.showPartial(source, source === 'mic' && echo.isMicMostlyEcho() ? '' : text),
      onFinal: (source, text, startedAt, endedAt) => this.#takeFinal(source, text, startedAt, endedAt),
    });
  }

  /** Both sides' times are those of the meeting's clock, or a line that comes late would be taken for a later one. */
  take(source: MeetingTrackKind, { bytes, capturedAt, ...rest }: MeetingChunk): void {
    const { streams, echo, clock, logger } = this.#needs;
    // Without a capture time the chunk is taken to have ended just now, so its start lies its own
    // length back: 100 ms of sound begins 100 ms ago.
    const at = capturedAt === undefined ? clock.now() - msOf(bytes.byteLength) : clock.ofWall(capturedAt);
    const chunk = { ...rest, bytes, capturedAt: at };
    // Counted for each source apart. The count is compared before it rises, so the first chunk is
    // logged, then the 201st and the 401st.
    if (this.#chunkCounts[source]++ % CHUNKS_BETWEEN_LEVEL_LINES === 0) {
      logger.debug(LEVEL_LINES[source], computeChunkStats(chunk.bytes), 'meeting');
    }
    streams.send(source, source === 'mic' ? { ...chunk, bytes: echo.gateMic(chunk) } : chunk);
  }

  dropSystem(): Promise<void> {
    return this.#needs.streams.dropSystem();
  }

  async finish(): Promise<string> {
    // A connection that heard nothing answers an empty text, which is left out so that it adds no
    // stray space.
    return (await this.#needs.streams.close({ inOrder: true })).filter(Boolean).join(' ');
  }

  async abandon(): Promise<void> {
    await this.#needs.streams.close({ inOrder: false });
  }

  #takeFinal(source: MeetingTrackKind, text: string, startedAt: number, endedAt: number): void {
    const { transcript, echo, clock } = this.#needs;
    const line = { text, timestamp: clock.ofWall(startedAt) };
    // System lines go in directly. Only the microphone can pick up the loudspeakers, so its line
    // is judged over the time in which it was spoken.
    if (source === 'system') transcript.addSystemFinal(line);
    else if (
      transcript.addMicFinal(
        line,
        echo.judgeMicTurn(line.timestamp, clock.ofWall(endedAt)),
        STREAMING_RISKY_MIC_SEGMENT_HOLDBACK_MS,
      ) !== 'committed'
    ) {
      // A line that was not committed at once must not linger as partial text.
      transcript.showPartial('mic', '');
    }
  }
}
