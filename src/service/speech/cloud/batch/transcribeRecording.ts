/*
 * Sends sound held in memory to one provider and gives back its transcript. transcribeDictation
 * labels the bytes with a file name and type, then passes them to the provider's own request or
 * builds a form, finds the target and uploads. Failures are thrown; on the form path a missing key
 * stops the call before anything is sent.
 */
import type { ProxiedProvider } from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { resolveByokModel } from '../../../../shared/speech/transcriptionRoute.ts';
import { isWavFormat } from '../../../../shared/speech/wav.ts';
import { spokenLanguage } from '../requestParts.ts';
import { type FormTarget, missingKey, postMultipart, providerTarget, xaiFields } from './formUpload.ts';
import type { Audio, FormFields } from './multipartBody.ts';
import {
  apiError,
  type BatchNeeds,
  type Hints,
  hasOwnRequest,
  OWN_REQUESTS,
  type Transcript,
} from './providerRequests.ts';

const audioOf = (bytes: Uint8Array): Audio =>
  isWavFormat(bytes)
    ? { bytes, fileName: 'audio.wav', contentType: 'audio/wav' }
    : { bytes, fileName: 'audio.webm', contentType: 'audio/webm' };

async function upload(name: string, target: FormTarget, audio: Audio, fields: FormFields, needs: BatchNeeds) {
  const response = await postMultipart(target, audio, fields, needs);
  if (!response.ok) throw apiError(name, response.status, await response.text());
  // Object() keeps a reply of null from throwing, and a text that is missing or not a string
  // becomes empty.
  const { text } = Object(await response.json());
  return { text: typeof text === 'string' ? text : '' };
}

/** A dictation that a window has just recorded, for a provider that it cannot call itself. */
export async function transcribeDictation(
  provider: ProxiedProvider,
  {
    audioBuffer,
    contextBias,
    ...hints
  }: Omit<Hints, 'signal'> & { audioBuffer: Uint8Array; contextBias?: string[] },
  needs: BatchNeeds,
): Promise<Transcript> {
  const audio = audioOf(audioBuffer);
  if (hasOwnRequest(provider)) return OWN_REQUESTS[provider](audio, hints, needs);
  const language = spokenLanguage(hints.language);
  // Providers with their own request have returned above, so whatever is not xAI gets the Mistral
  // form here. A further provider needs an entry in OWN_REQUESTS or a branch of its own.
  const [name, fields]: [string, FormFields] =
    provider === 'xai'
      ? ['xAI', { ...xaiFields(language), keyterm: hints.keyterms }]
      : [
          'Mistral',
          { model: hints.model || resolveByokModel(provider), language, context_bias: contextBias },
        ];
  const target = await providerTarget(provider, needs);
  if (!target) throw missingKey(`${name} API key not configured`);
  return upload(name, target, audio, fields, needs);
}
