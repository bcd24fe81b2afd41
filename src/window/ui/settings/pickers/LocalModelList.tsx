/*
 * Lists the models that can run on this computer for one job, with their downloads, and moves the
 * job to the chosen one. `useCatalogChoices` and, for uploads, `useUploadEngineChoices` turn their
 * different sources into the common `LocalChoice`, so the list and its footer need not know which
 * kind a row is. Selecting a row only marks it; the settings change when the footer's action calls
 * `use`. For a model that is not here yet, `usePendingChoice` keeps its key until the row reports
 * it as installed, and calls `use` then.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { useModelsForIdleJobs } from '../../../onboarding/useModelsForIdleJobs.ts';
import {
  type SettingsFields,
  selectResolvedLLMConfig,
  speechChoicesOf,
  speechRoute,
  useSettingsStore,
} from '../../../settings/index.ts';
import { isSpeechJob, type JobTag, type ModelJob } from '../../../settings/jobs/jobs.ts';
import {
  downloadedModelKey,
  modelDescriptionLine,
  modelsInUseByJob,
} from '../../../settings/jobs/modelsInUse.ts';
import { currentPickerMode, selectLocalScopeModel } from '../../../settings/jobs/pickerModes.ts';
import {
  engineLabel,
  isEngineDownloadable,
  isEngineLeftOut,
  postMeetingEngineStatus,
} from '../../../settings/jobs/postMeetingEngines.ts';
import {
  setJobLocalSpeechModel,
  setUploadEngine,
  speechFamilyOf,
} from '../../../settings/jobs/speechRoutes.ts';
import { explainFailure } from '../../../settings/models/downloadFailure.ts';
import { useLocalEngines } from '../../../settings/models/localEngines.ts';
import {
  LOCAL_LLM_ORDER,
  type LocalModelOption,
  RECOMMENDED_SPEECH_MODELS,
  RECOMMENDED_WHISPER_MODELS,
} from '../../../settings/models/modelCatalogs.ts';
import { sizeOrFallback } from '../../../settings/models/modelSizes.ts';
import { localModelKey, useInstalledModels } from '../../../settings/models/useInstalledModels.ts';
import { usePostMeetingEngines } from '../../../settings/models/usePostMeetingEngines.ts';
import { runningPercent } from '../../../settings/models/useQwenAsrDownloads.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { TextLink, WarningText } from '../../kit/texts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  EngineDownloadControl,
  InUseBadge,
  ModelDownloadControl,
  PickerOptionRow,
  PickerOptions,
} from './localModelRows.tsx';
import { doneAction, type PickerAction, PickerFooter, pickModelAction } from './PickerFooter.tsx';

type LocalJob = Exclude<ModelJob, 'postMeeting'>;

/** One row of the list: a model of a catalogue or, for uploads, an engine. */
interface LocalChoice {
  /**
   * Has to be built like the result of `currentModelKey`, because the two are compared to find the
   * row in use. It also ties a pending download to its row.
   */
  key: string;
  logo: string;
  name: string;
  size: string;
  description: string;
  isInstalled: boolean;
  isDownloading: boolean;
  /**
   * The row can't be used and can't be fetched either. A model that merely awaits its download is
   * not disabled.
   */
  disabled: boolean;
  /** It is shown before the user asks for all. */
  isFeatured: boolean;
  /**
   * `onStart` lets the control report that a download was started from the row itself; the list
   * then selects that row.
   */
  control(onStart: () => void): ReactNode;
  /** Null where no download is offered. Answers whether the model is on its way or has arrived. */
  download: (() => Promise<boolean>) | null;
  use(): void;
}

/** The job's local model, by its key. A speech job remembers one also while it runs elsewhere. */
function currentModelKey(state: SettingsFields, job: LocalJob): string | null {
  // The mode is overridden with `local` before the route is worked out, so a speech job that now
  // runs elsewhere still yields its remembered local model. Other jobs have no such memory here
  // and give null unless their mode is local.
  if (isSpeechJob(job)) {
    const { provider, model } = speechRoute({ ...speechChoicesOf(state, job), transcriptionMode: 'local' });
    return downloadedModelKey(provider, model);
  }
  const { mode, model } = selectResolvedLLMConfig(state, job);
  return mode === 'local' ? downloadedModelKey('llm', model) : null;
}

