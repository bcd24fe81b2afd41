/*
 * Turns the browser's audio inputs into a list for the settings and finds the name of the system's
 * default microphone. One effect runs the reading at mount, when devices change and when the
 * window gains focus. Each run asks for named inputs, shows them, matches the saved choice against
 * them and only then asks the bridge for the default. A failed run is logged and leaves in the
 * state whatever it had already set.
 */
import { useEffect, useState } from 'react';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { isBuiltInMicrophone } from '../../../recording/microphone/microphoneLabel.ts';
import {
  resolveMicDeviceSelection,
  resolveSystemDefaultMicDevice,
} from '../../../recording/microphone/microphoneSelection.ts';
import { i18n } from '../../../settings/index.ts';

interface MicrophoneDevice {
  deviceId: string;
  label: string;
  isBuiltIn: boolean;
}

const listInputs = async () =>
  (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audioinput');

/** The inputs have no names until the page has once been allowed to hear one. */
async function listNamedInputs(): Promise<MediaDeviceInfo[]> {
  // With no input at all the test fails too, so the microphone is requested; a refusal rejects and
  // ends up in the log of `refresh`.
  const inputs = await listInputs();
  if (inputs.some(({ label }) => label)) return inputs;
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  // Only the permission was wanted, so the capture ends before the second listing.
  for (const track of stream.getTracks()) track.stop();
  return listInputs();
}

/** Lists the microphones, and keeps the saved one valid when the platform gives it another id. */
export function useMicrophoneDevices(
  savedId: string,
  savedLabel: string,
  onRemap: (deviceId: string, label: string) => void,
) {
  const [devices, setDevices] = useState<readonly MicrophoneDevice[]>([]);
  const [systemDefaultLabel, setSystemDefaultLabel] = useState('');

  useEffect(() => {
    const gone = new AbortController();
    async function read(): Promise<void> {
      const inputs = await listNamedInputs();
      // Listing may wait on the permission prompt, and by then the effect may have been replaced
      // or unmounted.
      if (gone.signal.aborted) return;
      setDevices(
        inputs.map(({ deviceId, label }) => ({
          deviceId,
          label: label || i18n.t('microphoneSettings.unnamed', { id: deviceId.slice(0, 8) }),
          isBuiltIn: isBuiltInMicrophone(label),
        })),
      );
      const { device, status } = resolveMicDeviceSelection(inputs, savedId, savedLabel);
      // Also called when no label was saved, so that one is stored for later matching. The new
      // props then run the effect again.
      if (device && (status === 'remapped' || !savedLabel)) onRemap(device.deviceId, device.label);
      const systemDefault = await bridge.getSystemDefaultMicrophone({ refresh: true });
      setSystemDefaultLabel(
        systemDefault.name || resolveSystemDefaultMicDevice(inputs, systemDefault).device?.label || '',
      );
    }
    const refresh = () =>
      read().catch((error) =>
        logger.debug('The microphones could not be listed', { error: messageOf(error) }, 'settings'),
      );
    void refresh();
    // The controller itself serves as the listener options, because it has a `signal` property;
    // one abort removes both listeners.
    navigator.mediaDevices?.addEventListener('devicechange', refresh, gone);
    // Another default, chosen in the desktop's settings, changes no device
    addEventListener('focus', refresh, gone);
    return () => gone.abort();
  }, [savedId, savedLabel, onRemap]);

  return { devices, systemDefaultLabel };
}
