import { type Fields, fieldsOf, textOf } from '../looseJson.ts';
import { type FailureText, TRUNCATED_OUTPUT_MESSAGE_KEY } from './replyErrors.ts';

interface LocalInferenceFailure {
  error?: string;
  code?: string;
  details?: Fields | null;
}

const MESSAGE_KEYS = new Map<unknown, string>([
  ['OUTPUT_TRUNCATED', TRUNCATED_OUTPUT_MESSAGE_KEY],
  ['LOCAL_MODEL_BUSY', 'models.errors.busy'],
  ['MODEL_NOT_DOWNLOADED', 'models.errors.notDownloaded'],
  ['LLAMASERVER_NOT_FOUND', 'models.errors.noServer'],
  ['INFERENCE_FAILED', 'models.errors.stopped'],
]);

const tokenCount = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.round(value) : null;

function translationOf(code: string | undefined, details: Fields): Omit<FailureText, 'message'> {
  const model = textOf(details.modelName);
  const messageKey = details.preparing === true ? 'models.errors.beingPrepared' : MESSAGE_KEYS.get(code);
  if (messageKey) return { messageKey };
  if (code === 'LOCAL_SERVER_UNAVAILABLE') {
    return { messageKey: 'models.errors.localServerUnavailable', messageParams: { model } };
  }
  if (code !== 'CONTEXT_TOO_LARGE') return {};
  const needed = tokenCount(details.neededTokens);
  const max = tokenCount(details.maxContextTokens);
  return needed === null || max === null
    ? { messageKey: 'models.errors.contextTooLargeGeneric', messageParams: { model } }
    : { messageKey: 'models.errors.contextTooLarge', messageParams: { model, needed, max } };
}

/** Turns the refusal of a model on this computer into an error that notices can translate. */
export const buildLocalInferenceError = ({ error, code, details }: LocalInferenceFailure): Error =>
  Object.assign(
    new Error(error || 'Local inference failed'),
    code ? { code } : {},
    translationOf(code, fieldsOf(details)),
  );
