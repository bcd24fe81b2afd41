import type { ProxyTranscriptionResult } from '../../../shared/bridge/cloudSpeech.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { ProxiedProvider } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { cortiTarget, type ProxiedRoute } from '../../../shared/speech/transcriptionRoute.ts';
import { payloadSendsDictionaryBias } from '../../text/index.ts';

export type ProxyBridge = Pick<Bridge, Extract<keyof Bridge, `proxy${string}Transcription`>>;

export interface Dictation {
  audioBuffer: Uint8Array;
  model: string;
  language: string | undefined;
  prompt: string | null;
  dictionary: readonly string[];
}

interface Bias {
  prompt?: string;
  contextBias?: string[];
  keyterms?: string[];
}

interface ProxiedRequest {
  name: string;
  /** The dictionary in the form that the provider takes. */
  bias(dictation: Dictation): Bias;
  send(
    bridge: ProxyBridge,
    request: Bias & Pick<Dictation, 'audioBuffer' | 'model' | 'language'>,
    route: ProxiedRoute,
  ): Promise<ProxyTranscriptionResult>;
}

const MOST_TERMS = 100;
const LONGEST_TERM = 50;

const capped = (terms: readonly string[]) => terms.filter(Boolean).slice(0, MOST_TERMS);
const keyterms = ({ dictionary }: Dictation): Bias => ({
  keyterms: capped(dictionary.map((term) => term.trim().slice(0, LONGEST_TERM))),
});

/** Providers whose request only the service can make. */
const PROXY_TRANSCRIPTION_PROVIDERS: Readonly<Record<ProxiedProvider, ProxiedRequest>> = {
  tinfoil: {
    name: 'Tinfoil',
    bias: ({ prompt }) => (prompt ? { prompt } : {}),
    send: (bridge, request) => bridge.proxyTinfoilTranscription(request),
  },
  mistral: {
    name: 'Mistral',
    bias: ({ prompt }) => ({ contextBias: capped(prompt?.split(/[,\s]+/) ?? []) }),
    send: (bridge, request) => bridge.proxyMistralTranscription(request),
  },
  gemini: {
    name: 'Gemini',
    bias: keyterms,
    send: (bridge, request) => bridge.proxyGeminiTranscription(request),
  },
  xai: { name: 'xAI', bias: keyterms, send: (bridge, request) => bridge.proxyXaiTranscription(request) },
  corti: {
    name: 'Corti',
    bias: () => ({}),
    send: (bridge, { audioBuffer, language = 'en' }, { cortiEnvironment, cortiTenant }) =>
      bridge.proxyCortiTranscription({
        audioBuffer,
        language,
        ...cortiTarget(cortiEnvironment, cortiTenant),
      }),
  },
};

/** `mayEcho`: the provider was told the dictionary, so it may have answered with it. */
export async function transcribeByService(route: ProxiedRoute, dictation: Dictation, bridge: ProxyBridge) {
  const { name, send, ...provider } = PROXY_TRANSCRIPTION_PROVIDERS[route.provider];
  const { audioBuffer, model, language } = dictation;
  const bias = provider.bias(dictation);
  const answer = await send(bridge, { audioBuffer, model, language, ...bias }, route);
  if (answer.error !== undefined) throw codedError(answer.error, answer);
  if (!answer.text?.trim()) {
    throw codedError(`No text transcribed - ${name} response was empty`, {
      messageKey: 'hooks.audioRecording.reasons.emptyResponse',
      messageParams: { name },
    });
  }
  return { rawText: answer.text, mayEcho: payloadSendsDictionaryBias(bias) };
}
