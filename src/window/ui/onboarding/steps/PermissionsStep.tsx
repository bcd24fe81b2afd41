/*
 * Asks for the permissions that dictation uses and lets the user go on once the microphone is
 * granted. The step calls `usePermissions` once and passes the result to the rows and the notices,
 * so they show the same state. A row gets its granted flag from outside and keeps only its own
 * busy state while a request runs. The platform decides which rows appear, and the filled button
 * moves from the microphone to the next row as soon as the microphone is granted.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { isMac } from '../../../machine.ts';
import type { OnboardingFlowState } from '../../../onboarding/useOnboardingFlow.ts';
import type { ScreenContextChoice } from '../../../onboarding/useScreenContextChoice.ts';
import {
  ACCESSIBILITY_SKIPPED_KEY,
  areRequiredPermissionsMet,
} from '../../../permissions/requiredPermissions.ts';
import { canManageSystemAudioInApp } from '../../../permissions/systemAudioAccess.ts';
import { usePermissions } from '../../../permissions/usePermissions.ts';
import { useSystemAudioPermission } from '../../../permissions/useSystemAudioPermission.ts';
import { useTypingAccess } from '../../../permissions/useTypingAccess.ts';
import { writePreference } from '../../../preferences.ts';
import { AppWordmark } from '../../kit/brand/AppWordmark.tsx';
import { Button } from '../../kit/controls/index.ts';
import type { ShowAlertDialog } from '../../kit/dialogs/index.ts';
import { type Icon, KeyboardIcon, MicrophoneIcon, MonitorIcon, WaveformIcon } from '../../kit/icons/index.ts';
import { Callout } from '../../kit/page/index.ts';
import { Badge, SuccessNote } from '../../kit/texts/index.ts';
import { DesktopQuestion } from '../../settings/widgets/DesktopQuestion.tsx';
import { PermissionNotices } from '../../settings/widgets/permissionNotices.tsx';
import { CloudSignInLine } from '../cloud/CloudSignInLine.tsx';
import { ContinueButton, OnboardingBackButton } from '../frame/OnboardingShell.tsx';
import { OnboardingCard, OnboardingRow } from '../frame/pieces.tsx';
import { StepTitle } from '../frame/StepPage.tsx';
import { VoiceToText } from './VoiceToText.tsx';

/**
 * Derived from the hook's return value, so a change to the hook reaches the props below through
 * the type checker.
 */
type Permissions = ReturnType<typeof usePermissions>;

interface PermissionRowProps {
  icon: Icon;
  title: string;
  description: string;
  granted: boolean;
  /** It is the one to press next. */
  required?: boolean;
  optional?: boolean;
  disabled?: boolean;
  /**
   * The resolved value is ignored, but the promise must settle: the row stays busy until it does.
   */
  onRequest(): Promise<unknown>;
}

/**
 * `icon` and `title` travel on in `row` to the layout component, and the title is also the
 * button's accessible description, since several rows show the same button text.
 */
function PermissionRow({
  description,
  granted,
  required,
  optional,
  disabled,
  onRequest,
  ...row
}: PermissionRowProps) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  function request(): void {
    setBusy(true);
    // `finally` frees the button after a refusal or an error as well, so the user can try again.
    void onRequest().finally(() => setBusy(false));
  }
  // The success note waits for both the grant and the end of the request. If `granted` turns true
  // while the request is still pending, the loading button stays until the promise settles.
  return (
    <OnboardingRow
      {...row}
      body={description}
      badge={optional && <Badge>{t('onboarding.permissions.optional')}</Badge>}
    >
      {granted && !isBusy ? (
        <SuccessNote>{t('onboarding.rehaul.permissions.enabled')}</SuccessNote>
      ) : (
        <Button
          size="sm"
          variant={required ? 'default' : 'outline'}
          aria-description={row.title}
          disabled={isBusy || disabled}
          onClick={request}
        >
          {isBusy ? t('common.loading') : t('onboarding.rehaul.permissions.enable')}
        </Button>
      )}
    </OnboardingRow>
  );
}

/**
 * Accessibility gets the filled button only after the microphone is granted, which keeps the
 * emphasis on one step at a time. System audio is optional, and its button is disabled where that
 * access cannot be managed from within the app.
 */
