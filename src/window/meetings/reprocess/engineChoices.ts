/*
 * Turns the lists of engines and diarizers into what the choice of one needs: labels, menu entries
 * with the reason why one is disabled, and the entry to start with. isReprocessEngineUsable
 * decides both for the menu and for the pick, so an engine that is disabled in the menu is not
 * preselected. The functions keep no state; they work on their arguments and on fixed tables of
 * names and text keys.
 */
import type { DiarizationEngine, ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { parakeetModels, whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import type { Translate } from '../../../shared/translate.ts';

/** One entry of the menu of engines. */
export interface ReprocessEngineOption {
  id: string;
  label: string;
  disabled: boolean;
  /** The note's words come from it. */
  current: boolean;
  /** Why it cannot be picked. */
  reason: string | null;
}

/**
 * Keyed by the whole engine id, provider and model, as in whisper:base for Whisper Base.
 */
const LABELS = new Map([
  ...Object.entries(whisperModels).map(([id, { name }]) => [`whisper:${id}`, `Whisper ${name}`] as const),
  ['qwen:qwen3-asr-1.7b', 'Qwen3-ASR 1.7B'],
  ['qwen:qwen3-asr-0.6b', 'Qwen3-ASR 0.6B'],
]);

const UNAVAILABLE_KEYS = {
  'not-downloaded': 'notes.reprocess.unavailable.notDownloaded',
  'no-word-timings': 'notes.reprocess.unavailable.noWordTimings',
  'helper-missing': 'notes.reprocess.unavailable.notInstalled',
  'engine-missing': 'notes.reprocess.unavailable.notInstalled',
} as const;

export function reprocessEngineLabel(
  engineId: string | null | undefined,
  engines: readonly ReprocessEngine[] = [],
): string | null {
  if (!engineId) return null;
  const listed = engines.find(({ id }) => id === engineId);
  const known = listed?.standIn ? listed.label : (LABELS.get(engineId) ?? listed?.label);
  if (known) return known;
  // For an id without a label: whisper:large-v2 becomes "Whisper large-v2", a parakeet model gets
  // its name from the registry, and plain, having no colon, stays as it is.
  const colon = engineId.indexOf(':');
  const model = colon > 0 ? engineId.slice(colon + 1) : engineId;
  if (engineId.startsWith('whisper:')) return `Whisper ${model}`;
  // Object.hasOwn keeps out inherited members: a model called constructor would otherwise be
  // labelled "Object".
  return (Object.hasOwn(parakeetModels, model) && parakeetModels[model]?.name) || model;
}

export const isReprocessEngineUsable = (engine: ReprocessEngine): boolean =>
  !engine.unavailableReason && engine.downloaded && engine.wordTimings;

export const isDiarizerUsable = (diarizer: DiarizationEngine): boolean =>
  !diarizer.unavailableReason && diarizer.downloaded;

/** Those that can be fetched right where they are picked. */
export const downloadableReprocessEngines = (engines: readonly ReprocessEngine[]): ReprocessEngine[] =>
  engines.filter(
    (engine) => engine.downloadBytes && !engine.downloaded && engine.unavailableReason === 'not-downloaded',
  );

export function reprocessEngineUnavailableKey(engine: ReprocessEngine): string | null {
  if (isReprocessEngineUsable(engine)) return null;
  // The built-in engine runs on whichever speech model has been downloaded.
  if (engine.provider === 'fluid') return 'notes.reprocess.unavailable.noSpeechModel';
  // Without a stated reason it is derived. An engine with word timings can then only lack its
  // download; one without them is reported for that, even if it is not downloaded either.
  return UNAVAILABLE_KEYS[
    engine.unavailableReason ?? (engine.wordTimings ? 'not-downloaded' : 'no-word-timings')
  ];
}

export function reprocessEngineOptions(
  engines: readonly ReprocessEngine[],
  currentEngineId: string | null | undefined,
  translate: Translate,
): ReprocessEngineOption[] {
  return engines.map((engine) => {
    const key = reprocessEngineUnavailableKey(engine);
    return {
      id: engine.id,
      label: reprocessEngineLabel(engine.id, engines) ?? engine.label,
      disabled: key !== null,
      current: engine.id === currentEngineId,
      reason: key && translate(key),
    };
  });
}

export const reprocessEngineOptionLabel = (option: ReprocessEngineOption, translate: Translate): string =>
  [option.label, option.current && translate('notes.reprocess.current'), option.reason]
    .filter(Boolean)
    .join(' · ');

type Choice = string | null | undefined;

export function pickReprocessEngine(
  engines: readonly ReprocessEngine[],
  lastRun?: Choice,
  remembered?: Choice,
  configured?: Choice,
): string | null {
  const usable = engines.filter(isReprocessEngineUsable).map(({ id }) => id);
  // The configured engine goes before the remembered one, unlike the order of the parameters. If
  // the last run used an engine that is no longer usable, the next candidate is tried, then the
  // first usable engine, and null is left when there is none.
  return [lastRun, configured, remembered].find((id) => id && usable.includes(id)) ?? usable[0] ?? null;
}

export function pickDiarizer(diarizers: readonly DiarizationEngine[], lastRun?: Choice): string | null {
  const usable = diarizers.filter(isDiarizerUsable);
  // A last diarizer that is gone or unusable gives way to the first usable one.
  return (usable.find(({ id }) => id === lastRun) ?? usable[0])?.id ?? null;
}
