/*
 * Draws the settings page for dictation: a summary of the steps that a recording runs through,
 * then the sections that change them. `DictationPage` reads the shortcut slots and the job lanes
 * and hands them down, so the summary and the sections below it show the same state. Toggles write
 * straight to the settings store and the page draws itself again from there, so there is no save
 * step. The only state kept here is whether the instructions dialog is open.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getTranscriptionProvider } from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { bridge } from '../../../bridge/index.ts';
import type { HotkeyMode } from '../../../hotkeys/index.ts';
import { supportsLiveTranscriptionPreview } from '../../../recording/rules/dictationPreview.ts';
import { jobRoute, type SettingsFields, useSettingsStore } from '../../../settings/index.ts';
import { type JobLane, lacksModel, laneWarningText } from '../../../settings/jobs/jobLanes.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { Card } from '../../kit/cards/index.ts';
import { KeyboardIcon } from '../../kit/icons/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { PromptStudioDialog } from '../prompts/PromptStudio.tsx';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  ChangeLink,
  laneRunStep,
  PermissionRow,
  RunSteps,
  runStep,
  SettingsCardSection,
  SettingsPageHeader,
  SettingsPageSection,
  SettingsSegmentedRow,
  SettingsToggleRow,
  SettingsWarningStrip,
  sheetCaption,
} from '../shared/index.ts';
import { ShortcutSlotRow } from '../shortcuts/ShortcutSlotRow.tsx';
import { type ShortcutSlot, useShortcutSlots } from '../shortcuts/useShortcutSlots.ts';
import { LinuxPttSetupInfo } from '../widgets/permissionNotices.tsx';
import { MicrophoneSection } from './MicrophoneSection.tsx';
import { PillSection } from './PillSection.tsx';
import { TranslationSection } from './TranslationSection.tsx';
import { WaylandPasteSection } from './WaylandPasteSection.tsx';

/**
 * Shows the dictation key and, where there is a choice, whether it is tapped or held. `modeInfo`
 * decides what can be offered; the store only holds what the user picked.
 */
function ShortcutSection({ slot, modeInfo }: { slot: ShortcutSlot; modeInfo: HotkeyMode }) {
  const { t } = useTranslation();
  const { activationMode, setActivationMode } = useSettingsStore();
  const { supportsPushToTalk: canHold, pushToTalkUnavailableReason, isUsingNativeShortcut } = modeInfo;
  const isLinux = bridge.getPlatform() === 'linux';
  // Describes the mode in force. It gives way to the reason why holding is unavailable, unless
  // consent is still awaited.
  const howItWorks =
    activationMode === 'push'
      ? t('settingsView.dictation.holdDescription')
      : t('settingsView.dictation.tapDescription');

  // The tap-or-hold row is left out only for a native shortcut off Linux. A saved 'push' stays
  // selected even when `canHold` is false: its option is disabled, but 'tap' can still be chosen.
  // The Linux setup notice needs all three conditions, so with a native shortcut on Linux the row
  // appears without the notice.
  return (
    <SettingsPageSection id="shortcut" label={t('settingsView.dictation.shortcut')}>
      <Card>
        <ShortcutSlotRow
          id="dictation-key"
          slot={slot}
          addAs="link"
          title={t('settingsView.dictation.shortcutRow')}
          description={t('settingsView.dictation.shortcutRowDescription')}
        />
        {modeInfo.consent === 'awaited' && (
          <PermissionRow
            icon={KeyboardIcon}
            title={t('hotkeyConsent.title')}
            description={t('hotkeyConsent.question')}
            granted={false}
            onRequest={modeInfo.requestConsent}
          />
        )}
        {(isLinux || !isUsingNativeShortcut) && (
          <SettingsSegmentedRow
            id="tap-or-hold"
            title={t('settingsView.dictation.tapOrHold')}
            description={
              // While his consent is awaited, the row above says what is missing
              canHold || modeInfo.consent === 'awaited'
                ? howItWorks
                : pushToTalkUnavailableReason || t('windows.pttUnavailable')
            }
            options={[
              { value: 'tap', label: t('common.tap') },
              { value: 'push', label: t('common.hold'), disabled: !canHold },
            ]}
            value={activationMode}
            onChange={setActivationMode}
          />
        )}
      </Card>
      {isLinux && !isUsingNativeShortcut && activationMode === 'push' && (
        <LinuxPttSetupInfo isAvailable={canHold} />
      )}
    </SettingsPageSection>
  );
}

/**
 * Follows the route of the dictation job to its model and asks whether text can be shown while the
 * user speaks.
 */
function canPreview(settings: SettingsFields): boolean {
  const { mode, provider, model } = jobRoute(settings, 'dictation');
  // A provider that the registry doesn't know gives an empty list, so `streams` ends up false
  // instead of the page failing.
  const models = getTranscriptionProvider(provider)?.models ?? [];
  // The id must match as well: another streaming model of the same provider doesn't count.
  const streams = models.some(({ id, streaming }) => id === model && streaming);
  return supportsLiveTranscriptionPreview(mode, streams);
}

/**
 * What the page shares with this section, so that its warning and its dialog agree with the tidy
 * step in the summary.
 */
interface AfterSpeakingProps {
  tidying: JobLane;
  tidyCaption: string;
  /**
   * Opens the same model picker as the tidy step at the top of the page.
   */
  onChooseTidying(): void;
}

