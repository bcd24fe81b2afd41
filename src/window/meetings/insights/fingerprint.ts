import type { StoredTranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';

/** 32-bit FNV-1a over UTF-16 code units, as eight hexadecimal digits. */
export function fnv1a(text: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** Of the words and the voices. A name given to a voice changes nothing. */
export const transcriptHash = (segments: readonly StoredTranscriptSegment[]): string =>
  fnv1a(
    segments
      .map(({ speaker, source, text }) => `${speaker ?? source ?? ''}|${text?.trim() ?? ''}`)
      .join('\n'),
  );
