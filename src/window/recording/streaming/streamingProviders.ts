/*
 * Gives every streaming provider the same shape, so a session can be run without knowing which
 * bridge channels carry it, and decides from the settings whether a dictation is streamed at all.
 * A provider name picks a function in the table, and that function picks the channels off the
 * bridge. The bindings keep no state of their own.
 */
import type {
  StreamingOptions,
  StreamingSessionEnd,
  StreamingStart,
  StreamingStop,
  StreamingWarmup,
} from '../../../shared/bridge/cloudSpeech.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { ErrorDetails } from '../../../shared/codedError.ts';
import {
  getTranscriptionProvider,
  STREAMING_ONLY_PROVIDERS,
} from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import {
  LIVE_TRANSCRIBE_MODEL,
  type StreamingProviderName,
} from '../../../shared/speech/dictationStreamingRouting.ts';
import { type SettingsFields, speechRoute } from '../../settings/index.ts';
import { transcriptionProviderApiKey } from '../../speech/transcriptionProviderApiKey.ts';

type Subscribe<Payload> = (listener: (payload: Payload) => void) => () => void;

/** How the window reaches one provider's session in the service. */
export interface StreamingProviderBinding {
  warmup(options: StreamingOptions): Promise<StreamingWarmup>;
  start(options: StreamingOptions): Promise<StreamingStart>;
  send(frame: Uint8Array): void;
  /** Ends the open turn. A provider without it ends the turn at the stop, which then answers with its text. */
  finalize?(): void;
  /** Without `discard` it waits for the last words. */
  stop(discard?: boolean): Promise<StreamingStop>;
  onPartial: Subscribe<string>;
  onFinal: Subscribe<string>;
  /**
   * Takes two arguments, so it does not fit `Subscribe`.
   */
  onError(listener: (message: string, details?: ErrorDetails) => void): () => void;
  onSessionEnd: Subscribe<StreamingSessionEnd>;
  /** A stop waits at most this long until the text has settled, instead of pausing for a fixed time. */
  finalCeilingMs?: number;
}

/**
 * The keys begin the names of calls and the values stand inside the names of events: `corti` leads
 * to `cortiStreamingStart` and `onCortiError`. `as const` keeps the literals, so that the built
 * names are checked against `Bridge`.
 */
const PUSH_NAMES = {
  deepgram: 'Deepgram',
  assemblyAi: 'AssemblyAi',
  gemini: 'Gemini',
  corti: 'Corti',
} as const;

const ownChannels = (bridge: Bridge, name: keyof typeof PUSH_NAMES): StreamingProviderBinding => ({
  warmup: bridge[`${name}StreamingWarmup`],
  start: bridge[`${name}StreamingStart`],
  send: bridge[`${name}StreamingSend`],
  finalize:
    name === 'assemblyAi' ? bridge.assemblyAiStreamingForceEndpoint : bridge[`${name}StreamingFinalize`],
  stop: bridge[`${name}StreamingStop`],
  onPartial: bridge[`on${PUSH_NAMES[name]}PartialTranscript`],
  onFinal: bridge[`on${PUSH_NAMES[name]}FinalTranscript`],
  onError: bridge[`on${PUSH_NAMES[name]}Error`],
  onSessionEnd: bridge[`on${PUSH_NAMES[name]}SessionEnd`],
});

/**
 * Without `finalize`, a finish goes straight to the stop and gets its last words there.
 */
const makeDictationRealtimeProvider = (bridge: Bridge): StreamingProviderBinding => ({
  warmup: bridge.dictationRealtimeWarmup,
  start: bridge.dictationRealtimeStart,
  send: bridge.dictationRealtimeSend,
  stop: bridge.dictationRealtimeStop,
  onPartial: bridge.onDictationRealtimePartial,
  onFinal: bridge.onDictationRealtimeFinal,
  onError: bridge.onDictationRealtimeError,
  onSessionEnd: bridge.onDictationRealtimeSessionEnd,
});

export const STREAMING_PROVIDERS: Record<
  StreamingProviderName,
  (bridge: Bridge) => StreamingProviderBinding
> = {
  deepgram: (bridge) => ownChannels(bridge, 'deepgram'),
  assemblyai: (bridge) => ownChannels(bridge, 'assemblyAi'),
  corti: (bridge) => ownChannels(bridge, 'corti'),
  // With a ceiling, a finish waits until no turn is open and 250 ms were quiet, for 3000 ms at
  // most; the others pause for a flat 300 ms.
  gemini: (bridge) => ({ ...ownChannels(bridge, 'gemini'), finalCeilingMs: 3000 }),
  'openai-realtime': makeDictationRealtimeProvider,
  'tinfoil-realtime': makeDictationRealtimeProvider,
};

/** Whether the next dictation is heard while it is spoken, or recorded first. */
export function shouldUseStreaming(settings: SettingsFields): boolean {
  const { mode, provider, model } = speechRoute(settings);
  if (mode !== 'providers') return false;
  // Needs a pair of credentials, so it is decided before the check for a single key.
  if (provider === 'corti') return Boolean(settings.cortiClientId && settings.cortiClientSecret);
  if (!transcriptionProviderApiKey(provider, settings)) return false;
  // Here the chosen model decides, not the provider alone. `=== true` turns the `undefined` of a
  // provider that is not found into `false`.
  if (provider === 'tinfoil' || provider === 'gemini') {
    return (
      getTranscriptionProvider(provider)?.models.some(({ id, streaming }) => id === model && streaming) ===
      true
    );
  }
  return STREAMING_ONLY_PROVIDERS.has(provider) || (provider === 'openai' && model === LIVE_TRANSCRIBE_MODEL);
}
