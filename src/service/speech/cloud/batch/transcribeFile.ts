/*
 * Turns a recorded piece of sound or a chosen audio file into text through the provider that the
 * request resolves to. Both entry points meet in sendFile, which either hands whole bytes to a
 * provider with its own kind of request or posts a multipart form and reads the JSON reply. A
 * chosen file first passes the path check, a conversion to MP3 if its extension is not in the
 * table, and the size cap. Errors are thrown all the way up: transcribeFile turns them into a
 * failure result, while transcribePiece lets them reach its caller.
 */
import { openAsBlob } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { attempt } from '../../../../shared/attempt.ts';
import type {
  ByokFileTranscriptionOptions,
  ByokFileTranscriptionResult,
  CloudRecordingRequest,
} from '../../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../../shared/codedError.ts';
import { hostMatchesDomain } from '../../../../shared/config/urlUtils.ts';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import { withNetworkCause } from '../../../../shared/networkErrors.ts';
import { detailsOfStatus } from '../../../../shared/speech/failedStatus.ts';
import { mapVerboseSegments, timestampRequestFields } from '../../../../shared/speech/segmentTimestamps.ts';
import { type CloudRoute, resolveTranscriptionRoute } from '../../../../shared/speech/transcriptionRoute.ts';
import type { AudioPaths } from '../../../core/hub/audioPaths.ts';
import { toIpcFailure } from '../../../core/hub/ipcFailure.ts';
import { withPrivateFolder } from '../../../core/processes/safeTempDir.ts';
import { convertToMp3 } from '../../audio/ffmpegUtils.ts';
import { noEngine } from '../../transcriptionFailure.ts';
import {
  byokSizeCapError,
  missingKey,
  openAiFields,
  postMultipart,
  targetOf,
  xaiFields,
} from './formUpload.ts';
import type { Audio, FormFields } from './multipartBody.ts';
import { type BatchNeeds, hasOwnRequest, hintsOf, OWN_REQUESTS } from './providerRequests.ts';

interface SendingNeeds extends BatchNeeds {
  /** By the user and those around him, so in the language that he has set. */
  isSpokenNow?: boolean;
  signal?: AbortSignal | undefined;
}

export interface FileNeeds extends SendingNeeds {
  audioPaths: Pick<AudioPaths, 'resolveAllowedAudioPath'>;
}

type Heard = Omit<ByokFileTranscriptionResult, 'success'>;
/**
 * The content is reached through functions, so nothing is read until sendFile knows whether the
 * provider needs whole bytes or can take a blob.
 */
type AudioFile = Omit<Audio, 'bytes'> & {
  /** Whole, or as a blob that is read while it is sent. */
  read(): Promise<Uint8Array>;
  open(): Promise<Uint8Array | Blob>;
};

/** What every provider takes as it is. */
const AUDIO_MIME_TYPES = new Map([
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.m4a', 'audio/mp4'],
  ['.webm', 'audio/webm'],
  ['.ogg', 'audio/ogg'],
  ['.oga', 'audio/ogg'],
  ['.flac', 'audio/flac'],
  ['.aac', 'audio/aac'],
  ['.opus', 'audio/ogg'],
]);
/**
 * Takes the place of the ordinary timestamp fields when speakers are asked for.
 */
const SPEAKER_FIELDS: FormFields = { diarize: 'true', timestamp_granularities: 'segment' };

/** One provider does; a custom endpoint may be its own. */
const tellsSpeakersApart = (route: CloudRoute): boolean =>
  route.provider === 'mistral' ||
  (route.provider === 'custom' && hostMatchesDomain(route.endpoint, 'mistral.ai'));

const fileAt = (path: string, contentType: string): AudioFile => ({
  fileName: basename(path),
  contentType,
  read: () => readFile(path),
  // The blob is backed by the file on disk, so a large file need not fit in memory, but it has to
  // stay there unchanged until the request has gone out.
  open: () => openAsBlob(path, { type: contentType }),
});

