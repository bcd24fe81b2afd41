/*
 * Renders the first run as one shell around whichever step the flow is on. The flow hook supplies
 * the current step, the history and the moves between steps, and a switch on the step name picks
 * the view. The alert dialog and the sign-in wait are held here, above the steps, because the
 * dialog is drawn beside the step and the wait also decides whether the shell offers a way back.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { onboardingChapter } from '../../onboarding/steps.ts';
import { type OnboardingFlowState, useOnboardingFlow } from '../../onboarding/useOnboardingFlow.ts';
import { AlertDialog, type ShowAlertDialog, useDialogs } from '../kit/dialogs/index.ts';
import { CloudStep } from './cloud/CloudStep.tsx';
import { OnboardingShell } from './frame/OnboardingShell.tsx';
import { LocalModelStep } from './local/LocalModelStep.tsx';
import { ProviderStep } from './provider/ProviderStep.tsx';
import { DemoStep } from './steps/DemoStep.tsx';
import { FinishStep } from './steps/FinishStep.tsx';
import { HotkeyStep } from './steps/HotkeyStep.tsx';
import { PermissionsStep } from './steps/PermissionsStep.tsx';
import { SetupChoiceStep } from './steps/SetupChoiceStep.tsx';

interface CurrentStepProps {
  flow: OnboardingFlowState;
  showAlertDialog: ShowAlertDialog;
  waiting: boolean;
  onWaitingChange(waiting: boolean): void;
}

/**
 * What is left in signIn, waiting and onWaitingChange, goes to the cloud step alone.
 */
function CurrentStep({ flow, showAlertDialog, ...signIn }: CurrentStepProps) {
  // The suffix decides: 'local-assistant' gives 'assistant' and 'local-dictation' gives
  // 'dictation'. Steps such as 'cloud' also get 'dictation', but their cases never read it.
  const job = flow.step.endsWith('-assistant') ? 'assistant' : 'dictation';
  switch (flow.step) {
    case 'dictation-hotkey':
      return <HotkeyStep flow={flow} />;
    case 'setup-choice':
      return <SetupChoiceStep onSelect={flow.chooseSetupMode} />;
    case 'byok-dictation':
    case 'byok-assistant':
      return <ProviderStep job={job} flow={flow} />;
    case 'local-dictation':
    case 'local-assistant':
      return <LocalModelStep job={job} flow={flow} showAlertDialog={showAlertDialog} />;
    case 'dictation-demo':
      return <DemoStep flow={flow} />;
    case 'cloud':
      return <CloudStep flow={flow} {...signIn} />;
    case 'finish':
      return <FinishStep flow={flow} />;
    // A step name without a case above ends up on the permissions view, so a new step needs its
    // own case.
    default:
      return <PermissionsStep flow={flow} showAlertDialog={showAlertDialog} />;
  }
}

/** Takes someone who has never seen Orvane to a first dictation. */
export function OnboardingFlow({ onComplete }: { onComplete(): void }) {
  const { t } = useTranslation();
  const flow = useOnboardingFlow(onComplete);
  const { alertDialog, showAlertDialog, hideAlertDialog } = useDialogs();
  const [waitsForSignIn, setWaitsForSignIn] = useState(false);
  // With an empty history there is nothing to return to, and during a sign-in going back would
  // unmount the step that awaits its result.
  const canGoBack = flow.session.history.length > 0 && !waitsForSignIn;
  return (
    <OnboardingShell
      compact={flow.isCompact}
      stepKey={flow.step}
      onBack={canGoBack ? flow.goBack : undefined}
      chapter={onboardingChapter(flow.step, flow.steps, flow.cloudAvailable)}
      footnote={t('onboarding.finish.settingsNote')}
      notice={flow.notice}
    >
      <CurrentStep
        flow={flow}
        showAlertDialog={showAlertDialog}
        waiting={waitsForSignIn}
        onWaitingChange={setWaitsForSignIn}
      />
      <AlertDialog {...alertDialog} onOpenChange={hideAlertDialog} onOk={hideAlertDialog} />
    </OnboardingShell>
  );
}