function MacRows({ permissions }: { permissions: Permissions }) {
  const { t } = useTranslation();
  const systemAudio = useSystemAudioPermission();
  return (
    <>
      <PermissionRow
        icon={KeyboardIcon}
        title={t('onboarding.permissions.accessibilityTitle')}
        description={t('onboarding.rehaul.permissions.accessibilityDescription')}
        granted={permissions.accessibilityPermissionGranted}
        required={permissions.micPermissionGranted}
        onRequest={permissions.requestAccessibilityPermission}
      />
      <PermissionRow
        icon={WaveformIcon}
        title={t('onboarding.rehaul.permissions.systemAudioTitle')}
        description={t('onboarding.rehaul.permissions.systemAudioDescription')}
        granted={systemAudio.granted}
        optional
        disabled={!canManageSystemAudioInApp(systemAudio)}
        onRequest={systemAudio.request}
      />
    </>
  );
}

/** Some Linux desktops ask before a program may type into others. */
function TypingRow({ isNext }: { isNext: boolean }) {
  const { t } = useTranslation();
  const { askedBy, isGranted, explanation, request } = useTypingAccess();
  // With no asking party there is nothing to grant, so the row disappears. The hooks stand above
  // this return because React needs them to run in the same order on each render.
  if (!askedBy) return null;
  return (
    <>
      <PermissionRow
        icon={KeyboardIcon}
        title={t('typingPermission.title')}
        description={t(explanation)}
        granted={isGranted}
        required={isNext}
        onRequest={request}
      />
      {!isGranted && (
        <div className="flex justify-center pb-4">
          <DesktopQuestion askedBy={askedBy} />
        </div>
      )}
    </>
  );
}

interface PermissionsProps {
  permissions: Permissions;
  screenContext: ScreenContextChoice;
}

function PermissionRows({ permissions, screenContext }: PermissionsProps) {
  const { t } = useTranslation();
  // The microphone row is marked as required at all times; its emphasis ends by itself, because a
  // granted row shows a note in place of the button. Screen context counts as granted only if the
  // feature is enabled and the permission is there: with the permission given but the feature off,
  // the row still offers its button. Linux gets no such row.
  return (
    <OnboardingCard>
      <PermissionRow
        icon={MicrophoneIcon}
        title={t('onboarding.permissions.microphoneTitle')}
        description={t('onboarding.rehaul.permissions.microphoneDescription')}
        granted={permissions.micPermissionGranted}
        required
        onRequest={permissions.requestMicPermission}
      />
      {isMac() && <MacRows permissions={permissions} />}
      <TypingRow isNext={permissions.micPermissionGranted} />
      {bridge.getPlatform() !== 'linux' && (
        <PermissionRow
          icon={MonitorIcon}
          title={t('onboarding.rehaul.permissions.screenContextTitle')}
          description={t('onboarding.rehaul.permissions.screenContextDescription')}
          granted={screenContext.enabled && screenContext.granted}
          optional
          onRequest={screenContext.request}
        />
      )}
    </OnboardingCard>
  );
}

interface PermissionsStepProps {
  flow: Pick<OnboardingFlowState, 'session' | 'screenContext' | 'goOn' | 'goBack'>;
  showAlertDialog: ShowAlertDialog;
}

/**
 * The flow supplies navigation and the screen context choice, while the dialog callback goes to
 * `usePermissions`.
 */
export function PermissionsStep({ flow, showAlertDialog }: PermissionsStepProps) {
  const { t } = useTranslation();
  const permissions = usePermissions(showAlertDialog);

  function proceed(): void {
    // Accessibility does not block Continue on a Mac, so going on without it is recorded as a
    // skip. The record is written before `goOn`, so it is already in place when the flow moves.
    if (isMac() && !permissions.accessibilityPermissionGranted)
      writePreference(ACCESSIBILITY_SKIPPED_KEY, true);
    flow.goOn();
  }

  // The relaunch hint needs a Mac, the feature enabled and a pending relaunch. Back appears only
  // if the session has a history to return to.
  return (
    <>
      <AppWordmark className="mt-2 self-start text-2xl/8" />
      <VoiceToText />
      <StepTitle title={t('onboarding.rehaul.permissions.title')} />
      <p className="mt-2 text-[15px]/6 text-muted-foreground">
        {t('onboarding.rehaul.permissions.subtitle')}
      </p>
      <div className="mt-5 flex flex-col gap-3.5">
        <PermissionRows permissions={permissions} screenContext={flow.screenContext} />
        {isMac() && flow.screenContext.enabled && flow.screenContext.needsRelaunch && (
          <Callout>{t('dictationAgent.screenContext.relaunchHint')}</Callout>
        )}
        <PermissionNotices permissions={permissions} tone="quiet" />
        <div className="flex gap-2">
          {flow.session.history.length > 0 && <OnboardingBackButton onClick={flow.goBack} />}
          <ContinueButton
            className="flex-1"
            disabled={!areRequiredPermissionsMet(permissions.micPermissionGranted)}
            onClick={proceed}
          />
        </div>
        <CloudSignInLine />
      </div>
    </>
  );
}
