import { codedError } from '../../../../shared/codedError.ts';
import { API_ENDPOINTS } from '../../../../shared/config/apiEndpoints.ts';
import { keyHeaders } from '../../../../shared/config/providerOrigins.ts';
import {
  type CloudRoute,
  takesTranscriptionLists,
  XAI_STT_LANGUAGES,
} from '../../../../shared/speech/transcriptionRoute.ts';
import { buildMultipartBody, type FormAudio, type FormFields } from './multipartBody.ts';
import type { BatchNeeds } from './providerRequests.ts';

/** Where a form goes, and what opens the door there. */
export interface FormTarget {
  endpoint: string;
  headers: Record<string, string>;
}

const MISTRAL_TRANSCRIPTION_URL = `${API_ENDPOINTS.MISTRAL_BASE}/audio/transcriptions`;
const XAI_STT_URL = `${API_ENDPOINTS.XAI_BASE}/stt`;

export const missingKey = (message: string): Error => codedError(message, { code: 'API_KEY_MISSING' });

/** xAI takes no model, and formats its text only for a language that it knows. */
export const xaiFields = (language: string | undefined): FormFields =>
  XAI_STT_LANGUAGES.has(language ?? '') ? { language, format: 'true' } : {};

/** What an OpenAI-compatible endpoint is told. Its newest model takes a list of languages, and refuses the older field. */
export const openAiFields = (model: string | null, language: string | null | undefined): FormFields =>
  takesTranscriptionLists(model) ? { model, 'languages[]': language } : { model, language };

/** Null when no key is stored. */
export async function providerTarget(
  provider: 'mistral' | 'xai',
  { providers }: BatchNeeds,
): Promise<FormTarget | null> {
  const key = await providers.keys.read(provider);
  if (!key) return null;
  const endpoint = provider === 'mistral' ? MISTRAL_TRANSCRIPTION_URL : XAI_STT_URL;
  return { endpoint, headers: keyHeaders('bearer', key) };
}

/** Null when the route needs a key and none is stored. The user's own servers may do without. */
export async function targetOf(route: CloudRoute, needs: BatchNeeds): Promise<FormTarget | null> {
  if (route.transport === 'proxied')
    return providerTarget(route.provider === 'xai' ? 'xai' : 'mistral', needs);
  const { keys } = needs.providers;
  const { endpoint, auth } = route;
  if (auth.keyRef === null) return { endpoint, headers: {} };
  const isCustom = auth.keyRef === 'custom';
  const key = await (auth.keyRef === 'custom'
    ? keys.customKeyFor('custom-transcription', endpoint)
    : keys.read(auth.keyRef));
  if (!key) return isCustom ? { endpoint, headers: {} } : null;
  return { endpoint, headers: keyHeaders(auth.scheme === 'azure-api-key' ? 'azure' : 'bearer', key) };
}

export const postMultipart = (
  { endpoint, headers }: FormTarget,
  audio: FormAudio,
  fields: FormFields,
  { providers, signal }: BatchNeeds & { signal?: AbortSignal | undefined },
): Promise<Response> =>
  providers.fetch(endpoint, { method: 'POST', headers, body: buildMultipartBody(audio, fields), signal });

export function byokSizeCapError(capBytes: number): Error {
  const size = Math.floor(capBytes / 1024 / 1024);
  return codedError(`File too large. Maximum size for bring-your-own-key is ${size} MB.`, {
    messageKey: 'notes.upload.byokTooLarge',
    messageParams: { size },
  });
}
