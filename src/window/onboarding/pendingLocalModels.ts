// Local models that were chosen while their download still ran. They may outlive the first run.
import { create } from 'zustand';
import { fieldsOf, listOf, parseJson } from '../../shared/looseJson.ts';
import { readFlag, readPreference, removePreference, writePreference } from '../preferences.ts';
import { applyLateAssistantModel, applyLateSpeechModel, giveToJobsWithoutModel } from './applyChoices.ts';
import { type PendingLocalModelSelection, parseLocalModelDraft } from './session.ts';
import type { SetupJob } from './steps.ts';

type PendingLocalModelSelections = Partial<Record<SetupJob, PendingLocalModelSelection>>;

const PENDING_KEY = 'pendingLocalModelSelectionsV1';
const WENT_ON_KEY = 'localSetupPending';

/**
 * The number itself means nothing. Each write raises it so that components which use the hook
 * below render again and read the preference anew.
 */
const useChanges = create(() => 0);

function parseSelection(stored: unknown): PendingLocalModelSelection | undefined {
  // A stored value that is no record gives no draft, and the `draft &&` below then answers
  // undefined, so a damaged entry counts as no choice.
  const draft = parseLocalModelDraft(stored);
  const { fillsGaps, standIns } = fieldsOf(stored);
  return (
    draft && {
      ...draft,
      fillsGaps: fillsGaps === true,
      standIns: listOf(standIns).flatMap((one) => parseLocalModelDraft(one) ?? []),
    }
  );
}

export function readPendingLocalModelSelections(): PendingLocalModelSelections {
  const { dictation, assistant } = fieldsOf(parseJson(readPreference(PENDING_KEY) ?? ''));
  return { dictation: parseSelection(dictation), assistant: parseSelection(assistant) };
}

export function usePendingLocalModelSelections(): PendingLocalModelSelections {
  useChanges();
  return readPendingLocalModelSelections();
}

/**
 * The default is evaluated at each call, so without an argument this looks at what is stored.
 * `write` passes in what it is about to store instead.
 */
export const hasPendingLocalModelSelections = (
  { dictation, assistant } = readPendingLocalModelSelections(),
): boolean => Boolean(dictation ?? assistant);

function write(pending: PendingLocalModelSelections): void {
  if (hasPendingLocalModelSelections(pending)) writePreference(PENDING_KEY, JSON.stringify(pending));
  else removePreference(PENDING_KEY);
  useChanges.setState((count) => count + 1, true);
}

export function setPendingLocalModelSelection(job: SetupJob, choice: PendingLocalModelSelection): void {
  const pending = readPendingLocalModelSelections();
  const { standIns = [], ...before } = pending[job] ?? choice;
  const earlier = [before, ...standIns].filter(({ modelId }) => modelId !== choice.modelId);
  write({ ...pending, [job]: { ...choice, standIns: earlier } });
}

/** With a model, only when the choice names it. Answers the choice that was removed. */
export function takePendingLocalModelSelection(
  job: SetupJob,
  modelId?: string,
): PendingLocalModelSelection | undefined {
  const { [job]: choice, ...others } = readPendingLocalModelSelections();
  // A download that ends after the user has chosen another model names the old one, and must leave
  // the newer choice in place.
  if (!choice || (modelId !== undefined && choice.modelId !== modelId)) return undefined;
  write(others);
  return choice;
}

/** The user went on, so each pending model is to be used as soon as it is there. */
export const markLocalSetupPending = (): void => writePreference(WENT_ON_KEY, true);

export const isLocalSetupPending = (): boolean => readFlag(WENT_ON_KEY);

/**
 * Without the flag, a model that is chosen later is not applied until the user goes on again.
 */
export function endLocalSetup(): void {
  removePreference(WENT_ON_KEY);
  write({});
}

export function applyPendingLocalModelSelection(job: SetupJob, modelId: string): void {
  if (!isLocalSetupPending()) return;
  const standIn = readPendingLocalModelSelections()[job]?.standIns?.find((one) => one.modelId === modelId);
  // The awaited one may take hours, or never come
  if (standIn) return void giveToJobsWithoutModel(job, standIn);
  // It is taken out before it is applied, so a second call for the same model finds nothing to do.
  const choice = takePendingLocalModelSelection(job, modelId);
  if (!choice) return;
  if (choice.fillsGaps) void giveToJobsWithoutModel(job, choice);
  else if (job === 'assistant') applyLateAssistantModel(choice);
  else applyLateSpeechModel(choice);
}
