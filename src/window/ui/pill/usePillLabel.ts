import { useTranslation } from 'react-i18next';
import { formatHotkeyListLabel, useHotkey } from '../../hotkeys/index.ts';
import type { VoicePillState } from './pillView.ts';

const ACTIVITY_TEXTS: { readonly [State in VoicePillState]?: string } = {
  recording: 'app.mic.recording',
  unavailable: 'app.mic.waitingForMicrophone',
  processing: 'app.mic.processing',
};

/** "Ctrl+Space" reads better with room around the plus. */
const pillHotkeyLabel = (hotkey: string): string =>
  formatHotkeyListLabel(hotkey).replaceAll('+', ' + ').replace(/\s+/g, ' ').trim();

interface PillLabelFacts {
  pillState: VoicePillState;
  isPreparing: boolean;
  canReopenLiveTranscript: boolean;
}

/** What the pill says of itself: what it does or, at rest, which key starts it. */
export function usePillLabel(
  { pillState, isPreparing, canReopenLiveTranscript }: PillLabelFacts,
  panels: Record<'assistant' | 'liveTranscript', { mounted: boolean }>,
): string {
  const { t } = useTranslation();
  const { hotkey } = useHotkey();
  if (canReopenLiveTranscript) return t('transcriptionPreview.label');
  if (panels.assistant.mounted) return t('settingsPage.agentConfig.title');
  if (panels.liveTranscript.mounted) return t('transcriptionPreview.label');
  const activityText = ACTIVITY_TEXTS[isPreparing ? 'unavailable' : pillState];
  return activityText ? t(activityText) : pillHotkeyLabel(hotkey);
}
