/*
 * Builds one state object and hands it to both the reasoning part and the work queue, so that a
 * change made by either is seen by the other. Each call of `languageOf` makes a new
 * `DictationLanguage` for the dictation it is given.
 */
import type { RecordingSettings } from '../recordingSettings.ts';
import type { Dictation } from './dictation.ts';
import { DictationLanguage, type TextRules } from './dictationLanguage.ts';
import { DictationWork } from './dictationWork.ts';
import { createEngineState } from './engineState.ts';
import type { EngineCore, ReasoningPart } from './parts.ts';

export interface EngineCoreNeeds {
  getSettings: () => RecordingSettings;
  textRules: TextRules;
  createReasoning: (core: Pick<EngineCore, 'state'>) => ReasoningPart;
}

/** What the way from a sound to its text has in common, wherever the sound comes from. */
export function createEngineCore({ getSettings, textRules, createReasoning }: EngineCoreNeeds): EngineCore {
  const state = createEngineState();
  const reasoning = createReasoning({ state });
  const languageOf = (dictation: Dictation) =>
    new DictationLanguage({
      dictation,
      getSettings,
      rules: textRules,
      // Called through an arrow so that `reasoning` stays the receiver; passed bare, the method
      // would lose its `this`.
      processTranscriptionCore: (...spoken) => reasoning.processTranscriptionCore(...spoken),
    });
  return { state, work: new DictationWork(state), languageOf, reasoning };
}
