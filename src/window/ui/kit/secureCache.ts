const HOUR_MS = 60 * 60_000;
const CLEANUP_MS = 60_000;

interface CacheEntry<Value> {
  value: Value;
  expiresAt: number;
}

/** Keeps values in memory for a while, an hour unless told otherwise, and never longer. */
export class SecureCache<Value> {
  readonly #timeToLive: number;
  readonly #entries = new Map<string, CacheEntry<Value>>();

  constructor(timeToLive = HOUR_MS) {
    this.#timeToLive = timeToLive;
  }

  /** Those that have expired count until somebody asks for them or cleans up. */
  get size(): number {
    return this.#entries.size;
  }

  set(key: string, value: Value): void {
    this.#entries.set(key, { value, expiresAt: Date.now() + this.#timeToLive });
  }

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry || Date.now() <= entry.expiresAt) return entry?.value;
    this.#entries.delete(key);
    return undefined;
  }

  has(key: string): boolean {
    return this.get(key) !== undefined;
  }

  delete(key: string): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }

  cleanup(): void {
    for (const key of this.#entries.keys()) this.get(key);
  }

  /** Answers the function that ends it. */
  startAutoCleanup(interval = CLEANUP_MS): () => void {
    const timer = setInterval(() => this.cleanup(), interval);
    return () => clearInterval(timer);
  }
}