function routeOf(request: CloudRecordingRequest): CloudRoute {
  const route = resolveTranscriptionRoute({
    settings: {
      transcriptionMode: request.transcriptionMode,
      remoteTranscriptionUrl: request.remoteTranscriptionUrl,
      remoteTranscriptionModel: request.remoteTranscriptionModel,
      cloudTranscriptionProvider: request.provider,
      cloudTranscriptionModel: request.model,
      cloudTranscriptionBaseUrl: request.baseUrl,
      cortiEnvironment: request.environment,
      cortiTenant: request.tenant,
    },
    request: { effectiveLanguage: request.language },
  });
  // The route itself serves as the error's details, so what it holds beyond the message travels
  // with the error.
  if (route.transport === 'error') throw codedError(route.message, route);
  // Sound is only uploaded from here, so a route to a local engine counts as having no engine.
  if (route.transport === 'local') throw noEngine();
  return route;
}

/** Films and rare containers become a small MP3 first, and the cap holds for what is really sent. */
async function withUpload(
  path: string,
  capBytes: number | null,
  needs: FileNeeds,
  send: (file: AudioFile) => Promise<Heard>,
): Promise<Heard> {
  // The extension alone decides, in any case: "Talk.WAV" is sent as audio/wav, while "film.mp4" or
  // a name without an extension is converted.
  const contentType = AUDIO_MIME_TYPES.get(extname(path).toLowerCase());
  if (!contentType) {
    return withPrivateFolder('upload', async (folder) => {
      const mp3 = join(folder, 'audio.mp3');
      await convertToMp3(path, mp3, { signal: needs.signal, logger: needs.logger });
      // The second pass finds ".mp3" in the table, so there is one conversion at most, and the cap
      // is measured on the MP3. The sending stays inside the folder's callback because the MP3 is
      // still being read from there.
      return withUpload(mp3, capBytes, needs, send);
    });
  }
  // The cap is inclusive: a file of exactly capBytes is sent. Null means no cap.
  if (capBytes !== null && (await stat(path)).size > capBytes) throw byokSizeCapError(capBytes);
  return send(fileAt(path, contentType));
}

/** Most get no language: a wrong hint spoils a file silently, and a file is often not in the user's own. */
function fieldsOf(route: CloudRoute, request: CloudRecordingRequest, { logger, isSpokenNow }: SendingNeeds) {
  const { provider, model, language } = route;
  const asksForSpeakers = request.diarize === true && tellsSpeakersApart(route);
  if (request.diarize && !asksForSpeakers) {
    logger.warn(
      'This provider tells no speakers apart; asking for a plain transcript',
      { provider },
      'transcription',
    );
  }
  const plain =
    provider === 'xai'
      ? xaiFields(language)
      : openAiFields(model, provider === 'self-hosted' || isSpokenNow ? language : null);
  const times = request.timestamps ? timestampRequestFields(provider) : {};
  // Speaker fields replace the timestamp fields instead of joining them, even if the request wants
  // both. The flag goes back too, so that sendFile knows whether to look for speakers in the
  // reply.
  return { fields: { ...plain, ...(asksForSpeakers ? SPEAKER_FIELDS : times) }, asksForSpeakers };
}

/**
 * Reads the body as text first, so that a reply that is not JSON, such as an HTML page, can still
 * be quoted in the error. Only status 200 is a success; even a 204 ends as an error.
 */
async function replyOf(response: Response, provider: string): Promise<Record<string, unknown>> {
  const isSelfHosted = provider === 'self-hosted';
  const { status } = response;
  const body = await response.text();
  const details = isSelfHosted && status < 500 ? {} : detailsOfStatus(status, body, provider);
  // Object() wraps a bare null, number or string, so the property reads below cannot throw on it.
  // Only a body that does not parse gives null.
  const reply = attempt(() => Object(JSON.parse(body)), null);
  if (!reply) {
    const said = `Server error ${status}: ${body.slice(0, 120)}`;
    // The details come last, so a code among them wins over SERVER_ERROR.
    throw codedError(said, { code: 'SERVER_ERROR', ...details });
  }
  if (status === 200) return reply;
  // Understands both { error: { message: "x" } } and { error: "x" }; an empty or non-text value
  // falls through to the general message with the status.
  const said = [reply.error?.message, reply.error].find((text) => typeof text === 'string' && text !== '');
  throw codedError(said ?? `${isSelfHosted ? 'Self-hosted API Error' : 'API error'}: ${status}`, details);
}

