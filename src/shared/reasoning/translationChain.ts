import { hasTextContent } from '../looseJson.ts';

interface TranslationChain {
  text: string;
  cleanupReachable: boolean;
  shouldTranslate: boolean;
  runCleanup(text: string): Promise<string | null>;
  runTranslate(text: string): Promise<string>;
  onCleanupError?(error: unknown): void;
  onEmptyTranslate?(): void;
  /** Usually the dictation was in the target language already. */
  onUnchangedTranslate?(): void;
}

export interface TranslationResult {
  text: string;
  /** The text really is a new one, in the target language. */
  translated: boolean;
}

export const shouldRunTranslateStep = (source: string, target: string): boolean =>
  !source || source === 'auto' || source !== target;

const normalizeComparableText = (text: string) => text.trim().replace(/\s+/g, ' ');

async function cleanUp(chain: TranslationChain): Promise<string> {
  try {
    const cleaned = await chain.runCleanup(chain.text);
    if (hasTextContent(cleaned)) return cleaned;
  } catch (error) {
    chain.onCleanupError?.(error);
  }
  return chain.text;
}

/** Cleans up, then translates. It fails only when the translation does. */
export async function executeTranslationChain(chain: TranslationChain): Promise<TranslationResult> {
  const text = chain.cleanupReachable ? await cleanUp(chain) : chain.text;
  if (!chain.shouldTranslate) return { text, translated: false };
  const translation = await chain.runTranslate(text);
  if (!hasTextContent(translation)) chain.onEmptyTranslate?.();
  else if (normalizeComparableText(translation) === normalizeComparableText(text))
    chain.onUnchangedTranslate?.();
  else return { text: translation, translated: true };
  return { text, translated: false };
}
