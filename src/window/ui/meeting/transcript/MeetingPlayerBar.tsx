import { useTranslation } from 'react-i18next';
import { clamp } from '../../../../shared/clamp.ts';
import { formatClock } from '../../../../shared/meetings/transcript/timeline.ts';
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
}

function Bar({ player, fallbackTotal, chapterStarts }: MeetingPlayerBarProps) {
  const { t } = useTranslation();
  const isBusy = usePlaybackState(player, isPlayerBusy);
  const isPreparing = usePlaybackState(player, ({ phase }) => phase === 'preparing');
  const isPlaying = usePlaybackState(player, ({ playing }) => playing);
  const time = usePlaybackState(player, ({ currentTime }) => currentTime);
  const scale = usePlaybackState(player, ({ total }) => Math.max(total, fallbackTotal, 1));
  const rate = usePlaybackState(player, (state) => state.rate);
  const nextRate = PLAYBACK_RATES[PLAYBACK_RATES.indexOf(rate) + 1] ?? 1;
  const placeOf = (seconds: number) => `${clamp(seconds / scale, 0, 1) * 100}%`;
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
          {formatClock(time)}
          <span className="text-muted-foreground"> / {formatClock(scale)}</span>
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
          value={clamp(time, 0, scale)}
          disabled={isBusy}
          aria-label={t('notes.transcript.scrubber')}
          aria-valuetext={formatClock(time)}
          onChange={({ target }) => player.seek(Number(target.value))}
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
