import { dot } from '../voiceVector.ts';
import { type ClusterState, cannotLink, type GroupedItem, mergeConstraints } from './linkRules.ts';
import { PairTable, type Similarity } from './pairTable.ts';
import { reattach } from './reattach.ts';

// Different people score as high as 0.67 on call audio, so the grouping is careful: a second small card costs the user
// one more confirmation, and a wrong name would spread over months of calls.
export const STOP_SIMILARITY = 0.72;
/** What a voice of little long speech needs to join. */
const LOW_EVIDENCE_SIMILARITY = 0.78;
/** Their tables take about 400 MB. */
export const MAX_ITEMS = 8000;

interface ClusterOptions {
  threshold?: number;
  /** Awaited after each step. What it throws ends the pass. */
  onYield?: (() => Promise<void>) | undefined;
  onProgress?(phase: 'comparing' | 'grouping', done: number, total: number): void;
  reattach?: boolean;
}

interface Cluster {
  /** Of its first item. */
  readonly index: number;
  members: number[];
  constraints: ClusterState;
  best: Cluster | null;
  bestLinkage: number;
}

/** Average linkage: one noisy voice cannot chain two people together. Of equals, the lower index always wins. */
class Agglomeration {
  clusters: Cluster[] = [];
  readonly #linkage: PairTable;

  constructor(size: number) {
    this.#linkage = new PairTable(size, Float64Array);
  }

  /** In the order of the items, before any merge. */
  add(constraints: ClusterState, linkageTo: (other: number) => number): void {
    const index = this.clusters.length;
    const cluster: Cluster = {
      index,
      members: [index],
      constraints,
      best: null,
      bestLinkage: Number.NEGATIVE_INFINITY,
    };
    for (const other of this.clusters) {
      this.#linkage.set(cluster.index, other.index, linkageTo(other.index));
      this.#consider(cluster, other);
      this.#consider(other, cluster);
    }
    this.clusters.push(cluster);
  }

  /** Answers whether any pair was close enough. */
  mergeClosest(threshold: number): boolean {
    const closest = this.clusters.reduce((a, b) => (b.bestLinkage > a.bestLinkage ? b : a));
    const { best } = closest;
    if (!best || closest.bestLinkage < threshold) return false;
    const [keep, drop] = closest.index < best.index ? [closest, best] : [best, closest];
    this.#merge(keep, drop);
    for (const cluster of this.clusters) {
      if (cluster === keep || cluster.best === keep || cluster.best === drop) this.#findBest(cluster);
      else this.#consider(cluster, keep);
    }
    return true;
  }

  #merge(keep: Cluster, drop: Cluster): void {
    const [kept, dropped] = [keep.members.length, drop.members.length];
    this.clusters = this.clusters.filter((cluster) => cluster !== drop);
    keep.members.push(...drop.members);
    keep.constraints = mergeConstraints([keep.constraints, drop.constraints]);
    for (const other of this.clusters) {
      if (other === keep) continue;
      const sum =
        this.#linkage.get(keep.index, other.index) * kept +
        this.#linkage.get(drop.index, other.index) * dropped;
      this.#linkage.set(keep.index, other.index, sum / (kept + dropped));
    }
  }

  #findBest(cluster: Cluster): void {
    cluster.best = null;
    cluster.bestLinkage = Number.NEGATIVE_INFINITY;
    for (const other of this.clusters) if (other !== cluster) this.#consider(cluster, other);
  }

  #consider(cluster: Cluster, other: Cluster): void {
    const linkage = this.#linkage.get(cluster.index, other.index);
    // Few pairs come so far: what two of them may not share is costly to compare
    if (linkage <= cluster.bestLinkage || cannotLink(cluster.constraints, other.constraints)) return;
    cluster.best = other;
    cluster.bestLinkage = linkage;
  }
}

/** Groups items into people, as lists of their indices. The same items in the same order always give the same groups. */
export async function clusterItems(
  items: readonly GroupedItem[],
  { threshold = STOP_SIMILARITY, onYield, onProgress, ...options }: ClusterOptions = {},
): Promise<number[][]> {
  const total = items.length;
  if (total > MAX_ITEMS) throw new Error(`Too many voices to group at once: ${total}`);
  const pause = async (phase: 'comparing' | 'grouping', done: number) => {
    onProgress?.(phase, done, total);
    await onYield?.();
  };
  const table = new PairTable(total, Float32Array);
  const penalty = Math.max(0, LOW_EVIDENCE_SIMILARITY - threshold);
  const linkage: Similarity = (a, b) =>
    table.get(a, b) - (items[a]?.lowEvidence || items[b]?.lowEvidence ? penalty : 0);

  const agglomeration = new Agglomeration(total);
  for (const [index, item] of items.entries()) {
    for (const [other, { vector }] of items.slice(0, index).entries())
      table.set(index, other, dot(item.vector, vector));
    table.set(index, index, 1);
    agglomeration.add(item, (other) => linkage(index, other));
    await pause('comparing', index + 1);
  }
  for (let merges = 1; total > 0 && agglomeration.mergeClosest(threshold); merges++)
    await pause('grouping', merges);
  onProgress?.('grouping', total, total);

  const merged = agglomeration.clusters.map(({ members }) => members);
  const groups =
    options.reattach === false
      ? merged
      : reattach(merged, items, { similarity: table.get, linkage, threshold });
  return groups.map((group) => group.sort((a, b) => a - b));
}
