/*
 * Lets the user set the dictation hotkey and choose between tapping and holding it. The step reads
 * the hotkey from the onboarding flow, hands it to the capture card and to the mode choice, and
 * keeps Continue disabled while it is empty. The mode lives in the settings store, so a choice
 * goes through that store's setter and not through the flow. What the hook reports for the current
 * hotkey decides whether holding can be picked at all.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { useHotkeyModeInfo } from '../../../hotkeys/index.ts';
import type { OnboardingFlowState } from '../../../onboarding/useOnboardingFlow.ts';
import { readPreference } from '../../../preferences.ts';
import { getSettings, useSettingsStore } from '../../../settings/index.ts';
import { Button, SegmentedControl } from '../../kit/controls/index.ts';
import { LinuxPttSetupInfo } from '../../settings/widgets/permissionNotices.tsx';
import { ContinueButton, FooterSlotPortal } from '../frame/OnboardingShell.tsx';
import { OnboardingCard, OnboardingRow } from '../frame/pieces.tsx';
import { StepPage } from '../frame/StepPage.tsx';
import { HotkeyCaptureCard } from './HotkeyCaptureCard.tsx';

function HoldOrTap({ hotkey }: { hotkey: string }) {
  const { t } = useTranslation();
  const mode = useSettingsStore((settings) => settings.activationMode);
  // The fields left over after the named ones are gathered in `desktop`: the consent state, the
  // call that asks for it, and whether a native shortcut is in use.
  const { loaded, supportsPushToTalk, pushToTalkUnavailableReason, ...desktop } = useHotkeyModeInfo(
    'onboarding',
    hotkey,
  );
  const [isAsking, setAsking] = useState(false);
  const title = t('settingsView.dictation.tapOrHold');

  // Holding is the default of a new user only.
  useEffect(() => {
    // Nothing is written before `loaded`, because support is not settled until then. A stored
    // preference is not null and so stays untouched: with support and nothing stored the mode
    // becomes 'push', with 'tap' stored it remains 'tap'.
    const isOpen = loaded && supportsPushToTalk && readPreference('activationMode') === null;
    if (isOpen) getSettings().setActivationMode('push');
  }, [loaded, supportsPushToTalk]);

  function allow(): void {
    // Disables the button while the request is pending, so a second click cannot start another
    // one.
    setAsking(true);
    void desktop.requestConsent().then(() => setAsking(false));
  }

  // Without push-to-talk support the hold option is disabled, and the wrapper's tooltip gives the
  // reported reason, or a general text if that reason is null or empty.
  return (
    <>
      <OnboardingCard>
        {desktop.consent === 'awaited' && (
          <OnboardingRow title={t('hotkeyConsent.title')} body={t('hotkeyConsent.question')}>
            <Button size="sm" aria-description={t('hotkeyConsent.title')} disabled={isAsking} onClick={allow}>
              {isAsking ? t('common.loading') : t('onboarding.rehaul.permissions.enable')}
            </Button>
          </OnboardingRow>
        )}
        <OnboardingRow
          title={title}
          body={t(
            mode === 'push'
              ? 'onboarding.rehaul.dictationHotkey.holdDescription'
              : 'onboarding.rehaul.dictationHotkey.tapDescription',
          )}
        >
          <div
            title={
              supportsPushToTalk ? undefined : pushToTalkUnavailableReason || t('windows.pttUnavailable')
            }
          >
            <SegmentedControl
              size="sm"
              label={title}
              value={mode}
              onChange={getSettings().setActivationMode}
              options={[
                { value: 'tap', label: t('common.tap') },
                { value: 'push', label: t('common.hold'), disabled: !supportsPushToTalk },
              ]}
            />
          </div>
        </OnboardingRow>
      </OnboardingCard>
      {bridge.getPlatform() === 'linux' && !desktop.isUsingNativeShortcut && mode === 'push' && (
        <LinuxPttSetupInfo isAvailable={supportsPushToTalk} />
      )}
    </>
  );
}

export function HotkeyStep({
  flow,
}: {
  flow: Pick<OnboardingFlowState, 'hotkey' | 'isBusy' | 'leaveHotkeyStep'>;
}) {
  const { t } = useTranslation();
  // `flow.hotkey` is an object that the capture card receives whole; only the string inside it is
  // needed here.
  const { hotkey } = flow.hotkey;
  return (
    <StepPage
      className="max-w-150 pt-8"
      title={t('onboarding.rehaul.dictationHotkey.title')}
      lines={[
        t('onboarding.rehaul.dictationHotkey.titleLineOne'),
        t('onboarding.rehaul.dictationHotkey.titleLineTwo'),
      ]}
      description={t('onboarding.rehaul.dictationHotkey.description')}
    >
      <HotkeyCaptureCard {...flow.hotkey} />
      <HoldOrTap hotkey={hotkey} />
      <FooterSlotPortal>
        <ContinueButton disabled={!hotkey} loading={flow.isBusy} onClick={flow.leaveHotkeyStep} />
      </FooterSlotPortal>
    </StepPage>
  );
}
