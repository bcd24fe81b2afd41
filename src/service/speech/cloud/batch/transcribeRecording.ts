import { messageOf } from '../../../../shared/messageOf.ts';
import {
  type CloudRoute,
  type ProxiedProvider,
  resolveByokModel,
} from '../../../../shared/speech/transcriptionRoute.ts';
import { isWavFormat } from '../../../../shared/speech/wav.ts';
import { convertBufferToWav } from '../../audio/ffmpegUtils.ts';
import { spokenLanguage } from '../requestParts.ts';
import {
  byokSizeCapError,
  type FormTarget,
  missingKey,
  openAiFields,
  postMultipart,
  providerTarget,
  targetOf,
  xaiFields,
} from './formUpload.ts';
import type { Audio, FormFields } from './multipartBody.ts';
import {
  apiError,
  type BatchNeeds,
  type Hints,
  hasOwnRequest,
  hintsOf,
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

/** Some servers of the user's own take nothing but WAV, which is several times as large. */
async function asWavIfItFits(
  bytes: Uint8Array,
  capBytes: number,
  { logger }: BatchNeeds,
): Promise<Uint8Array> {
  if (bytes.length === 0 || isWavFormat(bytes)) return bytes;
  try {
    const wav = await convertBufferToWav(bytes, { logger });
    return wav.length <= capBytes ? wav : bytes;
  } catch (failure) {
    logger.warn(
      'WAV re-encode failed; uploading original container',
      { error: messageOf(failure) },
      'transcription',
    );
    return bytes;
  }
}

/** A dictation from the history. */
export async function transcribeStoredDictation(
  bytes: Uint8Array,
  route: CloudRoute,
  needs: BatchNeeds,
): Promise<Transcript> {
  const { provider, model, language } = route;
  const capBytes = route.sizeCapBytes ?? Number.POSITIVE_INFINITY;
  if (provider === 'gemini' && bytes.length > capBytes) throw byokSizeCapError(capBytes);
  if (hasOwnRequest(provider)) return OWN_REQUESTS[provider](audioOf(bytes), hintsOf(route), needs);
  const target = await targetOf(route, needs);
  if (!target) throw missingKey(`${provider} API key not configured`);
  const audio = audioOf(provider === 'custom' ? await asWavIfItFits(bytes, capBytes, needs) : bytes);
  const fields = provider === 'xai' ? xaiFields(language) : openAiFields(model, language);
  return upload(provider === 'self-hosted' ? 'Self-hosted' : provider, target, audio, fields, needs);
}
