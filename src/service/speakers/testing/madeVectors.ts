const DIMENSION = 16;

/** A voice of length 1. Voices of different numbers have nothing in common. */
export const voice = (number: number): Float32Array =>
  Float32Array.from({ length: DIMENSION }, (_, at) => Number(at === number));

/** A voice with exactly this cosine to `to`, which must have nothing of `voice(apart)`. */
export const like = (to: Float32Array, cosine: number, apart: number): Float32Array =>
  to.map((part, at) => part * cosine + (at === apart ? Math.sqrt(1 - cosine ** 2) : 0));
