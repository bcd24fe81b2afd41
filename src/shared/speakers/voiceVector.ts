/** A voice as it is stored (little-endian 32-bit floats), computed, or sent to a window. */
export type Fingerprint = Uint8Array | Float32Array | readonly number[];

const FLOAT_BYTES = 4;

/** Null for what is no vector. Stored bytes may lie at any offset, so they are copied. */
export function toFloat32(value: Fingerprint | null | undefined): Float32Array | null {
  if (value instanceof Float32Array) return value;
  if (Array.isArray(value)) return Float32Array.from(value);
  if (!(value instanceof Uint8Array) || value.length % FLOAT_BYTES !== 0) return null;
  const bytes = new DataView(value.buffer, value.byteOffset, value.length);
  const vector = new Float32Array(value.length / FLOAT_BYTES);
  for (let at = 0; at < vector.length; at++) vector[at] = bytes.getFloat32(at * FLOAT_BYTES, true);
  return vector;
}

/** As `toFloat32`, but an empty fingerprint counts as none too. */
export function voiceOf(value: Fingerprint | null | undefined): Float32Array | null {
  const vector = toFloat32(value);
  return vector?.length ? vector : null;
}

export function toBlob(vector: ArrayLike<number>): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(vector.length * FLOAT_BYTES));
  for (let at = 0; at < vector.length; at++) bytes.setFloat32(at * FLOAT_BYTES, vector[at] ?? 0, true);
  return new Uint8Array(bytes.buffer);
}

/** Over the length of the first vector. Of two unit vectors it is their cosine. */
export function dot(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += (a[at] ?? 0) * (b[at] ?? 0);
  return sum;
}

export const norm = (vector: Float32Array): number => Math.sqrt(dot(vector, vector));

/** 0 when either vector has no length. */
export function cosineSimilarity(a: Float32Array, b: Float32Array): number {
  const lengths = norm(a) * norm(b);
  return lengths === 0 ? 0 : dot(a, b) / lengths;
}

/** A copy of length 1; null for what has no direction. */
export function unit(value: Fingerprint | null | undefined): Float32Array | null {
  const vector = toFloat32(value);
  const length = vector ? norm(vector) : 0;
  return vector && length > 0 && Number.isFinite(length) ? vector.map((part) => part / length) : null;
}

/** Over the length of the first vector. */
export const weightedMean = (
  a: Float32Array,
  aWeight: number,
  b: Float32Array,
  bWeight: number,
): Float32Array => a.map((part, at) => (part * aWeight + (b[at] ?? 0) * bWeight) / (aWeight + bWeight));

/** The plain mean, in which a long vector weighs more than a short one. */
export function computeCentroid(
  vectors: readonly Float32Array[],
  dimension = vectors[0]?.length ?? 0,
): Float32Array {
  const mean = new Float32Array(dimension);
  if (vectors.length === 0) return mean;
  return mean.map((_, at) => vectors.reduce((sum, vector) => sum + (vector[at] ?? 0), 0) / vectors.length);
}

/** The mean direction, in which every vector weighs the same. Null when there is none. */
export const centroidOf = (vectors: readonly Float32Array[]): Float32Array | null =>
  unit(computeCentroid(vectors.map(unit).filter((vector) => vector !== null)));
