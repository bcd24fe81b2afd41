/*
 * Turns the untyped upload request of a window into options a job can rely on, and names the
 * engine those options select. validateUploadOptions builds a fresh object field by field and
 * throws INVALID_UPLOAD at the first rule broken. uploadEngineId expects settings that have passed
 * through it.
 */
import { isAbsolute } from 'node:path';
import type { ProcessUploadOptions, UploadTranscriptionConfig } from '../../../shared/bridge/audioFiles.ts';
import { codedError } from '../../../shared/codedError.ts';
import { fieldsOf } from '../../../shared/looseJson.ts';
import { MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { positiveIdOrNull } from '../../storage/values.ts';

type Setting = keyof UploadTranscriptionConfig;

const LONGEST_TEXT = 4096;
/**
 * These must be sent as text, but may be empty: isText accepts an empty string where isName does
 * not.
 */
const REQUIRED_SETTINGS: readonly Setting[] = [
  'localTranscriptionProvider',
  'whisperModel',
  'parakeetModel',
  'cohereModel',
  'cloudTranscriptionProvider',
  'cloudTranscriptionBaseUrl',
  'cloudTranscriptionModel',
  'language',
];
/**
 * Left out of the copy when undefined. A null counts as sent and is refused, as it is not text.
 */
const OPTIONAL_SETTINGS: readonly Setting[] = [
  'localEngineId',
  'cortiEnvironment',
  'cortiTenant',
  'transcriptionMode',
  'remoteTranscriptionUrl',
  'remoteTranscriptionModel',
];

/**
 * The limit counts UTF-16 units. A NUL character is refused here, before Node's file calls would
 * reject it in a path.
 */
const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_TEXT && !value.includes('\0');
const isName = (value: unknown): value is string => isText(value) && value.trim() !== '';
/**
 * A value that is no positive id becomes Infinity, which is above the maximum and so fails.
 */
const isCount = (value: unknown): value is number =>
  (positiveIdOrNull(value) ?? Infinity) <= MAX_SPEAKER_COUNT;

/**
 * The asserts clause lets TypeScript narrow the checked values, so later lines need no casts for
 * them.
 */
function check(holds: boolean): asserts holds {
  if (!holds) throw codedError('Invalid upload options', { code: 'INVALID_UPLOAD' });
}

function settingsOf(given: unknown): UploadTranscriptionConfig {
  const sent = fieldsOf(given);
  const present = [...REQUIRED_SETTINGS, ...OPTIONAL_SETTINGS.filter((name) => sent[name] !== undefined)];
  check(typeof sent.useLocalWhisper === 'boolean' && present.every((name) => isText(sent[name])));
  const texts = Object.fromEntries(present.map((name) => [name, sent[name]]));
  // Object.fromEntries forgets which keys it was given, hence the cast; the check above is what
  // backs it.
  return { useLocalWhisper: sent.useLocalWhisper, ...texts } as UploadTranscriptionConfig;
}

/** A copy with nothing but the known fields: whatever else a window sends, a key above all, never enters a job. */
export function validateUploadOptions(payload: unknown): ProcessUploadOptions {
  const { filePath, sourceName, requestId, preserveTitle, folderId, ...rest } = fieldsOf(payload);
  // A missing numSpeakers becomes null and passes, whereas enabled has to be a real boolean.
  const { enabled, numSpeakers = null } = fieldsOf(rest.diarization);
  check(isName(filePath) && isName(sourceName) && isName(requestId));
  check(isAbsolute(filePath) && typeof preserveTitle === 'boolean');
  // Null stands for no folder. A malformed id is refused here, as positiveIdOrNull would otherwise
  // turn it into null below.
  check(folderId === null || positiveIdOrNull(folderId) !== null);
  check(typeof enabled === 'boolean' && (numSpeakers === null || isCount(numSpeakers)));
  return {
    filePath,
    sourceName,
    requestId,
    preserveTitle,
    folderId: positiveIdOrNull(folderId),
    diarization: { enabled, numSpeakers },
    transcription: settingsOf(rest.transcription),
  };
}

/** The engine of a job, as its archive records it. */
export function uploadEngineId(settings: UploadTranscriptionConfig): string {
  const { localEngineId, localTranscriptionProvider: family } = settings;
  if (!settings.useLocalWhisper) return `provider:${settings.cloudTranscriptionProvider}`;
  // An explicit engine id wins over the family. Without one, family whisper with model base gives
  // whisper:base; an unknown family throws.
  if (localEngineId) return localEngineId;
  if (family === 'whisper') return `whisper:${settings.whisperModel}`;
  if (family === 'nvidia') return `nvidia:${settings.parakeetModel}`;
  if (family === 'cohere') return `cohere:${settings.cohereModel}`;
  throw new Error('Upload engine must be selected explicitly');
}
