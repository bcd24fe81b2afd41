import type { Hub } from '../core/hub/hub.ts';
import { type AssistantChannelNeeds, registerAssistantChannels } from './assistant/assistantChannels.ts';
import { type OnboardingChannelNeeds, registerOnboardingChannels } from './onboarding/onboardingChannels.ts';
import { registerWindowChannels, type WindowChannelNeeds } from './windowChannels.ts';
import { WindowManager, type WindowManagerNeeds } from './windowManager.ts';

type Presses = AssistantChannelNeeds['presses'] & OnboardingChannelNeeds['presses'];

interface WindowsNeeds extends WindowManagerNeeds {
  shell: WindowManagerNeeds['shell'] & OnboardingChannelNeeds['shell'];
  hub: Hub;
  environment: WindowChannelNeeds['settings'];
  /** The hotkeys are built later, as they need the windows. */
  presses(): Presses;
}

/** Builds the windows' keepers and answers what pages ask of them. No window opens yet. */
export function createWindows(needs: WindowsNeeds): WindowManager {
  const { hub } = needs;
  const windows = new WindowManager(needs);
  const presses: Presses = {
    sendToggleDictation: () => needs.presses().sendToggleDictation(),
    sendStopDictation: () => needs.presses().sendStopDictation(),
    sendCancelDictation: () => needs.presses().sendCancelDictation(),
    sendCancelActiveDictation: () => needs.presses().sendCancelActiveDictation(),
  };
  registerWindowChannels(hub, { ...needs, windows, settings: needs.environment });
  registerAssistantChannels(hub, { windows, presses });
  registerOnboardingChannels(hub, { ...needs, windows, presses });
  return windows;
}
