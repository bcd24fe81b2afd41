/*
 * Collects the programs, models and labels that the engines need, and chooses the speech model
 * behind the built-in engine. gatherEngineDeps takes the Fluid program where there is one and
 * otherwise lets ownHelper assemble a helper from downloaded models. ownHelper relies on
 * bestSpeechModel, which filters the rows of listLocalEngines, sorts them by ENGINE_RANKING and
 * then looks at the language.
 */
import type { Environment } from '../../../shared/brand.ts';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { parakeetModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { baseLanguage } from '../../../shared/meetings/words/timedWords.ts';
import { translate } from '../../core/i18nMain.ts';
import { resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import type { DiarizationManager } from '../../speakers/diarization/diarizationManager.ts';
import { MACOS_DIARIZER, OPEN_DIARIZER, openDiarizerArgs } from '../../speakers/diarization/diarizers.ts';
import { listLocalTranscriptionModels } from '../../speech/localTranscriptionModels.ts';
import { getCacheRoot } from '../../speech/models/modelDirectories.ts';
import { getWsBinaryPath } from '../../speech/sherpa/parakeetWsServer.ts';
import { findBundledServer } from '../../speech/whisper/whisperServerPrograms.ts';
import type { BuiltInHelper, ModelStore, TranscriptionEngineDeps } from './engineDeps.ts';
import { FLUID_LABELS, listLocalEngines } from './engineLists.ts';
import { ENGINE_RANKING } from './engineRanking.ts';

const OWN_DIARIZER_LABEL = 'pyannote 3.0 (sherpa-onnx)';

export interface EngineSources extends ServerProcessNeeds, Pick<TranscriptionEngineDeps, 'dictation'> {
  whisper: ModelStore;
  parakeet: ModelStore;
  diarization: Pick<DiarizationManager, 'getBinaryPath' | 'getFluidBinaryPath' | 'models'>;
  platform?: NodeJS.Platform;
  arch?: NodeJS.Architecture;
  environment?: Environment;
}

type LocalDeps = Pick<TranscriptionEngineDeps, 'whisper' | 'parakeet' | 'binaries'>;

export function gatherEngineDeps(sources: EngineSources): TranscriptionEngineDeps {
  const { platform = process.platform, arch = process.arch } = sources;
  const binaries = {
    whisperServer: findBundledServer(),
    sherpaOffline: getWsBinaryPath('offline'),
    sherpaOnline: getWsBinaryPath('online'),
  };
  const path = sources.diarization.getFluidBinaryPath();
  // One program does both jobs here, so the diarizer counts as present as soon as the path is
  // known, and modelFor gives the same id for every language.
  const fluid: BuiltInHelper | null =
    path === null
      ? null
      : {
          path,
          ...FLUID_LABELS,
          modelFor: () => FLUID_ENGINE_ID,
          usualLanguage: null,
          diarizer: {
            program: path,
            // A count of 2 adds '--num-speakers 2'; null, undefined and 0 leave the option out.
            argsFor: (wav, count) => ['--input', wav, ...(count ? ['--num-speakers', String(count)] : [])],
            parse: MACOS_DIARIZER.parse,
          },
        };
  // The sources come first so that the fields below win over any of the same name.
  return {
    ...sources,
    binaries,
    helper: fluid ?? ownHelper({ ...sources, binaries }),
    missingLabels: {
      engineLabel: translate('notes.reprocess.builtInWithoutModels'),
      diarizerLabel: OWN_DIARIZER_LABEL,
    },
    qwenHelperPath: platform === 'darwin' && arch === 'arm64' ? resolveBinaryPath('macos-qwen-asr') : null,
    qwenCacheDir: getCacheRoot(),
  };
}

/**
 * A model that does not know the meeting's language would replace a good transcript with nonsense. Whisper knows them
 * all; where the language is open, of the others only the one that the user dictates with is trusted.
 */
export function bestSpeechModel(
  deps: LocalDeps,
  language: string | null,
  environment: Environment,
): ReprocessEngine | null {
  // The row marked as default under this environment, or undefined, which then matches no model.
  const dictatedWith = listLocalTranscriptionModels(deps, environment).find((row) => row.default)?.model;
  const knowsLanguage = ({ provider, model }: ReprocessEngine) =>
    provider === 'whisper' ||
    (language ? parakeetModels[model]?.supportedLanguages.includes(language) : model === dictatedWith);
  const usable = listLocalEngines(deps).filter((engine) => !engine.unavailableReason);
  // Walks the ranking, not the usable engines, so the result is in ranked order and an engine that
  // the ranking does not name can never be chosen.
  const ranked = ENGINE_RANKING.flatMap((id) => usable.find((engine) => engine.id === id) ?? []);
  // With Parakeet v3 and Whisper tiny, an open language and neither dictated with, Parakeet ranks
  // first but is passed over for tiny. If no model qualifies, a known language gives null, while
  // an open one still gets the highest ranked.
  return ranked.find(knowsLanguage) ?? (language ? null : (ranked[0] ?? null));
}

/** What the user has downloaded. Without a speech model it counts as missing. */
function ownHelper(deps: EngineSources & LocalDeps): BuiltInHelper | null {
  // The language of the user's dictations stands in wherever a meeting's own is not known.
  const { environment = process.env, diarization } = deps;
  const usualLanguage = baseLanguage(environment.DICTATION_LANGUAGE);
  const usual = bestSpeechModel(deps, usualLanguage, environment);
  if (!usual) return null;
  const program = diarization.getBinaryPath();
  return {
    engineLabel: translate('notes.reprocess.builtIn', { model: usual.label }),
    diarizerLabel: OWN_DIARIZER_LABEL,
    // Chosen anew for each language asked about. If no usable model knows it, the usual model runs
    // after all, so an id is always returned.
    modelFor: (language) => (bestSpeechModel(deps, language ?? usualLanguage, environment) ?? usual).id,
    usualLanguage,
    diarizer:
      program && diarization.models.isModelDownloaded()
        ? {
            program,
            argsFor: (wavPath, numSpeakers) =>
              openDiarizerArgs(diarization.models, { wavPath, numSpeakers: numSpeakers ?? undefined }),
            parse: OPEN_DIARIZER.parse,
          }
        : null,
  };
}
