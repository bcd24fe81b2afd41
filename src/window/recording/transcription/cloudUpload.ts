import { createAbortError } from '../../../shared/async/abortError.ts';
import { attempt } from '../../../shared/attempt.ts';
import { codedError } from '../../../shared/codedError.ts';
import { keyHeaders } from '../../../shared/config/providerOrigins.ts';
import { isAzureOpenAIEndpoint } from '../../../shared/config/urlUtils.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { errorMessageOf } from '../../../shared/reasoning/replyErrors.ts';
import { detailsOfStatus } from '../../../shared/speech/failedStatus.ts';
import { providerUploadLimit, takesTranscriptionLists } from '../../../shared/speech/transcriptionRoute.ts';
import { dictionaryKeywords, dictionaryPromptLimit, trimDictionaryPrompt } from '../../text/index.ts';
import { convertToWav, needsWavConversion } from '../audio/audioContainer.ts';
import type { DictationLanguage } from '../engine/dictationLanguage.ts';

export interface Upload {
  audio: Blob;
  endpoint: string;
  /** As the settings name it. */
  provider: string;
  model: string;
  spoken: string | undefined;
  /** What stands for the key; null for a server that takes none. */
  key: string | null;
  signal: AbortSignal | undefined;
}

export interface UploadNeeds {
  fetch: typeof fetch;
  language: Pick<DictationLanguage, 'getWhisperPrompt' | 'getTaughtWords'>;
  logger: Logger;
}

const WHOLE_TEXT = /^transcript\.text\.done$/;
const SERVER_ERROR = { code: 'SERVER_ERROR' };
const EXTENSIONS = Object.entries({ ogg: 'ogg', mp4: 'mp4', mpeg: 'mp3', wav: 'wav' });
const audioExtensionForMime = (type: string): string =>
  EXTENSIONS.find(([part]) => type.includes(part))?.[1] ?? 'webm';

/** Some servers of the user's own take nothing but WAV, which is several times as large. */
async function uploadAudio({ audio, provider }: Upload, { logger }: UploadNeeds): Promise<Blob> {
  if (!needsWavConversion(provider, audio.type, audio.size)) return audio;
  try {
    const wav = await convertToWav(audio);
    return wav.size <= providerUploadLimit(provider) ? wav : audio;
  } catch (error) {
    logger.warn(
      'WAV re-encode failed; uploading original container',
      { error: messageOf(error) },
      'transcription',
    );
    return audio;
  }
}

function formOf(audio: Blob, upload: Upload, { language }: UploadNeeds): FormData {
  const { provider, model, spoken } = upload;
  const takesLists = takesTranscriptionLists(model);
  const wholePrompt = language.getWhisperPrompt(undefined, takesLists ? null : undefined);
  const { prompt } = trimDictionaryPrompt(wholePrompt, dictionaryPromptLimit(upload));
  const form = new FormData();
  form.append('file', audio, `audio.${audioExtensionForMime(audio.type)}`);
  form.append('model', model);
  if (spoken) form.append(takesLists ? 'languages[]' : 'language', spoken);
  if (prompt) form.append('prompt', prompt);
  const keywords = takesLists ? dictionaryKeywords(language.getTaughtWords()) : [];
  for (const keyword of keywords) form.append('keywords[]', keyword);
  if (provider === 'openai' && takesLists) form.append('stream', 'true');
  return form;
}

/** The last event tells the whole text. What came before one that is missing would be a part. */
function readTranscriptionStream(body: string): string {
  for (const line of body.split('\n')) {
    const data = /^data:(.*)/.exec(line.trim())?.[1] ?? '';
    const event = Object(attempt(() => JSON.parse(data), null));
    if (WHOLE_TEXT.test(event.type) && typeof event.text === 'string') return event.text;
    if (event.type === 'error' || event.error)
      throw codedError(errorMessageOf(event.error ?? event, 'Transcription failed'), SERVER_ERROR);
  }
  throw codedError('The answer broke off before the whole text had come', SERVER_ERROR);
}

async function textOf(response: Response, provider: string, logger: Logger): Promise<string> {
  const { status, ok, headers } = response;
  const body = await response.text();
  if (!ok) {
    logger.error('Transcription API error response', { status, body });
    throw codedError(`API Error: ${status} ${body}`, detailsOfStatus(status, body, provider));
  }
  if (headers.get('content-type')?.includes('text/event-stream')) return readTranscriptionStream(body);
  try {
    return String(Object(JSON.parse(body)).text ?? '');
  } catch (error) {
    // A connection that broke, or a network that answers with a page of its own until one signs in.
    throw codedError(`Failed to parse API response: ${messageOf(error)}`, { code: 'NETWORK_ERROR' });
  }
}

/** What an OpenAI-compatible endpoint hears in a recording. */
export async function transcribeByUpload(upload: Upload, needs: UploadNeeds): Promise<string> {
  const { endpoint, key, signal } = upload;
  const body = formOf(await uploadAudio(upload, needs), upload, needs);
  if (signal?.aborted) throw createAbortError('Transcription cancelled');
  const headers = key ? keyHeaders(isAzureOpenAIEndpoint(endpoint) ? 'azure' : 'bearer', key) : {};
  const send = needs.fetch;
  const { model, provider } = upload;
  const response = await send(endpoint, { method: 'POST', headers, body, signal });
  const text = await textOf(response, provider, needs.logger);
  if (text.trim()) return text;
  const request = { model, provider, endpoint, blobSize: upload.audio.size, blobType: upload.audio.type };
  needs.logger.info('Transcription returned empty - check audio input', request, 'transcription');
  throw codedError('No text transcribed - audio may be too short, silent, or in an unsupported format', {
    messageKey: 'hooks.audioRecording.reasons.noText',
  });
}
