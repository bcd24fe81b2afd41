/*
 * Connects the windows' streaming calls to dictation streams and pushes what the providers answer
 * back to the window that started the session. Each provider family loads its stream on first need
 * and keeps that one promise, through which its later calls go. A start hands the stream a set of
 * callbacks, and these turn partials, finals, errors and the session's end into named pushes. The
 * realtime family also drives the transcription preview when a start asks for it. The function
 * returned at the end drops the sessions of all the families.
 */
import {
  assemblyAiMembers,
  cortiMembers,
  deepgramMembers,
  dictationRealtimeMembers,
  geminiMembers,
  type StreamingOptions,
} from '../../../../shared/bridge/cloudSpeech.ts';
import { prefixed } from '../../../../shared/bridge/member.ts';
import { detailsOf } from '../../../../shared/codedError.ts';
import type { ShellWindow } from '../../../../shell/index.ts';
import type { Hub, Push } from '../../../core/hub/hub.ts';
import type { TranscriptionPreviews } from '../../../windows/transcriptionPreviews.ts';
import type { DictationStream } from './dictationStream.ts';
import type { StreamingCallbacks } from './streamingClient.ts';

/**
 * There are five families, and each asks for its own stream, so a session with one provider does
 * not share state with another's.
 */
export interface StreamingChannelNeeds {
  /** Each call makes another one. */
  loadStream(): Promise<DictationStream>;
  previews: Pick<TranscriptionPreviews, 'showTranscriptionPreview' | 'hideTranscriptionPreview'>;
}

/**
 * The spelling matters twice: it stands inside the names of the pushes, and in lower case it forms
 * the provider id, so "AssemblyAi" gives "assemblyai-realtime".
 */
type Provider = 'AssemblyAi' | 'Deepgram' | 'Gemini' | 'Corti';

/**
 * Takes the provider first and the window later, because the window is known only when a session
 * starts. "Deepgram" leads to `onDeepgramPartialTranscript` and its siblings.
 */
const pushesOf =
  (provider: Provider, push: Push) =>
  (window: ShellWindow): StreamingCallbacks => ({
    onPartialTranscript: (text) => push.to(window, `on${provider}PartialTranscript`, text),
    // The client also tells when the turn's speech began and ended; the windows get the text
    // alone.
    onFinalTranscript: (text) => push.to(window, `on${provider}FinalTranscript`, text),
    onError: (error) => push.to(window, `on${provider}Error`, error.message, detailsOf(error)),
    onSessionEnd: (end) => push.to(window, `on${provider}SessionEnd`, end),
  });

/** Every call waits for the same promise, so frames and the stop that follows them keep their order. */
function family(
  providerOf: (options: StreamingOptions) => string,
  callbacksFor: (window: ShellWindow, options: StreamingOptions) => StreamingCallbacks,
  { loadStream }: StreamingChannelNeeds,
) {
  // Stays undefined until a warm-up, a start or a status call. The other calls read that as "there
  // is no session to act on".
  let loading: Promise<DictationStream> | undefined;
  const withStream = <Answer>(use: (stream: DictationStream) => Answer | Promise<Answer>) => {
    loading ??= loadStream();
    return loading.then(use);
  };
  const requestOf = (window: ShellWindow, given: unknown) => {
    // `Object` turns a missing argument into an empty object, so `providerOf` can destructure it
    // and apply its default.
    const options: StreamingOptions = Object(given);
    return { window, options, provider: providerOf(options) };
  };
  return {
    warmUp: (window: ShellWindow, given?: StreamingOptions) =>
      withStream((stream) => stream.warmUp(requestOf(window, given))),
    start: (window: ShellWindow, given?: StreamingOptions) =>
      withStream((stream) => stream.start(requestOf(window, given), callbacksFor(window, Object(given)))),
    // Loads nothing: a frame that comes before a warm-up or start is dropped, since no session
    // could take it.
    send: (_window: ShellWindow, frame: Uint8Array) => loading?.then((stream) => stream.send(frame)),
    finalize: () => loading?.then((stream) => stream.finalize()),
    // The fallback answers only when nothing was ever loaded. A stop without a start is thus a
    // success with empty text and not an error.
    stop: async (_window: ShellWindow, discard?: boolean) =>
      loading?.then((stream) => stream.stop(discard)) ?? { success: true, text: '' },
    status: () => withStream((stream) => stream.status()),
    drop: () => loading?.then((stream) => stream.drop()),
  };
}

