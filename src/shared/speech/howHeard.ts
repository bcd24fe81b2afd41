/** How a speech engine came by a text. It goes along with that, so that nobody has to guess it from the words. */
export interface HowHeard {
  /**
   * Each word of the text, without the signs around it, and how sure the engine was of it, from 0 to 1. Empty where it
   * doesn't tell.
   */
  words: ReadonlyArray<readonly [word: string, sureness: number]>;
  /** The code of the language that it heard, as "pt". Null where it doesn't tell. */
  language: string | null;
  /** It has listened for the assistant's name, so another one like it is somebody else's. */
  knowsAssistant: boolean;
  /** For the log: what has decided on the words, hearing by hearing. */
  decidedBy: readonly string[];
}

/** An engine is less sure of a name that it doesn't know. */
export const SURE_OF_WORD = 0.72;

/** How sure the engine was of a word, by the least sure of several. Undefined where it doesn't tell. */
export function surenessOf(heard: HowHeard | null, word: string): number | undefined {
  const found = heard?.words.filter(([other]) => other === word).map(([, sureness]) => sureness) ?? [];
  return found.length > 0 ? Math.min(...found) : undefined;
}

/** Of a dictation that is heard in pieces. */
export const joinHearings = (first: HowHeard | null, next: HowHeard): HowHeard =>
  first === null
    ? next
    : {
        words: [...first.words, ...next.words],
        language: first.language ?? next.language,
        knowsAssistant: first.knowsAssistant && next.knowsAssistant,
        decidedBy: [...first.decidedBy, ...next.decidedBy],
      };
