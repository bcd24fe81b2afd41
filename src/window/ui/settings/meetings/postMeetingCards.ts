import type { TFunction } from 'i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { forMachine } from '../../../machine.ts';
import { DEFAULT_POST_MEETING_ENGINE_ID } from '../../../settings/index.ts';
import {
  engineLabel,
  isEngineLeftOut,
  lacksSpeechModel,
  postMeetingEngineStatus,
} from '../../../settings/jobs/postMeetingEngines.ts';
import { formatDecimalSize } from '../../../settings/models/modelSizes.ts';
import { type QwenAsrDownloads, runningPercent } from '../../../settings/models/useQwenAsrDownloads.ts';

const MOST_ACCURATE_ENGINE_ID = 'qwen:qwen3-asr-1.7b';
const POST_MEETING_ENGINE_ORDER = [
  DEFAULT_POST_MEETING_ENGINE_ID,
  'qwen:qwen3-asr-0.6b',
  MOST_ACCURATE_ENGINE_ID,
];
const SPEED_LABELS = [
  'settingsView.meetings.clean.fastest',
  'settingsView.meetings.clean.balanced',
  'settingsView.meetings.clean.accurate',
];

export interface PostMeetingCard {
  engine: ReprocessEngine;
  title: string;
  model: string;
  detail: string;
  disabled: boolean;
}

function detailOf(engine: ReprocessEngine, downloads: QwenAsrDownloads, t: TFunction): string {
  const percent = runningPercent(downloads, engine.model);
  if (percent !== null) return t('settingsView.meetings.clean.downloading', { percent });
  if (lacksSpeechModel(engine)) return postMeetingEngineStatus(engine, t);
  if (engine.id === DEFAULT_POST_MEETING_ENGINE_ID && engine.downloaded)
    return t('settingsView.meetings.clean.fastestDetail');
  if (engine.id === MOST_ACCURATE_ENGINE_ID) return t('settingsView.meetings.clean.accurateDetail');
  if (engine.downloaded)
    return t(
      forMachine('settingsView.meetings.clean.installedMac', 'settingsView.meetings.clean.installedComputer'),
    );
  return engine.downloadBytes
    ? t('settingsView.meetings.clean.download', { size: formatDecimalSize(engine.downloadBytes) })
    : t('settingsView.meetings.clean.notInstalled');
}

/** From the fastest engine to the most accurate. Where only one can run there is nothing to choose. */
export function buildPostMeetingChoices(
  engines: readonly ReprocessEngine[],
  downloads: QwenAsrDownloads,
  t: TFunction,
): PostMeetingCard[] {
  const runnable = engines.filter((engine) => !isEngineLeftOut(engine));
  const cards = POST_MEETING_ENGINE_ORDER.flatMap((id, place) => {
    const engine = runnable.find((listed) => listed.id === id);
    if (!engine) return [];
    // Where another model does the default engine's work, its label says which.
    const isParakeet = engine.id === DEFAULT_POST_MEETING_ENGINE_ID && engine.label.startsWith('Parakeet');
    return {
      engine,
      title: t(SPEED_LABELS[place] ?? ''),
      model: isParakeet ? 'Parakeet' : engineLabel(engine.id, engines),
      detail: detailOf(engine, downloads, t),
      disabled: engine.unavailableReason !== undefined && engine.unavailableReason !== 'not-downloaded',
    };
  });
  return cards.length > 1 ? cards : [];
}
