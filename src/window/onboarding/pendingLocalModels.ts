// Local models that were chosen while their download still ran. They may outlive the first run.
import { create } from 'zustand';
import { fieldsOf, parseJson } from '../../shared/looseJson.ts';
import { readFlag, readPreference, removePreference, writePreference } from '../preferences.ts';
import { applyLateAssistantModel, applySpeechChoiceToAllScopes, selectLocalModel } from './applyChoices.ts';
import { type LocalModelChoice, parseLocalModelChoice } from './session.ts';
import type { SetupJob } from './steps.ts';

export type PendingLocalModels = Partial<Record<SetupJob, LocalModelChoice>>;

const PENDING_KEY = 'pendingLocalModelSelectionsV1';
const WENT_ON_KEY = 'localSetupPending';

const useChanges = create(() => 0);

export function readPendingLocalModels(): PendingLocalModels {
  const { dictation, assistant } = fieldsOf(parseJson(readPreference(PENDING_KEY) ?? ''));
  return { dictation: parseLocalModelChoice(dictation), assistant: parseLocalModelChoice(assistant) };
}

export function usePendingLocalModels(): PendingLocalModels {
  useChanges();
  return readPendingLocalModels();
}

export const hasPendingLocalModels = ({ dictation, assistant } = readPendingLocalModels()): boolean =>
  Boolean(dictation ?? assistant);

function write(pending: PendingLocalModels): void {
  if (hasPendingLocalModels(pending)) writePreference(PENDING_KEY, JSON.stringify(pending));
  else removePreference(PENDING_KEY);
  useChanges.setState((count) => count + 1, true);
}

export const setPendingLocalModel = (job: SetupJob, choice: LocalModelChoice): void =>
  write({ ...readPendingLocalModels(), [job]: choice });

/** With a model, only when the choice names it. Answers the choice that was removed. */
export function takePendingLocalModel(job: SetupJob, modelId?: string): LocalModelChoice | undefined {
  const { [job]: choice, ...others } = readPendingLocalModels();
  if (!choice || (modelId !== undefined && choice.modelId !== modelId)) return undefined;
  write(others);
  return choice;
}

/** The user went on, so each pending model is to be used as soon as it is there. */
export const markLocalSetupPending = (): void => writePreference(WENT_ON_KEY, true);

export const isLocalSetupPending = (): boolean => readFlag(WENT_ON_KEY);

export function endLocalSetup(): void {
  removePreference(WENT_ON_KEY);
  write({});
}

export function applyPendingLocalModel(job: SetupJob, modelId: string): void {
  const choice = isLocalSetupPending() && takePendingLocalModel(job, modelId);
  if (!choice) return;
  if (job === 'assistant') applyLateAssistantModel(choice);
  else {
    selectLocalModel(job, choice);
    applySpeechChoiceToAllScopes('local');
  }
}
