/** After these, neither Chinese nor Japanese has a blank. */
const BEFORE_NO_BLANK = /[\u3000-\u30FF\uFF00-\uFFEF\p{Script=Han}]$/u;

/** One text of what a recogniser has heard piece by piece. */
export const joinSpeech = (pieces: readonly string[]): string =>
  pieces
    .map((piece) => piece.trim())
    .filter(Boolean)
    .reduce((text, piece) => text + (text === '' || BEFORE_NO_BLANK.test(text) ? '' : ' ') + piece, '');
