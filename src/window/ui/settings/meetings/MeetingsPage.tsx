import { useTranslation } from 'react-i18next';
import type { DiarizationEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { forMachine } from '../../../machine.ts';
import { useSpeakerModels } from '../../../meetings/recording/useSpeakerModels.ts';
import { isDiarizerUsable } from '../../../meetings/reprocess/index.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import type { JobTag, ModelJob } from '../../../settings/jobs/jobs.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { usePostMeetingEngines } from '../../../settings/models/usePostMeetingEngines.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { openVoices, useSettingsNavigation } from '../settingsNavigation.ts';
import {
  laneRunStep,
  RunSteps,
  SettingsButton,
  SettingsCardSection,
  SettingsPageHeader,
  SettingsPageSection,
  SettingsSegmentedRow,
  SettingsSelectRow,
  SettingsToggleRow,
  sheetCaption,
} from '../shared/index.ts';
import { ShortcutSlotRow } from '../shortcuts/ShortcutSlotRow.tsx';
import { useShortcutSlots } from '../shortcuts/useShortcutSlots.ts';
import { ConsentSection } from './ConsentSection.tsx';
import { PostMeetingSection } from './PostMeetingSection.tsx';

/** How alike a voice must be to a saved one to get its name. */
const SPEAKER_MATCH_PRESETS = [
  [0.85, 'settingsView.meetings.match.strict'],
  [0.8, 'settingsView.meetings.match.careful'],
  [0.75, 'settingsView.meetings.match.balanced'],
  [0.7, 'settingsView.meetings.match.eager'],
  [0, 'settingsView.meetings.match.never'],
] as const;
const USUAL_SPEAKER_MATCH = 0.75;

function StartingSection() {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const { meeting: slot } = useShortcutSlots();
  const isMuted = !state.notificationsEnabled;
  const notification = (description: string) => ({
    disabled: isMuted,
    description: isMuted ? t('settingsView.meetings.notificationsOff') : description,
  });

  return (
    <SettingsCardSection id="starting" label={t('settingsView.meetings.starting')}>
      <SettingsToggleRow
        id="meeting-detection"
        title={t('settingsView.meetings.detect')}
        {...notification(t('settingsView.meetings.detectDescription'))}
        checked={state.notifyMeetingDetection}
        onChange={state.setNotifyMeetingDetection}
      />
      <SettingsToggleRow
        id="calendar-reminders"
        title={t('settingsView.meetings.remind')}
        {...notification(t('settingsView.meetings.remindDescription'))}
        checked={state.notifyCalendarReminders}
        onChange={state.setNotifyCalendarReminders}
      />
      <SettingsToggleRow
        nested
        id="calls-only"
        disabled={isMuted || !state.notifyCalendarReminders}
        title={t('settingsView.meetings.callsOnly')}
        description={
          isMuted || state.notifyCalendarReminders
            ? t('settingsView.meetings.callsOnlyDescription')
            : t('settingsView.meetings.callsOnlyNeedsReminders')
        }
        checked={state.notifyCalendarCallsOnly}
        onChange={state.setNotifyCalendarCallsOnly}
      />
      <ShortcutSlotRow
        id="meeting-key"
        slot={slot}
        title={t('settingsView.meetings.shortcut')}
        description={t('settingsView.meetings.shortcutDescription')}
      />
      <SettingsSegmentedRow
        id="meeting-layout"
        title={t('settingsView.meetings.layout')}
        description={t('settingsView.meetings.layoutDescription')}
        options={[
          { value: 'full-width', label: t('settingsView.meetings.layoutFull') },
          { value: 'side-panel', label: t('settingsView.meetings.layoutSide') },
        ]}
        value={state.meetingHotkeyLayoutMode}
        onChange={state.setMeetingHotkeyLayoutMode}
      />
    </SettingsCardSection>
  );
}

function SpeakersSection({ diarizers }: { diarizers: readonly DiarizationEngine[] }) {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const { models, fetchModels } = useSpeakerModels();
  const isPreset = SPEAKER_MATCH_PRESETS.some(([likeness]) => likeness === state.speakerAutoApplyThreshold);

  return (
    <SettingsCardSection
      id="speakers"
      label={t('settingsView.meetings.speakers')}
      meta={<TextLink onClick={openVoices}>{t('settingsView.meetings.manageVoices')}</TextLink>}
    >
      <SettingsToggleRow
        id="identify-speakers"
        title={t('settings.meeting.speakerDetection.title')}
        description={t('settingsView.meetings.identifyDescription')}
        checked={state.speakerDiarizationEnabled}
        onChange={state.setSpeakerDiarizationEnabled}
      />
      {models !== 'ready' && (
        <CardRow id="speaker-models" title={t('notes.speaker.pill.noModels')}>
          <SettingsButton busy={models === 'fetching'} onClick={fetchModels}>
            {t('common.download')}
          </SettingsButton>
        </CardRow>
      )}
      {diarizers.length > 1 && (
        <SettingsSelectRow
          id="diarizer"
          title={t('settingsView.meetings.diarizer')}
          description={t('settings.meeting.postMeeting.diarizerDescription')}
          options={diarizers.map((diarizer) => ({
            value: diarizer.id,
            label: diarizer.label,
            disabled: !isDiarizerUsable(diarizer),
          }))}
          value={state.postMeetingDiarizerId}
          onValueChange={state.setPostMeetingDiarizerId}
        />
      )}
      <SettingsSelectRow
        id="saved-voices"
        title={t('settingsView.meetings.namePeople')}
        description={t('settingsView.meetings.namePeopleDescription')}
        options={SPEAKER_MATCH_PRESETS.map(([value, key]) => ({ value, label: t(key) }))}
        value={isPreset ? state.speakerAutoApplyThreshold : USUAL_SPEAKER_MATCH}
        onValueChange={state.setSpeakerAutoApplyThreshold}
      />
    </SettingsCardSection>
  );
}

export function MeetingsPage() {
  const { t } = useTranslation();
  const { openPicker } = useSettingsNavigation();
  const list = usePostMeetingEngines();
  const lanes = useJobLanes();
  const pick = (job: ModelJob, step: string, tag: JobTag) => () =>
    openPicker(job, sheetCaption(t('settingsView.pages.meetings'), step), tag);
  const pickEngine = pick('postMeeting', t('settingsView.meetings.steps.afterLower'), 'postMeeting');

  const steps = [
    laneRunStep(
      t('settingsView.meetings.steps.live'),
      lanes.liveMeeting,
      t,
      pick('liveMeeting', t('settingsView.meetings.steps.liveLower'), 'liveMeeting'),
    ),
    laneRunStep(t('settingsView.meetings.steps.after'), lanes.postMeeting, t, pickEngine),
    laneRunStep(
      t('settingsView.meetings.steps.summary'),
      lanes.summary,
      t,
      pick('noteFormatting', t('settingsView.meetings.steps.summaryLower'), 'summary'),
    ),
  ];

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.meetings')}
        description={t('settingsView.meetings.description')}
      />
      <SettingsPageSection
        id="runs"
        label={t('settingsView.meetings.runs')}
        meta={t(forMachine('settingsView.meetings.runsMetaMac', 'settingsView.meetings.runsMetaComputer'))}
      >
        <RunSteps steps={steps} />
      </SettingsPageSection>
      <PostMeetingSection lane={lanes.postMeeting} list={list} onOpenPicker={pickEngine} />
      <StartingSection />
      <SpeakersSection diarizers={list.diarizers} />
      <ConsentSection />
    </>
  );
}
