import { dot, norm } from '../../../shared/speakers/voiceVector.ts';
import { rounded, THRESHOLDS } from './signals.ts';

export type NoteVectorMap = ReadonlyMap<number, readonly number[]>;

function measured(parts: readonly number[] | undefined) {
  const vector = Float32Array.from(parts ?? []);
  const length = norm(vector);
  return length > 0 ? { vector, length } : null;
}

/** Answers how to find the known notes that read most like a note, the nearest first. */
export function nearestKnown(
  vectors: NoteVectorMap,
  knownIds: readonly number[],
): (noteId: number) => number[] {
  const known = knownIds.flatMap((id) => {
    const point = measured(vectors.get(id));
    return point ? { id, ...point } : [];
  });
  return (noteId) => {
    const own = measured(vectors.get(noteId));
    if (!own) return [];
    return known
      .map(({ id, vector, length }) => ({ id, similarity: dot(own.vector, vector) / (own.length * length) }))
      .filter(({ id, similarity }) => id !== noteId && similarity >= THRESHOLDS.KNN_MIN_SIMILARITY)
      .sort((one, other) => rounded(other.similarity) - rounded(one.similarity) || one.id - other.id)
      .slice(0, THRESHOLDS.KNN_K)
      .map(({ id }) => id);
  };
}
