// Keeps silent recordings away from transcription. Levels are those of samples between -1 and 1.

/** A whisper is louder. What is as loud and no speech, the engines tell apart better than a level. */
const SILENCE_RMS_THRESHOLD = 0.002;

/** What the short windows of one recording have measured. */
export interface LocalSpeechGateState {
  peakRms: number;
  peakAmplitude: number;
  windowCount: number;
}

export const createLocalSpeechGateState = (): LocalSpeechGateState => ({
  peakRms: 0,
  peakAmplitude: 0,
  windowCount: 0,
});

export function recordLocalSpeechWindow(state: LocalSpeechGateState, rms: number, peak: number): void {
  state.windowCount += 1;
  state.peakRms = Math.max(state.peakRms, rms);
  state.peakAmplitude = Math.max(state.peakAmplitude, peak);
}

/** A gate that measured nothing lets the recording through. */
export const isSilentRecording = (state: LocalSpeechGateState | undefined): boolean =>
  state !== undefined && state.windowCount > 0 && state.peakRms < SILENCE_RMS_THRESHOLD;