function useCatalogChoices(job: LocalJob, jobTag?: JobTag): { choices: LocalChoice[]; loaded: boolean } {
  const { t } = useTranslation();
  const installed = useInstalledModels(useSettingsNavigation().alert);
  // Whoever has closed the sheet before a model arrives had none to go on with
  const models = useModelsForIdleJobs(isSpeechJob(job) ? 'dictation' : 'assistant', installed);
  // Maps each model key to the jobs that use it, from which the description line of a row is made.
  const usedBy = modelsInUseByJob(useSettingsStore(), useLocalEngines().engines);
  const recommendedSpeech = models.parakeetUnsupported
    ? RECOMMENDED_WHISPER_MODELS
    : RECOMMENDED_SPEECH_MODELS;
  const [catalog, recommended] = isSpeechJob(job)
    ? [models.speechCatalog, recommendedSpeech]
    : [models.llmCatalog, LOCAL_LLM_ORDER];

  // Turns the arrival callback into an answer. A download that ends without calling it gives
  // `false`, which tells `usePendingChoice` to stop waiting.
  async function download(model: LocalModelOption): Promise<boolean> {
    let hasArrived = false;
    await models.download(model, () => {
      hasArrived = true;
    });
    return hasArrived;
  }

  const choices = catalog.map((model): LocalChoice => {
    const key = localModelKey(model);
    const isInstalled = models.isInstalled(model);
    const isDownloading = models.activity(model) !== null;
    // The job whose sheet this is gets left out, since its own use is shown by a badge. Without
    // `jobTag` nothing is filtered.
    const others = (usedBy.get(key) ?? []).filter((tag) => tag !== jobTag);
    return {
      key,
      logo: model.logo,
      name: model.name,
      size: model.size,
      description: modelDescriptionLine(model, isInstalled, others, t),
      isInstalled,
      isDownloading,
      disabled: !isInstalled && !model.isOffered,
      isFeatured: isInstalled || isDownloading || recommended.includes(model.id),
      control: (onStart) => <ModelDownloadControl model={model} models={models} onStart={onStart} />,
      download: model.isOffered ? () => download(model) : null,
      // Speech jobs store a model family with the id, the others the maker with the id.
      use: () =>
        isSpeechJob(job)
          ? setJobLocalSpeechModel(job, speechFamilyOf(model), model.id)
          : selectLocalScopeModel(job, model.maker, model.id),
    };
  });
  return { choices, loaded: models.loaded };
}

/**
 * Hooks may not be called conditionally, so this one runs for every job and `isOffered` empties
 * the list for all but uploads.
 */
function useUploadEngineChoices(isOffered: boolean): LocalChoice[] {
  const { t } = useTranslation();
  const list = usePostMeetingEngines();

  // A failed download comes first, because the engine is then still `not-downloaded` and the plain
  // text would hide the error.
  function describe(engine: ReprocessEngine): string {
    const error = list.downloads[engine.model]?.error;
    if (error !== undefined) return explainFailure({ error }).description;
    return engine.unavailableReason === 'not-downloaded'
      ? t('notes.reprocess.unavailable.notDownloaded')
      : postMeetingEngineStatus(engine, t);
  }

  // Until the engines are known the list is empty. An engine counts as installed if it is
  // downloaded and nothing else stands in its way; with `not-downloaded` as its reason it stays
  // selectable, while any other reason disables it.
  return (list.engines ?? [])
    .filter((engine) => isOffered && engine.provider === 'qwen' && !isEngineLeftOut(engine))
    .map((engine) => ({
      key: engine.id,
      logo: 'qwen',
      name: engineLabel(engine.id, list.engines),
      size: sizeOrFallback(engine.downloadBytes),
      description: describe(engine),
      isInstalled: engine.downloaded && !engine.unavailableReason,
      isDownloading: runningPercent(list.downloads, engine.model) !== null,
      disabled: engine.unavailableReason !== undefined && engine.unavailableReason !== 'not-downloaded',
      isFeatured: true,
      control: (onStart) => <EngineDownloadControl engine={engine} engines={list} onStart={onStart} />,
      download: isEngineDownloadable(engine) ? () => list.startDownload(engine.model) : null,
      use: () => setUploadEngine(engine.id),
    }));
}

/** "Download and use": the job moves to the model when it has arrived, if the sheet is still open then. */
function usePendingChoice(choices: readonly LocalChoice[]) {
  // There is room for one key, so asking for a second model replaces the first. The first download
  // goes on, but the job will not move to it.
  const [pendingKey, setPendingKey] = useState<string | null>(null);
  // Arrival is read from the rows and not from the promise, which may already answer `true` while
  // the model is still on its way.
  const arrived = choices.find(({ key, isInstalled }) => key === pendingKey && isInstalled);

  // `choices` is rebuilt on each render, so `arrived` is a new object each time and the effect
  // would run again. Clearing the key first makes `use` happen once. After the sheet has closed,
  // the effect no longer runs and the job stays where it was.
  useEffect(() => {
    if (!arrived) return;
    setPendingKey(null);
    arrived.use();
  }, [arrived]);

  // The key is set before the download starts, so that an early arrival is not missed. A failure
  // clears just its own key: if A fails after the user has asked for B, B stays pending. Without a
  // download the key is cleared at once.
  async function downloadAndUse({ key, download }: LocalChoice): Promise<void> {
    setPendingKey(key);
    if (!(await download?.())) setPendingKey((pending) => (pending === key ? null : pending));
  }

  return downloadAndUse;
}

