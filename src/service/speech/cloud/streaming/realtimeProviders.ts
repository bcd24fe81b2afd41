/*
 * Maps each realtime provider id to the way its credential is obtained, the client that speaks its
 * protocol, and the rules for sessions opened ahead. Callers look up an entry by id, fetch a
 * credential for the socket and build a client from the same needs. Most entries read a stored
 * key, while others obtain a token at the time of the call. For several streams, a credential is
 * shared unless its provider accepts it for one socket only.
 */
import type { RealtimeProviderId } from '../../../../shared/bridge/speechSettings.ts';
import { codedError } from '../../../../shared/codedError.ts';
import type { SecretSlot } from '../../../../shared/config/secretSlots.ts';
import { detailsOfStatus } from '../../../../shared/speech/failedStatus.ts';
import type { Providers } from '../../../providers/createProviders.ts';
import { AssemblyAiStreaming } from './assemblyAiStreaming.ts';
import { CortiStreaming } from './cortiStreaming.ts';
import { DeepgramStreaming } from './deepgramStreaming.ts';
import { GeminiLiveStreaming } from './geminiLiveStreaming.ts';
import { MeetingRealtimeStreaming } from './meetingRealtimeStreaming.ts';
import { OpenAIRealtimeStreaming } from './openAIRealtimeStreaming.ts';
import { openAiService, tinfoilService } from './realtimeServices.ts';
import type { ClientNeeds } from './socketClient.ts';
import type { ConnectOptions, DictationClient } from './streamingClient.ts';

export interface RealtimeNeeds extends ClientNeeds {
  providers: Pick<Providers, 'keys' | 'corti' | 'tinfoil' | 'fetch'>;
}

export type TokenTarget = Pick<ConnectOptions, 'environment' | 'tenant'>;

export interface RealtimeProvider {
  /** What opens its socket. */
  credential(needs: RealtimeNeeds, target: TokenTarget): Promise<string>;
  /** A credential opens one socket only. */
  isSingleUse?: boolean;
  /**
   * Every entry builds a new client on each call, so two streams never share session state.
   */
  client(needs: RealtimeNeeds): DictationClient;
  /** Where a meeting needs another one than a dictation. */
  meetingClient?(needs: RealtimeNeeds): DictationClient;
  /** The options that a session keeps for life; one opened ahead serves only a dictation with the same. */
  fixedAtConnect: ReadonlyArray<keyof ConnectOptions>;
  /** What becomes of a session that was opened ahead and that no dictation takes. */
  unused?: { closeAfterMs?: number; renewAfterMs?: number; reopenWithinMs?: number };
}

const ASSEMBLYAI_TOKEN_URL = 'https://streaming.assemblyai.com/v3/token?expires_in_seconds=60';
const TOKEN_TIMEOUT_MS = 30_000;
const MINUTE = 60_000;

/**
 * The slot is read when the returned function is called, not when the table is built, so a key
 * that is added later is found. A missing key and an empty one both throw with the given code.
 */
const storedKey =
  (slot: SecretSlot, name: string, code = 'API_KEY_MISSING') =>
  async ({ providers }: RealtimeNeeds): Promise<string> => {
    const key = await providers.keys.read(slot);
    if (!key) throw codedError(`No ${name} API key configured. Add your key in Settings.`, { code });
    return key;
  };

async function assemblyAiToken(needs: RealtimeNeeds): Promise<string> {
  // A missing key throws here, before any request is made.
  const headers = { Authorization: await storedKey('assemblyai', 'AssemblyAI')(needs) };
  const signal = AbortSignal.timeout(TOKEN_TIMEOUT_MS);
  const response = await needs.providers.fetch(ASSEMBLYAI_TOKEN_URL, { headers, signal });
  // A body that is not JSON becomes null, and Object(null) is an empty object. Destructuring then
  // gives undefined instead of throwing, and the status below still decides the error.
  const { token, error } = Object(await response.json().catch(() => null));
  if (!response.ok) {
    throw codedError(
      typeof error === 'string' && error ? error : `AssemblyAI token request failed: ${response.status}`,
      detailsOfStatus(response.status, String(error)),
    );
  }
  // A successful status alone is not enough; without this an answer lacking a token would fail
  // later, at connect, as a missing API key.
  if (!token) throw new Error('No AssemblyAI token received');
  return token;
}