const handlersOf = (stream: ReturnType<typeof family>) => ({
  Warmup: stream.warmUp,
  Start: stream.start,
  Send: stream.send,
  Finalize: stream.finalize,
  Stop: stream.stop,
  Status: stream.status,
});

/** OpenAI and Tinfoil share these channels, and the service itself may show their text in the pill. */
function registerRealtimeChannels(hub: Hub, needs: StreamingChannelNeeds) {
  const { push } = hub;
  // Shared by the callbacks and the stop handler below. The newest start decides whether the
  // preview is in use.
  let previews: StreamingChannelNeeds['previews'] | undefined;
  const realtime = family(
    ({ provider = 'openai-realtime' }) => provider,
    (window, { preview }) => {
      previews = preview ? needs.previews : undefined;
      return {
        onPartialTranscript: (text) => {
          push.to(window, 'onDictationRealtimePartial', text);
          previews?.showTranscriptionPreview(text);
        },
        onFinalTranscript: (text) => push.to(window, 'onDictationRealtimeFinal', text),
        onError: (error) => {
          push.to(window, 'onDictationRealtimeError', error.message, detailsOf(error));
          previews?.hideTranscriptionPreview();
        },
        onSessionEnd: (end) => {
          push.to(window, 'onDictationRealtimeSessionEnd', end);
          previews?.hideTranscriptionPreview();
        },
      };
    },
    needs,
  );
  // Null means "go on", so `??` passes to the real call. Any other provider is answered with an
  // error object before a stream is loaded.
  const refusalOf = ({ provider = 'openai-realtime' }: StreamingOptions = {}) =>
    provider === 'openai-realtime' || provider === 'tinfoil-realtime'
      ? null
      : { success: false, error: `Unsupported realtime token provider: ${provider}` };
  hub.handle(dictationRealtimeMembers, {
    dictationRealtimeWarmup: (window, options) => refusalOf(options) ?? realtime.warmUp(window, options),
    dictationRealtimeStart: (window, options) => refusalOf(options) ?? realtime.start(window, options),
    dictationRealtimeSend: realtime.send,
    dictationRealtimeStop: async (...asked) => {
      const answer = await realtime.stop(...asked);
      // Partials may still reach the preview while the stop waits for its answer, so hiding comes
      // after it. Forgetting the preview then keeps a late partial from bringing it back.
      previews?.hideTranscriptionPreview();
      previews = undefined;
      return answer;
    },
  });
  return realtime;
}

/** Streamed dictation for the windows. Answers how to end every session. */
export function registerStreamingChannels(hub: Hub, needs: StreamingChannelNeeds): () => Promise<unknown> {
  const familyOf = (name: Provider) =>
    family(() => `${name.toLowerCase()}-realtime`, pushesOf(name, hub.push), needs);
  const assemblyAi = familyOf('AssemblyAi');
  const deepgram = familyOf('Deepgram');
  const gemini = familyOf('Gemini');
  const corti = familyOf('Corti');
  const realtime = registerRealtimeChannels(hub, needs);

  // AssemblyAI's channel for the same act is called ForceEndpoint, so the handler moves to that
  // key before the prefix is added.
  const { Finalize: ForceEndpoint, ...others } = handlersOf(assemblyAi);
  hub.handle(assemblyAiMembers, prefixed('assemblyAiStreaming', { ...others, ForceEndpoint }));
  hub.handle(deepgramMembers, prefixed('deepgramStreaming', handlersOf(deepgram)));
  hub.handle(geminiMembers, prefixed('geminiStreaming', handlersOf(gemini)));
  hub.handle(cortiMembers, prefixed('cortiStreaming', handlersOf(corti)));
  // A family that was never used answers undefined at once, which `Promise.all` accepts.
  return () => Promise.all([assemblyAi, deepgram, gemini, corti, realtime].map(({ drop }) => drop()));
}
