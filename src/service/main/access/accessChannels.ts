import { appleCalendarMembers } from '../../../shared/bridge/calendars.ts';
import { only } from '../../../shared/bridge/member.ts';
import { systemAccessMembers } from '../../../shared/bridge/systemAccess.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { OperatingSystem } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { createSystemDefaultMicrophoneResolver } from '../../speech/microphone/systemDefaultMicrophone.ts';
import {
  getSystemAudioAccess,
  requestSystemAudioAccess,
  type SystemAudioRecorders,
} from './systemAudioAccess.ts';
import { openSystemSettings, type SettingsPane } from './systemSettings.ts';

interface AccessChannelNeeds
  extends SystemAudioRecorders,
    Pick<OperatingSystem, 'readAccess' | 'askForMicrophone'> {
  platform: Platform;
  logger: Logger;
  translate: Translate;
  openExternal(url: string): Promise<void>;
}

/** What the system lets the application do. Only macOS asks the user about the microphone and about other programs' windows. */
export function registerAccessChannels(hub: Hub, needs: AccessChannelNeeds): void {
  const resolveSystemDefaultMicrophone = createSystemDefaultMicrophoneResolver(needs);
  // The first press of a hotkey must not wait for it. On Linux none asks: the sound server knows its default itself.
  if (needs.platform !== 'linux') void resolveSystemDefaultMicrophone();
  const pane = (name: SettingsPane) => () => openSystemSettings(name, needs);

  const systemAudio = { ...needs, openSettings: pane('systemAudio') };

  const microphoneAccess = () => {
    const status = needs.readAccess('microphone');
    return { granted: status === 'granted', status };
  };
  hub.handle(systemAccessMembers, {
    checkSystemAudioAccess: () => getSystemAudioAccess(systemAudio),
    requestSystemAudioAccess: () => requestSystemAudioAccess(systemAudio),
    requestMicrophoneAccess: () => needs.askForMicrophone().then(microphoneAccess),
    checkMicrophoneAccess: microphoneAccess,
    getSystemDefaultMicrophone: (_window, options) =>
      resolveSystemDefaultMicrophone({ refresh: options?.refresh === true }),
    openMicrophoneSettings: pane('microphone'),
    openSoundInputSettings: pane('sound'),
    openAccessibilitySettings: pane('accessibility'),
    openSystemAudioSettings: pane('systemAudio'),
    openScreenRecordingSettings: pane('screenRecording'),
    openLoginItemsSettings: pane('loginItems'),
  });
  hub.handle(only(appleCalendarMembers, 'openCalendarPrivacySettings'), {
    openCalendarPrivacySettings: pane('calendars'),
  });
}
