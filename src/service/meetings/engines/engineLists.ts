/*
 * Builds the rows that describe which engines can transcribe a meeting again and which can tell
 * its speakers apart. Each row carries an id of the form provider:model and, where the engine
 * cannot run, an unavailableReason. listReprocessEngines joins the built-in row, the Qwen rows and
 * the rows of listLocalEngines, in that order. gatherEngineDeps.ts takes the local rows alone to
 * choose a model, so a changed reason there also changes which model the built-in engine runs.
 */
import type {
  DiarizationEngine,
  ReprocessEngine,
  ReprocessEngineUnavailableReason,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { parakeetModels, whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { translate } from '../../core/i18nMain.ts';
import {
  type LocalTranscriptionModel,
  listLocalTranscriptionModels,
} from '../../speech/localTranscriptionModels.ts';
import { smallRecogniserFolder } from '../../speech/models/modelDirectories.ts';
import type { TranscriptionEngineDeps } from './engineDeps.ts';
import { isQwenModelDownloaded, QWEN_MODELS } from './qwenModels.ts';

export const FLUID_LABELS = {
  engineLabel: 'Parakeet Unified EN 0.6B (FluidAudio)',
  diarizerLabel: 'pyannote community-1 (FluidAudio)',
};

/**
 * Cuts at the first colon, so a model name may hold further colons. An id without one comes back
 * whole, as indexOf gives -1 and the slice then starts at 0.
 */
const modelOf = (id: string) => id.slice(id.indexOf(':') + 1);

/** The first of these that holds. */
function unavailable<Reason extends ReprocessEngineUnavailableReason>(...checks: Array<[boolean, Reason]>) {
  // The order of the checks decides: a Qwen model that lacks both helper and download reports
  // 'helper-missing'. Where no check holds the result is undefined, which spreads into a row as no
  // key at all.
  const reason = checks.find(([holds]) => holds)?.[1];
  return reason && { unavailableReason: reason };
}

export const sherpaServerFor = (
  model: string,
  { binaries }: Pick<TranscriptionEngineDeps, 'binaries'>,
): string | null => (isOnlineParakeetModel(model) ? binaries.sherpaOnline : binaries.sherpaOffline);

function registryLabel(provider: LocalTranscriptionModel['provider'], model: string, downloaded: boolean) {
  if (provider !== 'whisper') return { label: parakeetModels[model]?.name ?? model };
  // While that folder exists, every downloaded Whisper model shows this one label, whatever its
  // name; those not downloaded keep their own.
  if (downloaded && smallRecogniserFolder())
    return { label: translate('settingsView.models.smallRecogniser'), standIn: true };
  return { label: `Whisper ${whisperModels[model]?.name ?? model}` };
}

/** Every engine that could transcribe a meeting again, and why not where it cannot. The built-in one is first. */
export function listReprocessEngines(deps: TranscriptionEngineDeps): ReprocessEngine[] {
  const { helper, missingLabels = FLUID_LABELS, qwenHelperPath, qwenCacheDir } = deps;
  // Without a helper the row stays in the list, with the labels for a missing one, and has no
  // 'runs' key.
  const builtIn: ReprocessEngine = {
    id: FLUID_ENGINE_ID,
    provider: 'fluid',
    model: modelOf(FLUID_ENGINE_ID),
    label: (helper ?? missingLabels).engineLabel,
    downloaded: !!helper,
    wordTimings: true,
    ...(helper && { runs: helper.modelFor(null) }),
    ...unavailable([!helper, 'helper-missing']),
  };
  const qwen = [...QWEN_MODELS].map(([model, { label, downloadBytes }]): ReprocessEngine => {
    const downloaded = isQwenModelDownloaded(model, qwenCacheDir);
    const reason = unavailable([!qwenHelperPath, 'helper-missing'], [!downloaded, 'not-downloaded']);
    return {
      id: `qwen:${model}`,
      provider: 'qwen',
      model,
      label,
      downloaded,
      wordTimings: true,
      downloadBytes,
      ...reason,
    };
  });
  return [builtIn, ...qwen, ...listLocalEngines(deps)];
}

export function listLocalEngines(
  deps: Pick<TranscriptionEngineDeps, 'whisper' | 'parakeet' | 'binaries'>,
): ReprocessEngine[] {
  return listLocalTranscriptionModels(deps).map(({ provider, model, downloaded }) => {
    // Checked first below, because neither a server nor a download would give such a provider word
    // times.
    const wordTimings = provider === 'whisper' || provider === 'nvidia';
    const server = provider === 'whisper' ? deps.binaries.whisperServer : sherpaServerFor(model, deps);
    return {
      id: `${provider}:${model}`,
      provider,
      model,
      ...registryLabel(provider, model, downloaded),
      downloaded,
      wordTimings,
      ...unavailable(
        [!wordTimings, 'no-word-timings'],
        [!server, 'engine-missing'],
        [!downloaded, 'not-downloaded'],
      ),
    };
  });
}

/**
 * Needs two things, checked in turn: the helper, then its diarizer. A helper whose diarizer is
 * null therefore reads 'not-downloaded', not 'helper-missing'.
 */
export const listDiarizationEngines = ({
  helper,
  missingLabels = FLUID_LABELS,
}: TranscriptionEngineDeps): DiarizationEngine[] => [
  {
    id: FLUID_DIARIZER_ID,
    provider: 'fluid',
    model: modelOf(FLUID_DIARIZER_ID),
    label: (helper ?? missingLabels).diarizerLabel,
    downloaded: !!helper?.diarizer,
    maxSpeakers: null,
    ...unavailable([!helper, 'helper-missing'], [!helper?.diarizer, 'not-downloaded']),
  },
];
