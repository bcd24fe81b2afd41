import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { stopTracks } from '../../recording/microphone/mediaTracks.ts';
import { followsSystemDefaultMic } from '../../recording/microphone/microphoneSelection.ts';
import { createMicrophoneResolver } from '../../recording/microphone/preferredMicrophone.ts';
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

/** The service cancels the echo, and the archive is to hold what the microphone heard. */
const UNPROCESSED = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };

async function chosenMicrophoneId(refreshSystemDefault: boolean): Promise<string | undefined> {
  const resolve = createMicrophoneResolver({
    getSettings,
    mediaDevices: navigator.mediaDevices,
    getSystemDefault: bridge.getSystemDefaultMicrophone,
    platform: bridge.getPlatform(),
  });
  try {
    const { mode, status, device } = await resolve({ forceSystemDefault: false, refreshSystemDefault });
    void logger.debug('Resolved meeting microphone input', { mode, status, label: device?.label }, 'meeting');
    return device?.deviceId;
  } catch (error) {
    void logger.debug('Failed to resolve microphone for meeting transcription', messageOf(error), 'meeting');
    return undefined;
  }
}

async function openMicrophone({ refresh }: { refresh: boolean }): Promise<MediaStream> {
  const open = (audio: MediaTrackConstraints) =>
    navigator.mediaDevices.getUserMedia({ audio: { ...UNPROCESSED, ...audio } });
  const deviceId = await chosenMicrophoneId(refresh);
  if (!deviceId) return open({});
  return open({ deviceId: { exact: deviceId } }).catch(async (error) => {
    const stream = await open({});
    void logger.info('Meeting mic capture recovered using default device', messageOf(error), 'meeting');
    return stream;
  });
}

let held: MediaStream | undefined;

/**
 * The browser has a screen reader say that a page begins to use the microphone, right into the meeting. So this page has
 * it open already while one is on.
 */
export async function holdMicrophoneForScreenReader(): Promise<void> {
  if (held?.active || !(await bridge.isScreenReaderOn().catch(() => false))) return;
  // Without a microphone the meeting says so
  held = await openMicrophone({ refresh: false }).catch(() => undefined);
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
  openMicrophone,
  followsDefaultMicrophone: () => followsSystemDefaultMic(getSettings()),
  captureDisplayAudio,
  openPipeline: openPcmPipeline,
});
