import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings } from '../../settings/index.ts';
import { createMicrophoneResolver } from './preferredMicrophone.ts';

/** Meetings have their echo cancelled by the service, and no recording is to hold less than the microphone heard. */
const UNPROCESSED = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };

async function preferredMicrophoneId(refreshSystemDefault: boolean): Promise<string | undefined> {
  const resolve = createMicrophoneResolver({
    getSettings,
    mediaDevices: navigator.mediaDevices,
    getSystemDefault: bridge.getSystemDefaultMicrophone,
    platform: bridge.getPlatform(),
  });
  try {
    const { mode, status, device } = await resolve({ forceSystemDefault: false, refreshSystemDefault });
    void logger.debug('Resolved microphone input', { mode, status, label: device?.label }, 'audio');
    return device?.deviceId;
  } catch (error) {
    void logger.debug('Failed to resolve the microphone', messageOf(error), 'audio');
    return undefined;
  }
}

/** The user's choice, or the default one where that fails. With `refresh` the system is asked anew. */
export async function openPreferredMicrophone({ refresh = false } = {}): Promise<MediaStream> {
  const open = (audio: MediaTrackConstraints) =>
    navigator.mediaDevices.getUserMedia({ audio: { ...UNPROCESSED, ...audio } });
  const deviceId = await preferredMicrophoneId(refresh);
  if (!deviceId) return open({});
  return open({ deviceId: { exact: deviceId } }).catch(async (error) => {
    const stream = await open({});
    void logger.info('Microphone capture recovered using the default device', messageOf(error), 'audio');
    return stream;
  });
}
