/*
 * Tells components whether the window is less than 1024 pixels wide, and renders them again when a
 * resize changes the answer: 1023 is narrow, 1024 is not.
 */
import { useSyncExternalStore } from 'react';
import { useMeetingRecordingStore } from './meetingRecordingState.ts';

const NARROW_BELOW_PX = 1024;

function subscribe(onResize: () => void): () => void {
  window.addEventListener('resize', onResize);
  return () => window.removeEventListener('resize', onResize);
}

export const useIsNarrowWindow = (): boolean =>
  useSyncExternalStore(subscribe, () => window.innerWidth < NARROW_BELOW_PX);

export function useIsRecordingInNarrowWindow(): boolean {
  const isNarrow = useIsNarrowWindow();
  return useMeetingRecordingStore(({ isRecording }) => isRecording && isNarrow);
}
