import type { Environment } from '../../../shared/brand.ts';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { parakeetModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { baseLanguage } from '../../../shared/meetings/words/timedWords.ts';
import { WHISPER_DTW_PRESETS } from '../../../shared/meetings/words/whisperRun.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { translate } from '../../core/i18nMain.ts';
import { programName, resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import type { DiarizationManager } from '../../speakers/diarization/diarizationManager.ts';
import { clusterThresholdForDuration } from '../../speakers/diarization/diarizationPolicy.ts';
import { listLocalTranscriptionModels } from '../../speech/localTranscriptionModels.ts';
import { getCacheRoot } from '../../speech/models/modelDirectories.ts';
import { buildParakeetWsArgs } from '../../speech/sherpa/parakeetWsArgs.ts';
import { getWsBinaryPath } from '../../speech/sherpa/parakeetWsServer.ts';
import { findBundledServer } from '../../speech/whisper/whisperServerPrograms.ts';
import {
  type BuiltInHelper,
  engineThreads,
  type ModelStore,
  sherpaThreads,
  type TranscriptionEngineDeps,
} from './engineDeps.ts';
import { FLUID_LABELS, listLocalEngines } from './engineLists.ts';

/** The best first, for hours of talk on a processor. */
const RANKING = [
  'nvidia:parakeet-tdt-0.6b-v3',
  'nvidia:parakeet-unified-en-0.6b',
  'nvidia:selvara-v0.1.0',
  'whisper:turbo',
  'whisper:large',
  'whisper:medium',
  'nvidia:nemotron-3.5-asr-streaming-0.6b',
  'nvidia:nemotron-speech-streaming-en-0.6b',
  'whisper:small',
  'whisper:base',
  'whisper:tiny',
];

const OWN_DIARIZER_LABEL = 'pyannote 3.0 (sherpa-onnx)';

export interface EngineSources extends ServerProcessNeeds {
  whisper: ModelStore;
  parakeet: ModelStore;
  diarization: Pick<DiarizationManager, 'getFluidBinaryPath' | 'models'>;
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
  const fluid = path && { path, ...FLUID_LABELS, wordOptions: () => [], speakerOptions: () => [] };
  return {
    ...sources,
    binaries,
    helper: fluid || ownHelper({ ...sources, binaries }),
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
  const dictatedWith = listLocalTranscriptionModels(deps, environment).find((row) => row.default)?.model;
  const knowsLanguage = ({ provider, model }: ReprocessEngine) =>
    provider === 'whisper' ||
    (language ? parakeetModels[model]?.supportedLanguages.includes(language) : model === dictatedWith);
  const usable = listLocalEngines(deps).filter((engine) => !engine.unavailableReason);
  const ranked = RANKING.flatMap((id) => usable.find((engine) => engine.id === id) ?? []);
  return ranked.find(knowsLanguage) ?? (language ? null : (ranked[0] ?? null));
}

/** Our own program, with what the user has downloaded. Without models it counts as missing. */
function ownHelper(deps: EngineSources & LocalDeps): BuiltInHelper | null {
  const { environment = process.env } = deps;
  const path = resolveBinaryPath(programName('meeting-pass-helper'));
  const speakerModels = deps.diarization.models;
  const usualLanguage = baseLanguage(environment.DICTATION_LANGUAGE);
  const usual =
    path && speakerModels.isModelDownloaded() && bestSpeechModel(deps, usualLanguage, environment);
  if (!usual) return null;
  return {
    path,
    engineLabel: translate('notes.reprocess.builtIn', { model: usual.label }),
    diarizerLabel: OWN_DIARIZER_LABEL,
    wordOptions: (asked) => {
      const language = asked ?? usualLanguage;
      const engine = bestSpeechModel(deps, language, environment) ?? usual;
      return [...(language ? ['--language', language] : []), ...modelOptions(engine, deps)];
    },
    speakerOptions: (seconds) => [
      `--segmentation-model=${speakerModels.pathOf('segmentation')}`,
      `--embedding-model=${speakerModels.pathOf('embedding')}`,
      `--threshold=${clusterThresholdForDuration(seconds)}`,
    ],
  };
}

function modelOptions(
  { provider, model }: ReprocessEngine,
  { whisper, parakeet, binaries }: LocalDeps,
): string[] {
  if (provider === 'whisper') {
    return [
      `--whisper-server=${binaries.whisperServer}`,
      `--whisper-model=${whisper.getModelPath(model)}`,
      `--dtw=${WHISPER_DTW_PRESETS.get(model)}`,
      `--num-threads=${engineThreads()}`,
    ];
  }
  const served = { id: model, folder: parakeet.getModelPath(model), language: null };
  const streaming = isOnlineParakeetModel(model) ? ['--streaming'] : [];
  return [...buildParakeetWsArgs(served, { port: 0, threads: sherpaThreads() }), ...streaming];
}
