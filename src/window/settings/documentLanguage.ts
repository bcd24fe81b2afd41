/**
 * Sets the `lang` and `dir` of a root element from a source of translations, once on binding and
 * again at each 'languageChanged'. The function it returns takes off the same listener that was
 * put on, so later changes no longer reach the element.
 */
type LanguageListener = (language: string) => void;

export interface DocumentLanguageSource {
  readonly language: string;
  readonly resolvedLanguage?: string;
  dir(language: string): 'ltr' | 'rtl';
  on(event: 'languageChanged', listener: LanguageListener): unknown;
  off(event: 'languageChanged', listener: LanguageListener): unknown;
}

export type DocumentLanguageRoot = Pick<HTMLElement, 'lang' | 'dir'>;

/** Keeps the page's language and reading direction those of its texts. Answers what ends that. */
export function bindDocumentLanguage(source: DocumentLanguageSource, root: DocumentLanguageRoot): () => void {
  const apply = (language: string) => {
    root.lang = language;
    root.dir = source.dir(language);
  };
  // The resolved language comes first, then the one asked for, and 'en' if both are empty.
  apply(source.resolvedLanguage || source.language || 'en');
  source.on('languageChanged', apply);
  return () => source.off('languageChanged', apply);
}