function AfterSpeakingSection({ tidying, tidyCaption, onChooseTidying }: AfterSpeakingProps) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const [isEditing, setEditing] = useState(false);
  // Gates only what the preview toggle shows. With a saved value of true and a model that can't
  // preview, the toggle is off and disabled, yet the store keeps true, so the choice is back once
  // a suitable model is chosen.
  const hasPreview = canPreview(state);

  // The warning strip depends on the lane alone, not on the toggle above it. Auto-paste stays
  // switchable when the clipboard isn't kept; just its description changes to say what it needs.
  return (
    <SettingsCardSection id="after" label={t('settingsView.dictation.after')}>
      <SettingsToggleRow
        id="tidy-up"
        title={t('settingsView.dictation.tidy')}
        description={t('settingsView.dictation.tidyDescription')}
        checked={state.useCleanupModel}
        onChange={state.setUseCleanupModel}
      >
        <TextLink disabled={!state.useCleanupModel} onClick={() => setEditing(true)}>
          {t('settingsView.dictation.editInstructions')}
        </TextLink>
      </SettingsToggleRow>
      {tidying.warning && (
        <SettingsWarningStrip
          action={
            <ChangeLink
              step={t('settingsView.dictation.tidy')}
              isMissing={lacksModel(tidying.warning)}
              onClick={onChooseTidying}
            />
          }
        >
          {laneWarningText(tidying.warning, t)}
        </SettingsWarningStrip>
      )}
      <SettingsToggleRow
        id="preview"
        disabled={!hasPreview}
        title={t('settingsView.dictation.preview')}
        description={
          hasPreview
            ? t('settingsView.dictation.previewDescription')
            : t('settingsView.dictation.previewUnavailable')
        }
        checked={hasPreview && state.showTranscriptionPreview}
        onChange={state.setShowTranscriptionPreview}
      />
      <SettingsToggleRow
        id="auto-paste"
        title={t('settingsView.dictation.autoPaste')}
        description={
          state.keepTranscriptionInClipboard
            ? t('settingsView.dictation.autoPasteDescription')
            : t('settingsView.dictation.autoPasteNeedsClipboard')
        }
        checked={state.autoPasteEnabled}
        onChange={state.setAutoPasteEnabled}
      />
      <SettingsToggleRow
        id="keep-clipboard"
        title={t('settingsView.dictation.keepClipboard')}
        description={t('settingsView.dictation.keepClipboardDescription')}
        checked={state.keepTranscriptionInClipboard}
        onChange={state.setKeepTranscriptionInClipboard}
      />
      <SettingsToggleRow
        id="auto-learn"
        title={t('settingsView.dictation.autoLearn')}
        description={t('settingsView.dictation.autoLearnDescription')}
        checked={state.autoLearnCorrections}
        onChange={state.setAutoLearnCorrections}
      />
      <PromptStudioDialog
        kind="cleanup"
        open={isEditing}
        onOpenChange={setEditing}
        eyebrow={tidyCaption}
        description={t('settingsView.instructions.cleanup')}
      />
    </SettingsCardSection>
  );
}

/**
 * `active` is passed on to the microphone section alone, because its level meter opens the
 * microphone.
 */
export function DictationPage({ active }: { active: boolean }) {
  const { t } = useTranslation();
  const { navigate, openPicker } = useSettingsNavigation();
  const { dictation: slot, modeInfo } = useShortcutSlots();
  const lanes = useJobLanes();
  // Any mode other than 'push' is described as tapping.
  const isHeld = useSettingsStore((state) => state.activationMode === 'push');
  const caption = (step: string) => sheetCaption(t('settingsView.pages.dictation'), step);
  // Used twice, as the caption of the model picker and as the eyebrow of the instructions dialog,
  // so both name the same step.
  const tidyCaption = caption(t('settingsView.dictation.steps.tidyLower'));
  const chooseTidying = () => openPicker('dictationCleanup', tidyCaption, 'cleanup');

  // In the order in which a recording passes through them. Only the first held shortcut is shown,
  // and with none set `runStep` receives undefined. Pressing the first step jumps to the anchor
  // 'shortcut', which must match the section id in `ShortcutSection`; the other two open the model
  // picker for their job.
  const steps = [
    runStep(
      t('settingsView.dictation.steps.press'),
      slot.held[0],
      isHeld ? t('settingsView.dictation.holdShort') : t('settingsView.dictation.tapShort'),
      t,
      () => navigate({ page: 'dictation', anchor: 'shortcut' }),
    ),
    laneRunStep(t('settingsView.dictation.steps.transcribe'), lanes.dictation, t, () =>
      openPicker('dictation', caption(t('settingsView.dictation.steps.transcribeLower')), 'dictation'),
    ),
    laneRunStep(t('settingsView.dictation.steps.tidy'), lanes.cleanup, t, chooseTidying),
  ];

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.dictation')}
        description={t('settingsView.dictation.description')}
      />
      <SettingsPageSection id="runs" label={t('settingsView.dictation.runs')}>
        <RunSteps steps={steps} />
      </SettingsPageSection>
      <ShortcutSection slot={slot} modeInfo={modeInfo} />
      <MicrophoneSection active={active} />
      <AfterSpeakingSection
        tidying={lanes.cleanup}
        tidyCaption={tidyCaption}
        onChooseTidying={chooseTidying}
      />
      <TranslationSection />
      <PillSection />
      <WaylandPasteSection />
    </>
  );
}
