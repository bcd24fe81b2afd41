import type { EventEmitter } from 'node:events';
import { onboardingMembers } from '../../../shared/bridge/onboarding.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { ShellEvents } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { WindowManager } from '../windowManager.ts';
import type { DictationControls } from './onboarding.ts';
import { Onboarding } from './onboarding.ts';
import { relayOnboardingDemo } from './onboardingDemoRelay.ts';

export interface OnboardingChannelNeeds {
  shell: Pick<EventEmitter<ShellEvents>, 'on'>;
  windows: Pick<WindowManager, 'input' | 'pill' | 'previews' | 'controlPanel'>;
  presses: DictationControls;
  logger: Pick<Logger, 'info'>;
}

/** Lets the pages of the first run keep the rest of the application away, and try a dictation in their own window. */
export function registerOnboardingChannels(
  hub: Hub,
  { shell, windows, presses, logger }: OnboardingChannelNeeds,
): void {
  const { input, pill, controlPanel } = windows;
  const onboarding = new Onboarding({ ...windows, presses });
  hub.handle(onboardingMembers, {
    setOnboardingWindowMode: (_window, mode) => controlPanel.setOnboardingWindowMode(mode),
    setOnboardingActive(_window, active) {
      if (typeof active !== 'boolean') return false;
      const opens = !active && input.now.onboardingActive;
      onboarding.setOnboardingActive(active);
      if (opens) logger.info('Ready for input');
      return true;
    },
  });

  // The gate is shut until the pill's page has said that the first run is over. A new page of the control panel leaves
  // it as it is: opening that window must not cost the dictation under way.
  input.change({ onboardingActive: true });
  const forgetDemo = relayOnboardingDemo(hub, onboarding);
  input.on('changed', ({ onboardingDemoKind }) => {
    if (!onboardingDemoKind) forgetDemo();
  });
  // A demo ends with the page that shows it, and with the one that records it
  shell.on('opened', (window) => {
    window.on('document-start', () => {
      if (window !== pill.window && window !== controlPanel.window) return;
      onboarding.endOnboardingDemo();
      if (window === pill.window) onboarding.setOnboardingActive(true);
    });
    for (const end of ['hide', 'page-gone', 'closed'] as const) {
      window.on(end, () => window === controlPanel.window && onboarding.endOnboardingDemo());
    }
  });
}
