import { clamp } from '../../../shared/clamp.ts';
import type { GgufMetadata } from './ggufMetadata.ts';

/** The floor of every window, and the ceiling wherever a measure is missing. */
export const BASELINE_CONTEXT_SIZE = 16_384;

const MIB = 1 << 20;
const KV_ELEMENT_BYTES = 2;
const USABLE_MEMORY_FRACTION = 0.5;
const FIXED_OS_RESERVE_BYTES = 2048 * MIB;
const COMPUTE_FIXED_BYTES = 384 * MIB;
const COMPUTE_BYTES_PER_TOKEN = 4096;
const RECURRENT_STATE_BYTES = 512 * MIB;
const UNVERIFIED_GPU_CEILING = 65_536;
const CONTEXT_ALIGNMENT = 512;
/** Requests of about one size land on one window, so a model restarts at most once a step. */
const CONTEXT_STEPS = [16_384, 32_768, 65_536, 131_072, 262_144];
const MIN_CACHE_RAM_MIB = 512;
const MAX_CACHE_RAM_MIB = 2048;

interface CeilingFacts {
  totalMemoryBytes: number;
  weightsBytes?: number;
  draftWeightsBytes?: number;
  kvBytesPerToken: number | null;
  hasRecurrentState?: boolean;
  trainedContextTokens?: number;
  /** A graphics card may have memory of its own, which is not measured. */
  discreteGpuUnverified?: boolean;
}

export interface ContextCeiling {
  /** In tokens. */
  ceiling: number;
  reason:
    | 'no-memory-info'
    | 'unknown-kv-cost'
    | 'floor'
    | 'trained-context-bound'
    | 'gpu-cap'
    | 'memory-bound';
  /** The bound of the server's prompt cache. */
  cacheRamMiB: number;
}

const isPositive = (value: number | null | undefined): value is number =>
  Number.isFinite(value) && Number(value) > 0;

function headWidths({
  keyLength,
  valueLength,
  embeddingLength = 0,
  headCount = 0,
}: GgufMetadata): number | null {
  if (isPositive(keyLength) && isPositive(valueLength)) return keyLength + valueLength;
  const width = embeddingLength / headCount;
  return Number.isInteger(width) && width > 0 ? 2 * width : null;
}

/** Takes every layer for the widest and for full attention, which can only lower the ceiling. */
export function kvBytesPerToken(metadata: GgufMetadata | null): number | null {
  if (!metadata || !isPositive(metadata.blockCount)) return null;
  const heads = Math.max(...[metadata.headCountKv ?? 0].flat());
  const widths = headWidths(metadata);
  return heads > 0 && widths ? metadata.blockCount * heads * widths * KV_ELEMENT_BYTES : null;
}

/** The largest window that this machine may open for a model. An unbounded one can freeze it. */
export function resolveContextCeiling(facts: CeilingFacts): ContextCeiling {
  const { totalMemoryBytes, kvBytesPerToken: kvCost, weightsBytes = 0, draftWeightsBytes = 0 } = facts;
  const baseline = { ceiling: BASELINE_CONTEXT_SIZE, cacheRamMiB: MIN_CACHE_RAM_MIB };
  if (!isPositive(totalMemoryBytes)) return { ...baseline, reason: 'no-memory-info' };
  if (!isPositive(kvCost)) return { ...baseline, reason: 'unknown-kv-cost' };

  const taken =
    weightsBytes +
    draftWeightsBytes +
    COMPUTE_FIXED_BYTES +
    (facts.hasRecurrentState ? RECURRENT_STATE_BYTES : 0);
  const budget = totalMemoryBytes * USABLE_MEMORY_FRACTION - FIXED_OS_RESERVE_BYTES - taken;
  const affordable =
    Math.floor(budget / (kvCost + COMPUTE_BYTES_PER_TOKEN) / CONTEXT_ALIGNMENT) * CONTEXT_ALIGNMENT;
  const trained = isPositive(facts.trainedContextTokens)
    ? facts.trainedContextTokens
    : Number.POSITIVE_INFINITY;
  const hardMaximum = facts.discreteGpuUnverified ? Math.min(trained, UNVERIFIED_GPU_CEILING) : trained;
  const ceiling = Math.min(affordable, hardMaximum);
  if (ceiling <= BASELINE_CONTEXT_SIZE) return { ...baseline, reason: 'floor' };

  const bound = hardMaximum === trained ? 'trained-context-bound' : 'gpu-cap';
  return {
    ceiling,
    reason: ceiling === hardMaximum ? bound : 'memory-bound',
    cacheRamMiB: clamp(Math.floor(budget / 4 / MIB), MIN_CACHE_RAM_MIB, MAX_CACHE_RAM_MIB),
  };
}

/** The window to start or grow the server at. The ceiling always wins. */
export function resolveContextSize({ needed = 0, floor = 0, ceiling = BASELINE_CONTEXT_SIZE }): number {
  const step = CONTEXT_STEPS.find((size) => size >= Math.max(needed, floor)) ?? Number.POSITIVE_INFINITY;
  return Math.min(step, Math.max(ceiling, BASELINE_CONTEXT_SIZE));
}
