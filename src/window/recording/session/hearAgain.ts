import type { TranscriptionItem } from '../../../shared/bridge/history.ts';
import { codedError } from '../../../shared/codedError.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings } from '../../settings/index.ts';
import * as textRules from '../../text/index.ts';
import { createEngineCore } from '../engine/createEngineCore.ts';
import { Dictation } from '../engine/dictation.ts';
import { openKeptRecording } from '../history/keptRecording.ts';
import { createLazyReasoning } from '../reasoning/lazyReasoning.ts';
import { ChosenEngine } from '../transcription/chosenEngine.ts';
import { createLazyCloudEngine } from '../transcription/lazyCloudEngine.ts';
import type { DictationTranscriptionResult } from '../types.ts';

const outside = { bridge, getSettings, logger };

export interface HeardAgain extends DictationTranscriptionResult {
  /** It was to be translated, and stands in the spoken language. */
  isUntranslated: boolean;
}

/** The text of a kept recording, made by today's settings as that of a new dictation is. Fails where nothing is heard. */
export async function hearAgain(
  sound: Uint8Array<ArrayBuffer>,
  item: TranscriptionItem,
): Promise<HeardAgain> {
  const core = createEngineCore({ getSettings, textRules, createReasoning: createLazyReasoning });
  let isUntranslated = false;
  core.state.callbacks.onTranslationFallback = () => {
    isUntranslated = true;
  };
  const engine = new ChosenEngine({
    ...outside,
    languageOf: core.languageOf,
    cloud: createLazyCloudEngine(core, { hearLive: bridge.hearRecordingLive }),
  });
  const translationRequested = item.route_kind === 'translation';
  const dictation = new Dictation({ translationRequested, isHeardAgain: true }, outside);
  const recording = await openKeptRecording(sound, item, () => engine.listenAlong(dictation));
  const heard = await engine.transcribe(recording, dictation);
  if (heard.text === '') throw codedError(NOTHING_HEARD.message, NOTHING_HEARD);
  const text = textRules.expandSnippets(heard.text, getSettings().snippets);
  return { ...heard, ...dictation.takePendingResultExtras(), text, isUntranslated };
}
