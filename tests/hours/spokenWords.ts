/** Each word names its dictation and its place there, so that every text tells where it comes from. */
export const wordOf = (dictation: number, place: number): string => `d${dictation}w${place}`;

export const wordsIn = (text: string): string[] => text.match(/d\d+w\d+/g) ?? [];

export const dictationOf = (text: string): number => Number(/d(\d+)w/.exec(text)?.[1] ?? -1);

/** Stands around the numbers of a word among the samples. */
const MARK = 12_345;
const WAV_HEADER_BYTES = 44;

export function samplesOf(word: string): number[] {
  const [, dictation, place] = /d(\d+)w(\d+)/.exec(word) ?? [];
  return dictation && place ? [MARK, Number(dictation), Number(place), MARK] : [];
}

function wordsInSamples(samples: Int16Array): string[] {
  const words: string[] = [];
  for (let at = samples.indexOf(MARK); at >= 0; at = samples.indexOf(MARK, at + 4))
    words.push(wordOf(samples[at + 1] ?? 0, samples[at + 2] ?? 0));
  return words;
}

/** Of a recording, or of its 16 kHz copy. */
export function wordsInSound(sound: Uint8Array): string[] {
  const text = new TextDecoder().decode(sound);
  return text.startsWith('RIFF')
    ? wordsInSamples(new Int16Array(sound.slice(WAV_HEADER_BYTES).buffer))
    : wordsIn(text);
}
