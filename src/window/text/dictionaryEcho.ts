// A speech model that was given the dictionary to read may answer with it, above all when it hears nothing.

/** What shares of its own words and of the prompt's make a text an echo. */
const COMPOSITION_THRESHOLD = 0.9;
const USAGE_THRESHOLD = 0.7;

const plainWords = (text: string | null): string[] =>
  (text ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{White_Space}]/gu, '')
    .split(/\p{White_Space}+/u)
    .filter(Boolean);

const countShared = (words: ReadonlySet<string>, others: ReadonlySet<string>): number =>
  [...words].filter((word) => others.has(word)).length;

/** The text is the whole prompt, or nearly so. */
export function matchesDictionaryPrompt(text: string | null, prompt: string | null): boolean {
  const heard = plainWords(text);
  const given = plainWords(prompt);
  if (heard.length === 0 || given.length === 0) return false;
  if (heard.join(' ') === given.join(' ')) return true;
  const [heardSet, givenSet] = [new Set(heard), new Set(given)];
  const shared = countShared(heardSet, givenSet);
  return shared >= COMPOSITION_THRESHOLD * heardSet.size && shared >= USAGE_THRESHOLD * givenSet.size;
}

/** The parts of a provider's request that may carry the dictionary. */
interface BiasedPayload {
  prompt?: string;
  contextBias?: readonly unknown[];
  keyterms?: readonly unknown[];
}

/** A provider that was never told the dictionary cannot echo it. */
export const payloadSendsDictionaryBias = ({ prompt, contextBias, keyterms }: BiasedPayload): boolean =>
  Boolean(prompt?.trim() || contextBias?.length || keyterms?.length);
