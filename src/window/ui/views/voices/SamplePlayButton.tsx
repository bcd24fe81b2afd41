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
  const playing = useStore(playback.store, (state) => state?.key === playKey && state.playing);
  const loading = useStore(playback.store, (state) => state?.key === playKey && state.loading);
  return (
    <Button aria-label={playing ? stopLabel : playLabel} {...button}>
      <span className={playing ? 'flex-none text-accent' : 'flex-none'}>
        <PlayStateGlyph loading={loading} playing={playing} />
      </span>
      {children}
    </Button>
  );
}
