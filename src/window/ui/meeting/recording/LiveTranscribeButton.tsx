import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  getMeetingRecordingState,
  useMeetingRecordingStore,
} from '../../../meetings/recording/meetingRecordingState.ts';
import { AudioLevelBars } from '../../kit/AudioLevelBars.tsx';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { SquareIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { formatMmSs } from '../../kit/texts/amounts.ts';
import './recording.css';

const WAVE_HEIGHTS_PX = [6, 12, 9, 11];
const HEARD_ABOVE = 0.02;

/** How long the recording has run, written by `format` from seconds. */
export function RecordingElapsedClock({ format }: { format(seconds: number): string }) {
  const startedAt = useMeetingRecordingStore((state) => state.recordingStartedAt);
  const [now, setNow] = useState(Date.now);
  const elapsed = Math.max(0, now - (startedAt ?? now));
  // At the full second, so that every such clock shows the same
  useEffect(() => {
    if (startedAt === null) return;
    const timer = setTimeout(() => setNow(Date.now()), 1000 - (Math.max(0, now - startedAt) % 1000));
    return () => clearTimeout(timer);
  }, [now, startedAt]);
  return <bdi className="tabular-nums">{format(elapsed / 1000)}</bdi>;
}

/** Swells with the microphone. An endless animation would have the page drawn at every frame, beside a video call. */
export function RecordingWave() {
  const isHeard = useMeetingRecordingStore((state) => state.currentMicLevel > HEARD_ABOVE);
  return (
    <span aria-hidden="true" className="recording-wave">
      {WAVE_HEIGHTS_PX.map((height) => (
        <i key={height} style={{ height: isHeard ? height + 3 : height }} />
      ))}
    </span>
  );
}

export function StopButton({ onStop }: { onStop(): unknown }) {
  const { t } = useTranslation();
  return (
    <IconButton
      variant="destructive"
      label={t('notes.editor.stop')}
      className="size-6 rounded-full"
      onClick={onStop}
    >
      <SquareIcon size={11} fill="currentColor" />
    </IconButton>
  );
}

interface LiveTranscribeButtonProps {
  isRecording: boolean;
  /** The last recording is still being finished. */
  isProcessing: boolean;
  idleLabel: string;
  onStart(): unknown;
  onStop(): unknown;
}

export function LiveTranscribeButton({
  isRecording,
  isProcessing,
  idleLabel,
  onStart,
  onStop,
}: LiveTranscribeButtonProps) {
  const { t } = useTranslation();
  // One place for both, so that the focus stays in it when they change
  return (
    <span className="flex flex-none">
      {isRecording ? (
        <div className="recording-control">
          <StopButton onStop={onStop} />
          <AudioLevelBars bars={10} readLevel={() => getMeetingRecordingState().currentMicLevel} />
          <RecordingElapsedClock format={formatMmSs} />
        </div>
      ) : (
        <Button
          variant="outline"
          size="sm"
          aria-disabled={isProcessing}
          onClick={isProcessing ? undefined : onStart}
        >
          {isProcessing ? (
            <Spinner size={12} />
          ) : (
            <span aria-hidden="true" className="size-2 rounded-full bg-accent" />
          )}
          {isProcessing ? t('notes.editor.finishing') : idleLabel}
        </Button>
      )}
    </span>
  );
}
