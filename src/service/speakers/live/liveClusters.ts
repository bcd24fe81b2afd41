import { MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import {
  cosineSimilarity,
  type Fingerprint,
  voiceOf,
  weightedMean,
} from '../../../shared/speakers/voiceVector.ts';

const MATCH_THRESHOLD = 0.65;
const MATCH_MARGIN = 0.03;

export interface TransientSpeaker {
  readonly id: string;
  centroid: Float32Array;
  /** How many embeddings the centroid stands for. */
  count: number;
  displayName: string | null;
  profileId: number | null;
  /** The note in which it was named. */
  noteId: number | null;
}

/** The voices of a meeting by their live ids, the first heard first. */
export type LiveSpeakerState = Record<
  string,
  Pick<TransientSpeaker, 'displayName' | 'profileId' | 'noteId'> & { embedding: number[] }
>;

export interface SpeakerMerge {
  keep: string;
  remove: string;
  displayName: string | null;
  similarity: number;
}

/** A merge with how many embeddings each side stood for. */
type WeighedMerge = SpeakerMerge & Record<'keepCount' | 'removeCount', number>;

export interface StoredProfile {
  id: number;
  display_name: string;
  embedding: Fingerprint | null;
}

export interface Resolution {
  cluster: TransientSpeaker;
  /** A voice over the cap is most likely somebody else: it borrows the label, and changes nothing of the cluster. */
  forced: boolean;
}

function bestMatch<Item>(
  voice: Float32Array,
  items: Iterable<Item>,
  vectorOf: (item: Item) => Float32Array | null,
) {
  const [best, runnerUp] = [...items]
    .map((item) => ({ item, similarity: cosineSimilarity(voice, vectorOf(item) ?? new Float32Array()) }))
    .sort((a, b) => b.similarity - a.similarity);
  if (!best) return null;
  const lead = best.similarity - Math.max(0, runnerUp?.similarity ?? 0);
  return { item: best.item, isClear: best.similarity >= MATCH_THRESHOLD && lead >= MATCH_MARGIN };
}

const differ = (a: unknown, b: unknown) => a !== null && b !== null && a !== b;

/** The voices heard so far in the running meeting. Their ids are the transcript's labels, so none is ever used twice. */
export class LiveClusters {
  readonly #clusters = new Map<string, TransientSpeaker>();
  #nextNumber: number;
  /** New voices never take the table past it. Lowering it removes none. */
  maxSpeakers = MAX_SPEAKER_COUNT;

  constructor(firstNumber = 0) {
    this.#nextNumber = firstNumber;
  }

  get(id: string): TransientSpeaker | undefined {
    return this.#clusters.get(id);
  }

  /** A voice heard before, else a saved person, else a new voice. `fold` lets the cluster learn from this sample. */
  resolve(voice: Float32Array, profiles: () => readonly StoredProfile[], fold: boolean): Resolution {
    const nearest = bestMatch(voice, this.#clusters.values(), ({ centroid }) => centroid);
    const saved = nearest?.isClear
      ? null
      : bestMatch(voice, profiles(), ({ embedding }) => voiceOf(embedding));
    const profile = saved?.isClear ? saved.item : null;
    const tags = profile && { profileId: profile.id, displayName: profile.display_name || null };
    const known = nearest?.isClear
      ? nearest.item
      : [...this.#clusters.values()].find(({ profileId }) => profileId === profile?.id);
    if (known) {
      if (fold) this.fold(known, voice);
      return { cluster: Object.assign(known, tags), forced: false };
    }
    if (nearest && this.#clusters.size >= this.maxSpeakers) return { cluster: nearest.item, forced: true };
    const id = `speaker_${this.#nextNumber++}`;
    const cluster = {
      id,
      centroid: voice.slice(),
      count: 1,
      displayName: null,
      profileId: null,
      noteId: null,
      ...tags,
    };
    this.#clusters.set(id, cluster);
    return { cluster, forced: false };
  }

  isAlike({ centroid }: TransientSpeaker, voice: Float32Array): boolean {
    return cosineSimilarity(centroid, voice) >= MATCH_THRESHOLD;
  }

  fold(cluster: TransientSpeaker, voice: Float32Array, weight = 1): void {
    cluster.centroid = weightedMean(cluster.centroid, cluster.count, voice, weight);
    cluster.count += weight;
  }

  /** Joins clusters that have turned out to be one voice, but never two people. */
  recluster(): WeighedMerge[] {
    const snapshot = [...this.#clusters.values()].map((cluster) => ({ cluster, centroid: cluster.centroid }));
    const merges: WeighedMerge[] = [];
    for (const [position, { cluster: first, centroid }] of snapshot.entries()) {
      for (const { cluster: later, centroid: laterCentroid } of snapshot.slice(position + 1)) {
        if (!this.#clusters.has(first.id) || !this.#clusters.has(later.id)) continue;
        const similarity = cosineSimilarity(centroid, laterCentroid);
        const areTwoPeople =
          differ(first.profileId, later.profileId) || differ(first.displayName, later.displayName);
        if (similarity >= MATCH_THRESHOLD && !areTwoPeople)
          merges.push({ ...this.#merge(first, later), similarity });
      }
    }
    return merges;
  }

  state(): LiveSpeakerState {
    return Object.fromEntries(
      [...this.#clusters].map(([id, { centroid, displayName, profileId, noteId }]) => [
        id,
        { embedding: [...centroid], displayName, profileId, noteId },
      ]),
    );
  }

  #merge(first: TransientSpeaker, later: TransientSpeaker): Omit<WeighedMerge, 'similarity'> {
    const onlyOneIsNamed = !first.displayName !== !later.displayName;
    const firstStays = onlyOneIsNamed ? first.displayName !== null : first.count >= later.count;
    const [kept, removed] = firstStays ? [first, later] : [later, first];
    const counts = { keepCount: kept.count, removeCount: removed.count };
    this.fold(kept, removed.centroid, removed.count);
    kept.displayName ??= removed.displayName;
    kept.profileId ??= removed.profileId;
    kept.noteId ??= removed.noteId;
    this.#clusters.delete(removed.id);
    return { keep: kept.id, remove: removed.id, displayName: kept.displayName, ...counts };
  }
}
