/** Stored beside a summary, to tell later that its note has changed. Stored ones were counted just so. */
export const noteContentHash = (text: string): string => `${text.length}-${text.slice(0, 50)}`;

/** The hash of all that a summary is made from. */
export const summarySourceHash = (content: string, transcript: string | null): string =>
  noteContentHash(`${content}\n${transcript ?? ''}`);
