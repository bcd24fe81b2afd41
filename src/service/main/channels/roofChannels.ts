import { singleFlight } from '../../../shared/async/singleFlight.ts';
import { registerLogChannels } from '../../core/log/logChannels.ts';
import { relaunch } from '../../windows/launch/relaunch.ts';
import { registerAccessChannels } from '../access/accessChannels.ts';
import type { Application } from '../buildApplication.ts';
import { eraseLocalData } from '../eraseLocalData.ts';
import type { Ground } from '../ground.ts';
import { registerAcknowledgementChannels } from './acknowledgementChannels.ts';
import { registerApplicationChannels } from './applicationChannels.ts';
import { registerPreferenceChannels } from './preferenceChannels.ts';

/** Answers the requests that belong to no single area. */
export function registerRoofChannels(ground: Ground, application: Application): void {
  const { hub, shell, environment } = ground;
  const { windows, tray, updates, speech, llm, meetings } = application;
  const clearPageStorage = () => shell.clearStorage();
  registerAccessChannels(hub, { ...ground, ...meetings.systemAudio });
  registerApplicationChannels(hub, {
    version: ground.version,
    openExternalUrl: windows.openExternalUrl,
    relaunch: () => {
      if (updates.installStagedUpdate()) return;
      updates.deferInstallOnQuit();
      relaunch(ground);
    },
    quit: ground.quit,
    eraseLocalData: singleFlight(() =>
      eraseLocalData({ ...ground, ...application, ...speech, clearPageStorage }),
    ),
  });
  registerPreferenceChannels(hub, {
    ...ground,
    servers: { whisper: speech.whisper, parakeet: speech.parakeet, llama: llm.inference },
    isMeetingRunning: meetings.isRunning,
    refreshLocalizedUi: () => {
      windows.refreshLocalizedUi();
      tray.updateTrayMenu();
    },
  });
  registerAcknowledgementChannels(hub, ground);
  registerLogChannels(hub, { ...ground, settingsFile: environment.file });
}
