/*
 * Draws a button that plays or stops one voice sample. It keeps no state of its own: it follows
 * the playback store and compares the key found there with its playKey, while starting and
 * stopping are left to the onClick it is given.
 */
import { useStore } from 'zustand';
import type { SamplePlayback } from '../../../voices/samplePlayback.ts';
import { Button, type ButtonProps } from '../../kit/controls/index.ts';
import { PlayStateGlyph } from '../../meeting/speakers/PlayStateGlyph.tsx';

interface SamplePlayButtonProps extends ButtonProps {
  playback: SamplePlayback;
  playKey: string;
  playLabel: string;
  stopLabel: string;
}

export function SamplePlayButton({
  playback,
  playKey,
  playLabel,
  stopLabel,
  children,
  ...button
}: SamplePlayButtonProps) {
  // Both selectors yield plain values, so a change that concerns another sample leaves this button
  // undrawn.
  const playing = useStore(playback.store, (state) => state?.key === playKey && state.playing);
  const loading = useStore(playback.store, (state) => state?.key === playKey && state.loading);
  const label = playing ? stopLabel : playLabel;
  return (
    // What it shows of itself is its name, for those who speak to it
    <Button {...(children ? { 'aria-description': label } : { 'aria-label': label })} {...button}>
      <span className={playing ? 'flex-none text-accent' : 'flex-none'}>
        <PlayStateGlyph loading={loading} playing={playing} />
      </span>
      {children}
    </Button>
  );
}