function PreparingNote() {
  const { t } = useTranslation();
  const { answer: server } = useServiceAnswer(bridge.llamaServerStatus);
  return server?.preparing && <WarningText>{t('settingsView.picker.preparing')}</WarningText>;
}

interface LocalModelListProps {
  job: LocalJob;
  /** Left out where a row says what else uses its model. */
  jobTag?: JobTag;
  onClose(): void;
  onOpenLibrary(): void;
}

export function LocalModelList({ job, jobTag, onClose, onOpenLibrary }: LocalModelListProps) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const currentKey = currentModelKey(state, job);
  // The rows keep their places while the sheet is open, also when the job moves to another of them.
  const [firstKey] = useState(currentKey);
  // Starts at the job's present model and from then on follows the user's clicks, not the
  // settings.
  const [selectedKey, select] = useState(currentKey);
  const [showsAll, setShowsAll] = useState(false);
  const catalog = useCatalogChoices(job, jobTag);
  const engines = useUploadEngineChoices(job === 'upload');
  // Engines come first, then the catalogue with the model that was current at opening moved to its
  // top. The sort is stable, so the rest keep their order: a, b, c with `firstKey` c becomes c, a,
  // b.
  const choices = [
    ...engines,
    ...catalog.choices.toSorted(
      (one, other) => Number(other.key === firstKey) - Number(one.key === firstKey),
    ),
    // What can't be had here is only named where it was chosen before
  ].filter(({ key, disabled }) => !disabled || key === firstKey);
  const downloadAndUse = usePendingChoice(choices);
  // The short list holds the featured rows and the one that was current at opening, so the
  // starting choice is visible even if it is not featured.
  const shown = choices.filter(({ key, isFeatured }) => showsAll || isFeatured || key === firstKey);
  // The key alone is not enough, since a speech job keeps its local model while it runs elsewhere.
  // The mode must be local and the model must be present too.
  const isInUse = ({ key, isInstalled }: LocalChoice) =>
    isInstalled && key === currentKey && currentPickerMode(state, job) === 'local';

  // The order of the tests matters: a row in use is also installed, and would otherwise be offered
  // for use again. Until the catalogue has loaded, the footer asks for a choice even if a key is
  // already selected.
  function actionFor(choice: LocalChoice | undefined): PickerAction {
    if (!choice || !catalog.loaded) return pickModelAction(t);
    if (isInUse(choice)) return doneAction(t);
    if (choice.isInstalled)
      return { label: t('settingsView.picker.use', { model: choice.name }), apply: choice.use };
    // Has no `apply`, as there is nothing to start a second time.
    if (choice.isDownloading) return { label: t('settingsView.picker.downloading') };
    // `staysOpen` keeps the sheet mounted, which the pending choice needs to move the job on
    // arrival. `apply` is `false` where no download is offered.
    return {
      label: t('settingsView.picker.downloadAndUse'),
      apply: choice.download !== null && (() => downloadAndUse(choice)),
      staysOpen: true,
    };
  }

  // The link on the left first reveals the hidden rows. Once all are shown, or none were hidden,
  // it leads to the library instead.
  return (
    <>
      {!isSpeechJob(job) && <PreparingNote />}
      {catalog.loaded && (
        <PickerOptions>
          {shown.map((choice) => (
            <PickerOptionRow
              key={choice.key}
              logo={choice.logo}
              name={choice.name}
              size={choice.size}
              selected={choice.key === selectedKey}
              disabled={choice.disabled}
              onSelect={() => select(choice.key)}
              trailing={isInUse(choice) ? <InUseBadge /> : choice.control(() => select(choice.key))}
            >
              {choice.description}
            </PickerOptionRow>
          ))}
        </PickerOptions>
      )}
      <PickerFooter
        primary={actionFor(choices.find(({ key }) => key === selectedKey))}
        onClose={onClose}
        left={
          shown.length < choices.length ? (
            <TextLink onClick={() => setShowsAll(true)}>{t('settingsView.picker.allModels')}</TextLink>
          ) : (
            <TextLink onClick={onOpenLibrary}>{t('settingsView.picker.openLibrary')}</TextLink>
          )
        }
      />
    </>
  );
}
