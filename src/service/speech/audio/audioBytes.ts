import { codedError } from '../../../shared/codedError.ts';
import { NO_AUDIO_DATA } from '../transcriptionFailure.ts';

/** The bytes of a recording that comes as any kind of bytes or as Base64 text. */
export function toAudioBytes(audio: unknown): Uint8Array {
  const bytes = bytesOf(audio);
  if (bytes.length === 0) throw codedError('Audio buffer is empty - no audio data received', NO_AUDIO_DATA);
  return bytes;
}

function bytesOf(audio: unknown): Uint8Array {
  if (typeof audio === 'string') return Buffer.from(audio, 'base64');
  // A view may show only a part of a larger block.
  if (ArrayBuffer.isView(audio)) return new Uint8Array(audio.buffer, audio.byteOffset, audio.byteLength);
  if (audio instanceof ArrayBuffer) return new Uint8Array(audio);
  throw new Error(`Unsupported audio data type: ${typeof audio}`);
}
