import { bridge } from '../../bridge/index.ts';
import { stopTracks } from '../../recording/microphone/mediaTracks.ts';
import { followsSystemDefaultMic } from '../../recording/microphone/microphoneSelection.ts';
import { openPreferredMicrophone } from '../../recording/microphone/openPreferredMicrophone.ts';
import { getSettings } from '../../settings/index.ts';
import { type OpenPcmPipeline, openPcmPipeline } from './pcmPipeline.ts';

/** What a meeting needs of the page's sound. */
export interface MeetingDevices {
  mediaDevices: Pick<MediaDevices, 'enumerateDevices' | 'addEventListener' | 'removeEventListener'>;
  /** The user's choice, or the default one where that fails. With `refresh` the system is asked anew. */
  openMicrophone(options: { refresh: boolean }): Promise<MediaStream>;
  followsDefaultMicrophone(): boolean;
  /** What the computer plays. */
  captureDisplayAudio(): Promise<MediaStream>;
  openPipeline: OpenPcmPipeline;
}

let held: MediaStream | undefined;

/**
 * The browser has a screen reader say that a page begins to use the microphone, right into the meeting. So this page has
 * it open already while one is on.
 */
export async function holdMicrophoneForScreenReader(): Promise<void> {
  if (held?.active || !(await bridge.isScreenReaderOn().catch(() => false))) return;
  // Without a microphone the meeting says so
  held = await openPreferredMicrophone().catch(() => undefined);
}

async function captureDisplayAudio(): Promise<MediaStream> {
  // Sound is only given with a picture.
  const stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
  for (const track of stream.getVideoTracks()) track.stop();
  if (stream.getAudioTracks().length > 0) return stream;
  stopTracks(stream);
  throw new Error('No system-audio track was returned.');
}

export const pageDevices = (): MeetingDevices => ({
  mediaDevices: navigator.mediaDevices,
  openMicrophone: openPreferredMicrophone,
  followsDefaultMicrophone: () => followsSystemDefaultMic(getSettings()),
  captureDisplayAudio,
  openPipeline: openPcmPipeline,
});