const REALTIME_PROVIDERS: Readonly<Record<RealtimeProviderId, RealtimeProvider>> = {
  'openai-realtime': {
    credential: storedKey('openai', 'OpenAI'),
    client: (needs) => new OpenAIRealtimeStreaming(needs, openAiService(needs)),
    // openAiService does not set detectsTurns, so the session runs without server turn detection
    // and its turns end by commit. The meeting client sends those commits at pauses.
    meetingClient: (needs) => new MeetingRealtimeStreaming(needs, openAiService(needs)),
    fixedAtConnect: ['model', 'sampleRate', 'language', 'keyterms'],
    unused: { closeAfterMs: 5 * MINUTE },
  },
  'tinfoil-realtime': {
    credential: storedKey('tinfoil', 'Tinfoil', 'NO_API'),
    client: (needs) => new OpenAIRealtimeStreaming(needs, tinfoilService(needs.providers.tinfoil)),
    // This service cuts turns by itself as well, so a commit from the meeting client can find the
    // buffer empty. Its hear does not treat that as a lost connection.
    meetingClient: (needs) => new MeetingRealtimeStreaming(needs, tinfoilService(needs.providers.tinfoil)),
    fixedAtConnect: ['model', 'sampleRate'],
    unused: { closeAfterMs: 5 * MINUTE },
  },
  'assemblyai-realtime': {
    credential: assemblyAiToken,
    isSingleUse: true,
    client: (needs) => new AssemblyAiStreaming(needs),
    fixedAtConnect: ['model', 'sampleRate', 'language', 'keyterms'],
    // It charges for the time that a session is open.
    unused: { closeAfterMs: 5 * MINUTE, reopenWithinMs: 4.5 * MINUTE },
  },
  'deepgram-realtime': {
    credential: storedKey('deepgram', 'Deepgram'),
    client: (needs) => new DeepgramStreaming(needs),
    fixedAtConnect: ['sampleRate', 'language', 'keyterms'],
    unused: { renewAfterMs: 4 * MINUTE, reopenWithinMs: 4 * MINUTE },
  },
  'gemini-realtime': {
    credential: storedKey('gemini', 'Gemini'),
    client: (needs) => new GeminiLiveStreaming(needs),
    fixedAtConnect: ['model', 'language', 'keyterms'],
  },
  'corti-realtime': {
    // The one entry that uses the target; the others ignore environment and tenant.
    credential: ({ providers }, target) => providers.corti.mintStored(target),
    client: (needs) => new CortiStreaming(needs),
    fixedAtConnect: ['sampleRate', 'language', 'keyterms', 'environment', 'tenant'],
  },
};

/** An id that was lost or garbled is refused, rather than sent to some default provider. */
export function realtimeProvider(id: string): RealtimeProvider {
  // hasOwn also refuses names that every object inherits, such as "constructor", which a plain
  // lookup would find.
  if (!Object.hasOwn(REALTIME_PROVIDERS, id)) throw new Error(`Unsupported realtime token provider: ${id}`);
  return REALTIME_PROVIDERS[id as RealtimeProviderId];
}

/** One credential for each stream. */
export async function fetchRealtimeTokens(
  id: string,
  streams: number,
  target: TokenTarget,
  needs: RealtimeNeeds,
): Promise<string[]> {
  const { credential, isSingleUse } = realtimeProvider(id);
  // A reusable credential is fetched once, even for zero streams, so a missing key throws in that
  // case too.
  const shared = isSingleUse ? undefined : await credential(needs, target);
  // For two streams a single-use provider is asked twice, at the same time, and one refusal
  // rejects the whole call. Otherwise the same string is returned twice.
  return Promise.all(Array.from({ length: streams }, () => shared ?? credential(needs, target)));
}
