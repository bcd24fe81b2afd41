import { codedError } from '../../../shared/codedError.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { joinHearings } from '../../../shared/speech/howHeard.ts';
import { getAgentName } from '../../settings/agentName.ts';
import { explained } from '../../speech/speechFailures.ts';
import { getBaseLanguageCode } from '../../text/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import { localModelOf } from '../recordingSettings.ts';
import type { BatchRecording, DictationTranscriptionResult } from '../types.ts';
import type { Hear } from './earlyTranscription.ts';
import {
  heardNothing,
  type SpeechEngine,
  type SpeechEngineNeeds,
  toDictationFailure,
} from './speechEngine.ts';

interface LocalAnswer extends IpcResult {
  text?: string;
  message?: string;
}

function textOf(answer: LocalAnswer, otherwise: string): string {
  if (answer.success && answer.text) return answer.text;
  throw codedError(answer.message || answer.error || otherwise, answer);
}

/** The engines decode 16 kHz samples, so a recording that has them needs no conversion. */
const bytesFor = async ({ audio, rawWav }: BatchRecording) =>
  rawWav ?? new Uint8Array(await audio.arrayBuffer());

/** Answers what the whisper server hears in a dictation or a piece of one. Fails where it hears nothing. */
export function createWhisperEar(
  { bridge, languageOf, getSettings }: SpeechEngineNeeds,
  dictation: Dictation,
): Hear {
  const language = languageOf(dictation);
  return async (bytes) => {
    const settings = getSettings();
    const spoken = getBaseLanguageCode(language.getEffectiveSttLanguage(settings));
    const style = language.getWhisperPrompt(settings, null);
    const answer = await bridge.transcribeLocalWhisper(bytes, {
      model: localModelOf(settings),
      ...(spoken && { language: spoken }),
      ...(style && { initialPrompt: style }),
      taughtWords: language.getTaughtWords(settings),
      assistantName: getAgentName(),
    });
    const text = textOf(answer, 'Local Whisper transcription failed');
    if (answer.heard) dictation.heard = joinHearings(dictation.heard, answer.heard);
    return text;
  };
}

export function createWhisperEngine(needs: SpeechEngineNeeds): SpeechEngine {
  return async function processWithLocalWhisper(recording, dictation) {
    const startedAt = performance.now();
    const model = localModelOf(needs.getSettings());
    const hear = createWhisperEar(needs, dictation);
    let rawText = await recording.early?.finish();
    if (rawText == null) {
      dictation.heard = null;
      rawText = await hear(await bytesFor(recording));
    }
    return finish(needs, { rawText, source: 'local', model, startedAt, recording, dictation });
  };
}

/** For every model of the Sherpa servers. */
export function createParakeetEngine(needs: SpeechEngineNeeds): SpeechEngine {
  const { bridge, languageOf, getSettings } = needs;
  return async function processWithLocalParakeet(recording, dictation) {
    const language = languageOf(dictation);
    const startedAt = performance.now();
    const settings = getSettings();
    const model = localModelOf(settings);
    const transcribed = { source: 'local-parakeet', model, startedAt, recording, dictation };
    // Streamed silence and a stream that heard nothing look the same, so only a text is taken over.
    const streamed = recording.streamedText?.trim();
    if (streamed) return finish(needs, { ...transcribed, rawText: streamed });
    const spoken = getBaseLanguageCode(language.getEffectiveSttLanguage(settings));
    const answer = await bridge.transcribeLocalParakeet(await bytesFor(recording), {
      model,
      ...(spoken && { language: spoken }),
    });
    const rawText = textOf(answer, 'Parakeet transcription failed');
    const result = await finish(needs, { ...transcribed, rawText });
    return answer.warning ? { ...result, warning: answer.warning } : result;
  };
}

interface Transcribed {
  rawText: string;
  source: string;
  model: string;
  startedAt: number;
  recording: BatchRecording;
  dictation: Dictation;
}

async function finish(
  { languageOf }: SpeechEngineNeeds,
  { rawText, source, model, startedAt, recording, dictation }: Transcribed,
): Promise<DictationTranscriptionResult> {
  const transcribedAt = performance.now();
  const text = await languageOf(dictation).processTranscription(rawText, source);
  return {
    success: true,
    text,
    rawText,
    source,
    model,
    timings: {
      transcriptionProcessingDurationMs: Math.round(transcribedAt - startedAt),
      reasoningProcessingDurationMs: Math.round(performance.now() - transcribedAt),
    },
    ...(recording.rawWav && { decodedRawWav: true }),
  };
}

interface Fallback {
  /** As the message calls the engine that failed. */
  name: string;
  local: SpeechEngine;
  cloud: SpeechEngine;
  getSettings: SpeechEngineNeeds['getSettings'];
}

/** Hands a recording on which the local engine fails to the cloud, where the user allows it. */
export function withCloudFallback({ name, local, cloud, getSettings }: Fallback): SpeechEngine {
  return async (recording, dictation) => {
    try {
      return await local(recording, dictation);
    } catch (error) {
      const failure = toDictationFailure(error);
      if (failure.selectionEditFatal || heardNothing(failure) || dictation.isCancelled) throw failure;
      const reason = explained(failure);
      // What has a text of its own needs no engine's name before it
      const { messageKey, messageParams } = reason.messageKey
        ? reason
        : { messageKey: 'hooks.audioRecording.reasons.engineFailed', messageParams: { name, reason } };
      const first = codedError(`${name} failed: ${failure.message}`, { messageKey, messageParams });
      if (!getSettings().allowOpenAIFallback) throw first;
      try {
        return { ...(await cloud(recording, dictation)), source: 'openai-fallback' };
      } catch (fallbackError) {
        const second = toDictationFailure(fallbackError);
        if (second.selectionEditFatal) throw second;
        throw codedError(`${first.message}. OpenAI fallback also failed: ${second.message}`, {
          messageKey: 'hooks.audioRecording.reasons.fallbackFailed',
          messageParams: { first: explained(first), second: explained(second) },
        });
      }
    }
  };
}
