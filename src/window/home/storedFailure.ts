import type { TranscriptionItem } from '../../shared/bridge/history.ts';
import type { ErrorDetails, Failure } from '../../shared/codedError.ts';
import { fieldsOf, parseJson } from '../../shared/looseJson.ts';
import { explained } from '../speech/speechFailures.ts';

const REASONS = 'hooks.audioRecording.reasons.';

/**
 * Rows from before December 2026 hold nothing but an English sentence. This table is for them alone: a new failure says
 * itself by a key and its values. The first that fits counts.
 */
const FORMER_SENTENCES: ReadonlyArray<readonly [messageKey: string, sentence: RegExp]> = [
  ['models.errors.stopped', /^(whisper-server|parakeet-ws) /],
  ['streaming.errors.cloudUnreachable.generic', /^Connection lost \(code: \d+\)$/],
  ['hooks.modelDownload.errors.diskFull', /no space left on device/i],
  [`${REASONS}fallbackFailed`, /^(?<first>.+)\. OpenAI fallback also failed: (?<second>.+)$/s],
  [`${REASONS}engineFailed`, /^(?<name>Local Whisper|Parakeet) failed: (?<reason>.+)$/s],
  [`${REASONS}ffmpegMissing`, /^FFmpeg is missing\./],
  [`${REASONS}conversionFailed`, /^Audio conversion failed\./],
  [`${REASONS}binaryMissing`, /^(?<name>\w+) binary is missing\./],
  [`${REASONS}modelMissing`, /^(?<name>\w+) model "(?<model>.+)" not downloaded\./],
  [`${REASONS}noAudio`, /^No audio detected$/],
  [`${REASONS}noText`, /^No text transcribed - audio/],
  [`${REASONS}emptyResponse`, /^No text transcribed - (?<name>.+) response was empty$/],
  [`${REASONS}noEngine`, /^No transcription engine available$/],
  [`${REASONS}audioMissing`, /^Audio file not found$/],
  [`${REASONS}deleted`, /^The dictation was deleted in the meantime$/],
  [`${REASONS}unreachable`, /^(fetch failed|Failed to fetch)$/],
];

function formerFailure(message: string): Failure {
  const [messageKey, sentence] = FORMER_SENTENCES.find(([, words]) => words.test(message)) ?? [];
  const values = Object.entries(sentence?.exec(message)?.groups ?? {});
  const messageParams = Object.fromEntries(values.map(([name, value]) => [name, formerFailure(value)]));
  return explained({ message, messageKey, messageParams });
}

/** Why a dictation of the history has no text, for `sayFailure`. */
export function storedFailure({
  error_message: message,
  error_code: code,
  error_details: details,
}: Pick<TranscriptionItem, 'error_message' | 'error_code' | 'error_details'>): Failure | null {
  if (!message) return null;
  if (!code && !details) return formerFailure(message);
  return explained({
    message,
    code: code ?? undefined,
    ...(fieldsOf(parseJson(details ?? '')) as ErrorDetails),
  });
}
