import { MEETING_BYTES_PER_SECOND } from '../../../../shared/speech/audioUtils.ts';
import type { StreamingClient } from '../../../speech/cloud/streaming/streamingClient.ts';
import type { MeetingChunk } from '../records.ts';

const MEETING_RECONNECT_BUFFER_MAX_BYTES = MEETING_BYTES_PER_SECOND * 30;

/** Replayed sound is older than its socket, and a provider's times count from the first sample that it got. */
export function sendMeetingStreamingAudio(
  client: StreamingClient,
  { bytes, capturedAt }: MeetingChunk,
): boolean {
  const isFirst = client.audioBytesSent === 0;
  const wasTaken = client.sendAudio(bytes);
  if (wasTaken && isFirst && capturedAt !== undefined && client.sessionStartedAt !== null) {
    client.sessionStartedAt = capturedAt;
  }
  return wasTaken;
}

/** The newest sound of one source that no connection could take. */
export class ReconnectAudio {
  #chunks: MeetingChunk[] = [];
  #bytes = 0;
  #hasDropped = false;

  /** Some of it never went out. */
  get hasSoundLeft(): boolean {
    return this.#hasDropped || this.#chunks.length > 0;
  }

  keep({ bytes, capturedAt = Date.now() }: MeetingChunk): void {
    this.#chunks.push({ bytes, capturedAt });
    this.#bytes += bytes.byteLength;
    while (this.#bytes > MEETING_RECONNECT_BUFFER_MAX_BYTES && this.#chunks.length > 1) {
      this.#bytes -= this.#chunks.shift()?.bytes.byteLength ?? 0;
      this.#hasDropped = true;
    }
  }

  /** Answers whether all of it was taken. It stays here for another try. */
  replayTo(client: StreamingClient): boolean {
    return this.#chunks.every((chunk) => sendMeetingStreamingAudio(client, chunk));
  }

  clear(): void {
    this.#chunks = [];
    this.#bytes = 0;
  }
}
