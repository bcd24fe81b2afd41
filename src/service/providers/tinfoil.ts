import { randomUUID } from 'node:crypto';
import type { SecureClient } from 'tinfoil';
import type { WebSocket } from 'ws';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import type { TinfoilCatalogModel } from '../../shared/bridge/reasoningRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { hidingSecrets, type ProviderFetch } from '../core/network/proxyFetch.ts';

export type AttestedClient = Pick<SecureClient, 'fetch' | 'createWebSocket'>;

const CATALOGUE_TIMEOUT_MS = 10_000;
const RETRY_AFTER_FAILURE_MS = 60_000;

/** Without a secret of ours for its prompt cache, the library would keep one in the user's home. */
async function loadAttestedClient(): Promise<AttestedClient> {
  const { SecureClient } = await import('tinfoil');
  return new SecureClient({ userCacheSecret: randomUUID() });
}

function chatModelsIn(reply: unknown): TinfoilCatalogModel[] {
  const { data } = Object(reply);
  if (!Array.isArray(data)) throw new Error('Malformed models list');
  return data.flatMap((entry) => {
    const { id, type, endpoints, name, description, reasoning } = Object(entry);
    const chats = type === 'chat' && Array.isArray(endpoints) && endpoints.includes('/v1/chat/completions');
    if (!chats || typeof id !== 'string' || id === '') return [];
    return [{ id, name: name || id, description: description || '', supportsThinking: reasoning === true }];
  });
}

/** The only way to Tinfoil: one client for the service's life, which verifies the enclave before it sends anything. */
export class Tinfoil {
  readonly #logger: Logger;
  readonly #load: () => Promise<AttestedClient>;
  #client: Promise<AttestedClient> | undefined;
  #catalogueFailedAt = 0;

  constructor(logger: Logger, load = loadAttestedClient) {
    this.#logger = logger;
    this.#load = load;
  }

  /** Takes a path. The verification knows no signal, so the wait for it is ended here. */
  readonly fetch: ProviderFetch = hidingSecrets(async (path, request = {}) => {
    const { signal } = request;
    const client = await this.#attested();
    signal?.throwIfAborted();
    return new Promise<Response>((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
      client.fetch(path, request).then(resolve, reject);
    });
  });

  async openRealtimeSocket(model: string, key: string): Promise<WebSocket> {
    const path = `/v1/realtime?model=${encodeURIComponent(model)}&intent=transcription`;
    const client = await this.#attested();
    return client.createWebSocket(path, { wsOptions: { headers: { Authorization: `Bearer ${key}` } } });
  }

  /** Fails rather than answering nothing, so that a list that was not obtained retires no model. */
  readonly chatModels = singleFlight(async (): Promise<TinfoilCatalogModel[]> => {
    if (Date.now() - this.#catalogueFailedAt < RETRY_AFTER_FAILURE_MS)
      throw new Error('Tinfoil models unavailable');
    try {
      const response = await this.fetch('/v1/models', { signal: AbortSignal.timeout(CATALOGUE_TIMEOUT_MS) });
      if (!response.ok) throw new Error(`Tinfoil models request failed: ${response.status}`);
      return chatModelsIn(await response.json());
    } catch (error) {
      this.#catalogueFailedAt = Date.now();
      this.#logger.warn('Failed to fetch Tinfoil models', { error: messageOf(error) }, 'providers');
      throw error;
    }
  });

  #attested(): Promise<AttestedClient> {
    this.#client ??= this.#load().catch((error) => {
      this.#client = undefined;
      throw error;
    });
    return this.#client;
  }
}