/**
 * Turns may come under speakers or segments, and a speakers array wins when both are there. Null
 * for no turns lets sendFile fall back to the plain text.
 */
function withSpeakers({ speakers, segments }: Record<string, unknown>): Heard | null {
  const turns = [speakers, segments].find(Array.isArray)?.map((turn) => ({
    speaker: String(
      Array.isArray(speakers)
        ? turn.id || `Speaker ${turn.speaker ?? '?'}`
        : turn.speaker_id || turn.speaker || 'Speaker ?',
    ),
    text: String(turn.text ?? ''),
    start: Number(turn.start) || 0,
    end: Number(turn.end) || 0,
  }));
  if (!turns?.length) return null;
  const blocks = turns.map(
    ({ speaker, start, end, text }) =>
      `[${speaker}] ${formatTimecode(start)} - ${formatTimecode(end)}\n${text}`,
  );
  return { diarized: true, segments: turns, text: blocks.join('\n\n') };
}

async function sendFile(
  { read, open, ...file }: AudioFile,
  route: CloudRoute,
  request: CloudRecordingRequest,
  needs: SendingNeeds,
): Promise<Heard> {
  const { provider } = route;
  // Such a provider yields text alone: the request's wishes for speakers and timestamps are not
  // looked at on this path.
  if (hasOwnRequest(provider)) {
    // For Gemini a language is no hint but an order.
    const hints = {
      ...hintsOf(route),
      signal: needs.signal,
      ...(provider === 'gemini' && { language: undefined }),
    };
    const audio = { ...file, bytes: await read() };
    return { text: (await OWN_REQUESTS[provider](audio, hints, needs)).text };
  }
  // Settled before the file is opened, so a missing key fails without reading any sound.
  const target = await targetOf(route, needs);
  if (!target) throw missingKey('No API key configured. Add your key in Settings.');
  const { fields, asksForSpeakers } = fieldsOf(route, request, needs);
  // The user's own server takes a file of any size.
  const audio = { ...file, bytes: await open() };
  const reply = await replyOf(await postMultipart(target, audio, fields, needs), provider);
  const segments = request.timestamps ? mapVerboseSegments(reply) : null;
  return (
    (asksForSpeakers && withSpeakers(reply)) || {
      text: String(reply.text ?? ''),
      ...(segments && { segments }),
    }
  );
}

async function transcribe(request: ByokFileTranscriptionOptions, needs: FileNeeds): Promise<Heard> {
  // Checked at run time because the request can come from a window; the optional chaining covers a
  // null request as well.
  if (typeof request?.filePath !== 'string') throw new Error('Invalid file path');
  // From here on the file is reached by the resolved path, not by the one in the request.
  const path = needs.audioPaths.resolveAllowedAudioPath(request.filePath);
  if (!path) throw new Error('File path not allowed');
  const route = routeOf(request);
  return withUpload(path, route.sizeCapBytes, needs, (file) => sendFile(file, route, request, needs));
}

/** A piece of sound that the service has recorded itself. Fails with the provider's refusal. */
export async function transcribePiece(
  wav: Uint8Array,
  request: CloudRecordingRequest,
  needs: SendingNeeds,
): Promise<string> {
  // The sound is already in memory, so both ways of reading give the same bytes, and neither
  // conversion nor the size cap applies.
  const whole = async () => wav;
  const audio = { fileName: 'audio.wav', contentType: 'audio/wav', read: whole, open: whole };
  const heard = await sendFile(audio, routeOf(request), request, { ...needs, isSpokenNow: true });
  return heard.text?.trim() ?? '';
}

/** A file that the user chose, through the provider or server that the request names. Never fails. */
export async function transcribeFile(
  request: ByokFileTranscriptionOptions,
  needs: FileNeeds,
): Promise<ByokFileTranscriptionResult> {
  try {
    return { success: true, ...(await transcribe(request, needs)) };
  } catch (error) {
    const failure = toIpcFailure(withNetworkCause(error));
    needs.logger.warn('A file could not be transcribed', failure, 'transcription');
    return failure;
  }
}
