import { useSyncExternalStore } from 'react';
import { useMeetingRecordingStore } from '../meetings/recording/meetingRecordingState.ts';

const NARROW_BELOW_PX = 1024;

function subscribe(onResize: () => void): () => void {
  window.addEventListener('resize', onResize);
  return () => window.removeEventListener('resize', onResize);
}

export const useIsNarrowWindow = (belowPx = NARROW_BELOW_PX): boolean =>
  useSyncExternalStore(subscribe, () => window.innerWidth < belowPx);

export function useIsRecordingInNarrowWindow(): boolean {
  const isNarrow = useIsNarrowWindow();
  return useMeetingRecordingStore(({ isRecording }) => isRecording && isNarrow);
}
