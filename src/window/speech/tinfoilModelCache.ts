import type { CloudModelDefinition } from '../../shared/config/modelRegistry/modelEntries.ts';

const STORAGE_KEY = 'tinfoilModels';
const FRESH_FOR_MS = 3_600_000;

/** The provider's live catalogue as a window last fetched it. All windows share it. */
export interface CachedTinfoilModels {
  models: readonly CloudModelDefinition[];
  /** Milliseconds since 1970, 0 before the first fetch. */
  fetchedAt: number;
}

export function readCachedTinfoilModels(storage = localStorage): CachedTinfoilModels {
  try {
    const { models, fetchedAt } = JSON.parse(storage.getItem(STORAGE_KEY) ?? '{}');
    if (Array.isArray(models) && typeof fetchedAt === 'number') return { models, fetchedAt };
  } catch {
    // An unreadable catalogue is fetched again.
  }
  return { models: [], fetchedAt: 0 };
}

export function writeCachedTinfoilModels(models: readonly CloudModelDefinition[]): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ models, fetchedAt: Date.now() }));
  } catch {
    // A full storage costs the next window a fetch of its own.
  }
}

export const isCachedListFresh = ({ models, fetchedAt }: CachedTinfoilModels): boolean =>
  models.length > 0 && Date.now() - fetchedAt < FRESH_FOR_MS;
