import { useTranslation } from 'react-i18next';
import { useHotkey } from '../../hotkeys/index.ts';
import { useMeetingRecordingStore } from '../../meetings/recording/meetingRecordingState.ts';
import { usePendingLocalModelSelections } from '../../onboarding/pendingLocalModels.ts';
import { openSettings } from '../../panel/panelNavigation.ts';
import { type LaneWarning, lacksModel, missingSpeechText } from '../../settings/jobs/jobLanes.ts';
import { useJobLanes } from '../../settings/jobs/useJobLanes.ts';
import { LiveDot } from '../kit/page/index.ts';
import { HotkeyBadge } from './HotkeyBadge.tsx';

const LINE = 'flex h-11 w-full items-center gap-2.5 ps-3.5 pe-2.5';

function Missing({ warning }: { warning: LaneWarning }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      className={`${LINE} kit-focusable rounded-xl text-start hover:bg-(--kit-hover)`}
      onClick={() => openSettings(lacksModel(warning) ? 'models' : 'transcription')}
    >
      <LiveDot live={false} className="bg-warning" />
      <span className="flex-1 truncate font-medium text-warning">{t(missingSpeechText(warning))}</span>
    </button>
  );
}

/** What the user can count on: a key that dictates, a meeting that is being recorded, or the way to what is missing. */
export function SidebarStatus() {
  const { t } = useTranslation();
  const { hotkey } = useHotkey();
  const isRecording = useMeetingRecordingStore((meeting) => meeting.isRecording);
  const { warning } = useJobLanes().dictation;
  const isModelComing = usePendingLocalModelSelections().dictation !== undefined;
  const ready = warning ? 'settingsView.picker.downloading' : 'sidebar.status.ready';
  return (
    <div className="mb-2 rounded-xl border border-border">
      {warning && !isRecording && !isModelComing ? (
        <Missing warning={warning} />
      ) : (
        <div className={LINE}>
          <LiveDot className={isRecording ? 'bg-accent' : undefined} />
          <span className="flex-1 truncate font-medium">
            {t(isRecording ? 'sidebar.status.recording' : ready)}
          </span>
          {!warning && <HotkeyBadge hotkey={hotkey} firstOnly />}
        </div>
      )}
    </div>
  );
}
