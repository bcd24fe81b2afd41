/*
 * Chooses the text on the pill and its accessible name. A mounted panel or an activity gives both
 * the same translation; at rest they are built from the hotkey, with a recorded meeting in front.
 */
import { useTranslation } from 'react-i18next';
import { formatHotkeyListLabel, useHotkey } from '../../../hotkeys/index.ts';
import type { VoicePillState } from '../pillView.ts';

/**
 * A state without an entry gives undefined, which lets the label fall through to the hotkey.
 */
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
  isMeetingRecorded: boolean;
}

/** What the pill shows of itself: what it does or, at rest, which key starts it. Its name also tells what a press does. */
export function usePillLabel(
  { pillState, isPreparing, canReopenLiveTranscript, isMeetingRecorded }: PillLabelFacts,
  panels: Record<'assistant' | 'liveTranscript', { mounted: boolean }>,
): { label: string; name: string } {
  const { t } = useTranslation();
  const { hotkey } = useHotkey();
  const activityText = ACTIVITY_TEXTS[isPreparing ? 'unavailable' : pillState];
  // The first match wins: while the assistant is mounted, even a recording shows the assistant's
  // title.
  const shown =
    (canReopenLiveTranscript && 'transcriptionPreview.label') ||
    (panels.assistant.mounted && 'settingsPage.agentConfig.title') ||
    (panels.liveTranscript.mounted && 'transcriptionPreview.label') ||
    activityText;
  if (shown) return { label: t(shown), name: t(shown) };
  // False when no meeting is recorded; filter(Boolean) then drops it, so the label is the keys
  // alone, with no separator before them.
  const meeting = isMeetingRecorded && t('app.mic.meeting');
  const keys = pillHotkeyLabel(hotkey);
  return {
    label: [meeting, keys].filter(Boolean).join(' · '),
    name: [meeting, t('app.commandMenu.startListening'), keys].filter(Boolean).join(', '),
  };
}
