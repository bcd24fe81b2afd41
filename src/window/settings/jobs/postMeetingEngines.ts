import type { TFunction } from 'i18next';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { isReprocessEngineUsable, reprocessEngineLabel } from '../../meetings/reprocess/index.ts';
import { getASRModelOrganization } from '../../speech/localASROrganization.ts';
import { DEFAULT_POST_MEETING_ENGINE_ID } from '../index.ts';
import { OWN_ENGINE_LOGO } from '../models/smallRecogniser.ts';

const POST_MEETING_FALLBACK_KEYS = {
  'not-downloaded': 'settings.meeting.postMeeting.fallback.notDownloaded',
  'helper-missing': 'settings.meeting.postMeeting.fallback.notInstalled',
  'engine-missing': 'settings.meeting.postMeeting.fallback.notInstalled',
  'no-word-timings': 'settings.meeting.postMeeting.fallback.noWordTimings',
  unknown: 'settings.meeting.postMeeting.fallback.unknown',
};

/** The engine that the user chose for the pass after a meeting, and the one that will run. */
interface PostMeetingChoice {
  chosenId: string;
  label: string;
  effectiveId: string;
  effectiveLabel: string;
  /** Says why the two differ. */
  fallbackKey: string | null;
}

export const engineLabel = (id: string, engines?: readonly ReprocessEngine[] | null): string =>
  reprocessEngineLabel(id, engines ?? []) || id;

function fallbackKeyOf(engines: readonly ReprocessEngine[], id: string): string | null {
  const engine = engines.find((listed) => listed.id === id);
  if (!engine) return POST_MEETING_FALLBACK_KEYS.unknown;
  return isReprocessEngineUsable(engine)
    ? null
    : POST_MEETING_FALLBACK_KEYS[engine.unavailableReason ?? 'not-downloaded'];
}

/** Nothing falls back before the list is known, and the default engine never does. */
export function resolvePostMeetingEngineChoice(
  engines: readonly ReprocessEngine[] | null,
  engineId: string,
): PostMeetingChoice {
  const chosenId = engineId || DEFAULT_POST_MEETING_ENGINE_ID;
  const fallbackKey =
    engines && chosenId !== DEFAULT_POST_MEETING_ENGINE_ID ? fallbackKeyOf(engines, chosenId) : null;
  const effectiveId = fallbackKey ? DEFAULT_POST_MEETING_ENGINE_ID : chosenId;
  return {
    chosenId,
    label: engineLabel(chosenId, engines),
    effectiveId,
    effectiveLabel: engineLabel(effectiveId, engines),
    fallbackKey,
  };
}

export const postMeetingFallbackText = (
  { fallbackKey, label, effectiveLabel }: PostMeetingChoice,
  t: TFunction,
): string | null => fallbackKey && t(fallbackKey, { model: label, fallback: effectiveLabel });

/** The program that would run it is not on this computer, so no download can help. */
export const isEngineLeftOut = ({ provider, unavailableReason }: ReprocessEngine): boolean =>
  provider !== 'fluid' && (unavailableReason === 'helper-missing' || unavailableReason === 'engine-missing');

/** The built-in engine runs on whichever speech model has been downloaded. */
export const lacksSpeechModel = ({ provider, downloaded }: ReprocessEngine): boolean =>
  provider === 'fluid' && !downloaded;

export const isEngineDownloadable = (engine: ReprocessEngine): boolean =>
  !engine.downloaded && !!engine.downloadBytes && !isEngineLeftOut(engine);

export function postMeetingEngineStatus(engine: ReprocessEngine, t: TFunction): string {
  if (lacksSpeechModel(engine)) return t('settingsPage.models.warning.noSpeechModel');
  if (!engine.wordTimings) return t('settingsView.picker.engine.noTimings');
  if (engine.downloaded) return t('settingsView.picker.installed');
  // The others come from the models library, and cannot be picked before.
  return isEngineDownloadable(engine)
    ? t('settingsView.picker.engine.notDownloaded')
    : t('settingsPage.models.warning.notDownloaded');
}

/** The maker whose mark stands for a local speech model. */
export function speechLogoId(family: string, model: string): string {
  if (family === 'whisper') return 'openai';
  return family === 'qwen' || family === 'cohere' ? family : getASRModelOrganization(model);
}

/** The built-in engine works with whichever model is on this computer, and names it in its label. */
export function engineLogoId({
  provider,
  model,
  label = '',
  standIn,
}: Pick<Partial<ReprocessEngine>, 'label' | 'standIn'> & { provider: string; model: string }): string {
  const runsAnotherModel = provider === 'fluid' && label !== '' && !label.startsWith('Parakeet');
  return standIn || runsAnotherModel ? OWN_ENGINE_LOGO : speechLogoId(provider, model);
}
