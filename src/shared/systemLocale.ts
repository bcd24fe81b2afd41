/** The system's language. Every format knows it, but any other than this one first loads its tables for 25 ms. */
export const systemLocale = (): string => new Intl.PluralRules().resolvedOptions().locale;
