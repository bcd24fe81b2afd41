import { endsUnspaced } from '../unspaced.ts';

/** One text of what a recogniser has heard piece by piece. */
export const joinSpeech = (pieces: readonly string[]): string =>
  pieces
    .map((piece) => piece.trim())
    .filter(Boolean)
    .reduce((text, piece) => text + (text === '' || endsUnspaced(text) ? '' : ' ') + piece, '');
