import type { Logger } from '../../../shared/logger.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { EngineCore, HistoryPart } from '../engine/parts.ts';
import {
  type DictationFailure,
  heardNothing,
  type SpeechEngine,
  toDictationFailure,
} from '../transcription/speechEngine.ts';
import type { DictationRecording, DictationTranscriptionResult } from '../types.ts';
import type { LiveText } from './streamedTranscript.ts';

/** What a streamed dictation has left when its session is over. */
export interface Streamed extends LiveText {
  provider: string;
  /** What kept the provider from listening at all. */
  startFailure: DictationFailure | null;
  /** What keeps the provider from hearing the rest. */
  failure: DictationFailure | undefined;
  durationSeconds: number;
  recording: DictationRecording | null;
}

interface OutcomeNeeds {
  core: Pick<EngineCore, 'languageOf' | 'reasoning'>;
  history: Pick<HistoryPart, 'saveFailedTranscription'>;
  cloud: SpeechEngine;
  logger: Logger;
}

/** A shorter recording without text was most likely a slip of the finger. */
export const WORTH_KEEPING_SECONDS = 2;

async function refined(
  { text: rawText, provider, model }: Streamed,
  dictation: Dictation,
  { core: { languageOf, reasoning } }: OutcomeNeeds,
): Promise<DictationTranscriptionResult> {
  const language = languageOf(dictation);
  const text = await language.finalizeChineseScript(await reasoning.followReasoningRoute(rawText, dictation));
  return { success: true, text, rawText, source: `${provider}-streaming`, model: model ?? null };
}

/** Where that fails too, the recording waits in the history. */
async function fromRecording(
  { recording, failure, isWhole, durationSeconds }: Streamed,
  dictation: Dictation,
  { cloud, history, logger }: OutcomeNeeds,
): Promise<DictationTranscriptionResult | null> {
  if (!recording) return null;
  const mayBeSlip = durationSeconds <= WORTH_KEEPING_SECONDS && failure === undefined;
  if (mayBeSlip && isWhole) {
    recording.release?.();
    return null;
  }
  logger.info(
    'Streaming produced no text, falling back to batch transcription',
    { durationSeconds },
    'streaming',
  );
  try {
    return await cloud(recording, dictation);
  } catch (error) {
    const second = toDictationFailure(error);
    if (second.selectionEditFatal || dictation.isCancelled) throw second;
    if (heardNothing(second) && mayBeSlip) {
      recording.release?.();
      return null;
    }
    if (!heardNothing(second)) logger.error('Batch fallback failed', { error: second.message });
    // That its provider takes no recordings is not why this one has no text.
    const isRefusal = second.code === 'STREAMING_ONLY_PROVIDER';
    if (failure !== undefined && !heardNothing(second)) throw isRefusal ? failure : second;
    void history.saveFailedTranscription(recording, isRefusal ? NOTHING_HEARD : second);
    return null;
  }
}

/** A provider that owes a part, or whose connection broke, may still hear all of it in the recording. */
async function heardAnew(
  { recording }: Streamed,
  dictation: Dictation,
  { cloud, logger }: OutcomeNeeds,
): Promise<DictationTranscriptionResult | null> {
  if (!recording) return null;
  try {
    return await cloud(recording, dictation);
  } catch (error) {
    const failure = toDictationFailure(error);
    if (failure.selectionEditFatal || dictation.isCancelled) throw failure;
    logger.warn('A part of the text is missing', { error: failure.message }, 'streaming');
    return null;
  }
}

/**
 * The finished text of a streamed dictation, from its recording where the stream gave none or not all of it. Null when
 * there is none.
 */
export async function streamedOutcome(
  streamed: Streamed,
  dictation: Dictation,
  needs: OutcomeNeeds,
): Promise<DictationTranscriptionResult | null> {
  const { recording, failure, text, isWhole } = streamed;
  const isOwedMore = text !== '' && (!isWhole || failure !== undefined);
  const anew = isOwedMore ? await heardAnew(streamed, dictation, needs) : null;
  const result = anew ?? (await (text ? refined : fromRecording)(streamed, dictation, needs));
  const isPart = isOwedMore && !anew;
  return (
    result && {
      ...result,
      clientTranscriptionId: crypto.randomUUID(),
      ...(recording && { recording, analyticsOccurredAt: recording.analyticsOccurredAt }),
      ...(isPart && { warning: 'truncated' }),
    }
  );
}
