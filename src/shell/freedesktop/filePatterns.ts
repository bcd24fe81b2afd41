/** Patterns mind the case of letters, and cameras write `.MOV`. Not every file dialog knows classes of characters. */
export const filePatterns = (extension: string): string[] =>
  extension === '*' ? ['*'] : [`*.${extension}`, `*.${extension.toUpperCase()}`];
