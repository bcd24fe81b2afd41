type Analyser = Pick<AnalyserNode, 'fftSize' | 'getByteTimeDomainData' | 'getFloatTimeDomainData'>;

/** The root mean square of the analyser's current window; the holder keeps the buffer between reads. */
export function analyserRms(
  analyser: Analyser,
  holder: { current: Float32Array<ArrayBuffer> | null },
): number {
  if (holder.current?.length !== analyser.fftSize) holder.current = new Float32Array(analyser.fftSize);
  analyser.getFloatTimeDomainData(holder.current);
  const squares = holder.current.reduce((sum, sample) => sum + sample * sample, 0);
  return Math.sqrt(squares / holder.current.length);
}

interface AudioLevel {
  rms: number;
  peak: number;
}

/** Reads bytes on purpose: the speech thresholds were set on their coarse steps. */
export function readAudioLevel(analyser: Analyser, buffer: Uint8Array<ArrayBuffer>): AudioLevel {
  analyser.getByteTimeDomainData(buffer);
  let squares = 0;
  let peak = 0;
  for (const byte of buffer) {
    const sample = (byte - 128) / 128;
    squares += sample * sample;
    peak = Math.max(peak, Math.abs(sample));
  }
  return { rms: Math.sqrt(squares / buffer.length), peak };
}
