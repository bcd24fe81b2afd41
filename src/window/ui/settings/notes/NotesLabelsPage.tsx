import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { useSettingsStore } from '../../../settings/index.ts';
import type { JobLane } from '../../../settings/jobs/jobLanes.ts';
import { jobLabel } from '../../../settings/jobs/jobs.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  LaneRow,
  SettingsCardSection,
  SettingsPageHeader,
  SettingsSegmentedRow,
  sheetCaption,
  whereLabel,
} from '../shared/index.ts';
import { GranolaImportRow } from './GranolaImportRow.tsx';
import { LabelsSection } from './LabelsSection.tsx';
import { NoteFilesRows } from './NoteFilesRows.tsx';

const whereSentence = (lane: JobLane, t: TFunction): string =>
  t('settingsView.where.sentence', { where: whereLabel(lane, t).text });

function summaryLaneText(lane: JobLane, t: TFunction): string {
  if (lane.inheritsFrom) return t('settingsView.notes.summarySameAsTidy');
  if (lane.logo === 'orvane') return t('settingsView.notes.summaryCloud');
  if (lane.where.kind === 'provider')
    return t('settingsView.notes.summaryProvider', { provider: lane.where.providerName });
  return lane.where.kind === 'selfHosted' ? t('settingsView.notes.summaryServer') : whereSentence(lane, t);
}

export function NotesLabelsPage() {
  const { t } = useTranslation();
  const { openPicker } = useSettingsNavigation();
  const { autoGenerateNoteTitle, setAutoGenerateNoteTitle } = useSettingsStore();
  const { summary, upload } = useJobLanes();
  const caption = (step: string) => sheetCaption(t('settingsView.pages.notes'), step);

  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.notes')}
        description={t('settingsView.notes.description')}
      />
      <SettingsCardSection id="summaries" label={t('settingsView.notes.summaries')}>
        <LaneRow
          id="summary-model"
          lane={summary}
          title={
            summary.model
              ? t('settingsView.notes.summaryModel', { model: summary.model })
              : t('settingsView.notes.summaryModelNone')
          }
          description={summaryLaneText(summary, t)}
          step={jobLabel('summary', t)}
          onChange={() =>
            openPicker('noteFormatting', caption(t('settingsView.notes.summariesLower')), 'summary')
          }
        />
        <SettingsSegmentedRow
          id="titles"
          title={t('settingsView.notes.titles')}
          description={t('settingsView.notes.titlesDescription')}
          options={[
            { value: 'auto', label: t('settingsPage.noteFormatting.titlesAuto') },
            { value: 'manual', label: t('settingsPage.noteFormatting.titlesManual') },
          ]}
          value={autoGenerateNoteTitle ? 'auto' : 'manual'}
          onChange={(when) => setAutoGenerateNoteTitle(when === 'auto')}
        />
        <LaneRow
          id="upload-model"
          lane={upload}
          title={
            upload.model
              ? t('settingsView.notes.uploadModel', { model: upload.model })
              : t('settingsView.notes.uploadModelNone')
          }
          description={whereSentence(upload, t)}
          step={jobLabel('upload', t)}
          onChange={() => openPicker('upload', caption(t('settingsView.notes.uploadLower')), 'upload')}
        />
      </SettingsCardSection>
      <LabelsSection />
      <SettingsCardSection id="files" label={t('settingsView.notes.files')}>
        <NoteFilesRows />
        <GranolaImportRow />
      </SettingsCardSection>
    </>
  );
}
