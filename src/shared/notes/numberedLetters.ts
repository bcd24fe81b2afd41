const NUMBERED = /(?<!\\)&#x([\da-f]{1,5});/gi;

/** Where Markdown lets bold words end before no letter, the next one stands there as its number: "**Total:**&#x35;0 chairs". */
export const readNumberedLetters = (markdown: string): string =>
  markdown.replace(NUMBERED, (_letter, code) => String.fromCodePoint(Number.parseInt(code, 16)));
