import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { type MeetingPlaybackState, MeetingPlayer } from './meetingPlayer.ts';

/** It falls silent when the view goes, or turns to another note. */
export function useMeetingPlayer(noteId: number): MeetingPlayer {
  const player = useMemo(() => new MeetingPlayer(noteId), [noteId]);
  useEffect(() => {
    player.activate();
    return () => player.dispose();
  }, [player]);
  return player;
}

/** Draws its view anew only when the selected value changes. */
export const usePlaybackState = <Value extends string | number | boolean | null | undefined>(
  player: MeetingPlayer,
  select: (state: MeetingPlaybackState) => Value,
): Value => useSyncExternalStore(player.subscribe, () => select(player.getSnapshot()));
