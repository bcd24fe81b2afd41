import { useTranslation } from 'react-i18next';
import { clamp } from '../../../../shared/clamp.ts';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import type { MeetingClock } from '../../../../shared/meetings/view/index.ts';
import { isPlayerBusy, type MeetingPlayer, usePlaybackState } from '../../../meetings/player/index.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { PlayStateGlyph } from '../speakers/PlayStateGlyph.tsx';
import './playerBar.css';

const PLAYBACK_RATES = [1, 1.5, 2];

interface MeetingPlayerBarProps {
  player: MeetingPlayer;
  /** The length in seconds until the audio is known. */
  fallbackTotal: number;
  chapterStarts: readonly number[];
  /** It leaves out the time before a meeting was resumed, which the audio does not have either. */
  clock: MeetingClock;
}

function Bar({ player, fallbackTotal, chapterStarts, clock }: MeetingPlayerBarProps) {
  const { t } = useTranslation();
  const isBusy = usePlaybackState(player, isPlayerBusy);
  const isPreparing = usePlaybackState(player, ({ phase }) => phase === 'preparing');
  const isPlaying = usePlaybackState(player, ({ playing }) => playing);
  const time = usePlaybackState(player, ({ currentTime }) => currentTime);
  const scale = clock.at(usePlaybackState(player, ({ total }) => Math.max(total, fallbackTotal, 1)));
  const shown = clock.at(time);
  const rate = usePlaybackState(player, (state) => state.rate);
  const nextRate = PLAYBACK_RATES[PLAYBACK_RATES.indexOf(rate) + 1] ?? 1;
  const placeOf = (seconds: number) => `${clamp(clock.at(seconds) / scale, 0, 1) * 100}%`;
  return (
    <div className="note-floating flex items-center gap-3 p-1.5">
      <IconButton
        variant="default"
        label={t(isPlaying ? 'notes.transcript.pause' : 'notes.transcript.play')}
        disabled={isBusy}
        onClick={() => player.toggle(time)}
      >
        <PlayStateGlyph loading={isBusy} playing={isPlaying} />
      </IconButton>
      {isPreparing ? (
        <span className="text-muted-foreground text-xs">{t('notes.transcript.preparingAudio')}</span>
      ) : (
        <span dir="ltr" className="flex-none text-xs tabular-nums">
          {formatTimecode(shown)}
          <span className="text-muted-foreground"> / {formatTimecode(scale)}</span>
        </span>
      )}
      <div dir="ltr" className="player-track">
        <span style={{ width: placeOf(time) }} />
        {chapterStarts.map((start) => (
          <i key={start} style={{ left: placeOf(start) }} />
        ))}
        <input
          type="range"
          min={0}
          max={scale}
          step={1}
          value={clamp(shown, 0, scale)}
          disabled={isBusy}
          aria-label={t('notes.transcript.scrubber')}
          aria-valuetext={formatTimecode(shown)}
          onChange={({ target }) => player.seek(clock.when(Number(target.value)))}
        />
      </div>
      <Button
        variant="ghost"
        size="sm"
        dir="ltr"
        className="w-11 tabular-nums"
        aria-label={t('notes.transcript.speedAria', { rate: nextRate })}
        onClick={() => player.setRate(nextRate)}
      >
        {rate}×
      </Button>
    </div>
  );
}

/** There from the moment that the user asks to hear something. */
export function MeetingPlayerBar(props: MeetingPlayerBarProps) {
  const isShown = usePlaybackState(
    props.player,
    ({ requested, phase }) => requested && phase !== 'unavailable',
  );
  return isShown && <Bar {...props} />;
}
