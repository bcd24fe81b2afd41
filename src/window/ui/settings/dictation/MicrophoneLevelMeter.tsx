import { useEffect, useState } from 'react';
import { clamp } from '../../../../shared/clamp.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { logger } from '../../../logger.ts';
import { analyserRms } from '../../../recording/audio/audioLevel.ts';
import { classNames } from '../../kit/classNames.ts';

const MIC_LEVEL_BAR_HEIGHTS = [5, 9, 13, 8, 11, 6, 4];

/** Rises at once and falls off softly, between about -61 and -14 dBFS. */
function nextLevel(level: number, rms: number): number {
  const now = clamp((Math.log10(rms + 0.0001) + 3) / 2.3, 0, 1);
  return now > level ? now : 0.86 * level + 0.14 * now;
}

/** Tells the level of a microphone at every frame until `stopped`. It never makes the user be asked for permission. */
async function followLevel(
  deviceId: string,
  onLevel: (level: number) => void,
  stopped: AbortSignal,
): Promise<void> {
  const permission = await navigator.permissions?.query({ name: 'microphone' }).catch(() => null);
  if (stopped.aborted || (permission && permission.state !== 'granted')) return;
  // With gain control the meter would move the system's microphone volume.
  const plain = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { ...plain, ...(deviceId && { deviceId: { exact: deviceId } }) },
  });
  const release = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  if (stopped.aborted) return release();
  stopped.addEventListener('abort', release);

  const context = new AudioContext();
  stopped.addEventListener('abort', () => void context.close().catch(() => undefined));
  const analyser = new AnalyserNode(context, { fftSize: 512 });
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = { current: null };
  const measure = (level: number) => {
    if (stopped.aborted) return;
    onLevel(level);
    requestAnimationFrame(() => measure(nextLevel(level, analyserRms(analyser, samples))));
  };
  measure(0);
}

interface MicrophoneLevelMeterProps {
  /** The microphone is open only meanwhile. */
  active: boolean;
  /** Empty for the default input. */
  deviceId: string;
  label: string;
}

export function MicrophoneLevelMeter({ active, deviceId, label }: MicrophoneLevelMeterProps) {
  const [percent, setPercent] = useState(0);

  useEffect(() => {
    if (!active) return;
    const meter = new AbortController();
    followLevel(deviceId, (level) => setPercent(Math.round(level * 100)), meter.signal).catch((error) =>
      logger.debug('The level meter could not open the microphone', { error: messageOf(error) }, 'settings'),
    );
    return () => {
      meter.abort();
      setPercent(0);
    };
  }, [active, deviceId]);

  const lit = Math.round((percent / 100) * MIC_LEVEL_BAR_HEIGHTS.length);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a meter element cannot be drawn as bars
    <div
      role="meter"
      dir="ltr"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className="flex items-center gap-0.5"
    >
      {MIC_LEVEL_BAR_HEIGHTS.map((height, index) => (
        <span
          key={height}
          style={{ height }}
          className={classNames('w-[3px] rounded-full', index < lit ? 'bg-foreground' : 'bg-border-hover')}
        />
      ))}
    </div>
  );
}
