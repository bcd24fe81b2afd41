/** The texts of one language; code names a text by its path, as in `tray.quit`. */
export interface TranslationTree {
  readonly [name: string]: string | TranslationTree;
}

function mergeTwo(first: TranslationTree, second: TranslationTree): TranslationTree {
  const merged = { ...first };
  for (const [name, added] of Object.entries(second)) {
    const present = merged[name];
    merged[name] =
      typeof present === 'object' && typeof added === 'object' ? mergeTwo(present, added) : added;
  }
  return merged;
}

/** Each area has a file of its own, and several may add to one group. */
export const mergeTexts = (areas: readonly TranslationTree[]): TranslationTree => areas.reduce(mergeTwo, {});
