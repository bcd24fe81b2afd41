const SPACE = /\s/;

/** Parts the newest words from the rest. It walks only over those, however long the dictation is. */
export function splitTranscriptForShimmer(transcript: string, activeWordCount = 6) {
  const text = transcript.trim();
  let start = text.length;
  for (let words = 0; words < activeWordCount; words++) {
    while (start > 0 && SPACE.test(text.charAt(start - 1))) start--;
    while (start > 0 && !SPACE.test(text.charAt(start - 1))) start--;
  }
  return { settled: text.slice(0, start), active: text.slice(start) };
}
