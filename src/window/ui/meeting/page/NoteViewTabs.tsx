import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type AvailableNoteTabs,
  NOTE_TABS,
  type NoteTab,
  noteTabId,
  noteTabPanelId,
} from '../../../../shared/meetings/view/index.ts';
import { Tabs, TabsList, TabsTrigger } from '../../kit/controls/index.ts';
import { RecordingWave } from '../recording/LiveTranscribeButton.tsx';

const LABELS = {
  summary: 'notes.editor.summaryTab',
  transcript: 'notes.editor.transcript',
  notes: 'notes.editor.notes',
};

const SUMMARY_MARKS = {
  writing: { label: 'notes.summaryStream.writing', look: 'animate-pulse bg-accent' },
  stale: { label: 'notes.editor.staleIndicator', look: 'bg-warning' },
};

interface NoteViewTabsProps {
  active: NoteTab;
  available: AvailableNoteTabs;
  onChange(tab: NoteTab): void;
  /** A click on the user's own text, where he then types. */
  onWrite(): void;
  isRecording: boolean;
  summary: keyof typeof SUMMARY_MARKS | null;
  /** At the end of the row. */
  tools: ReactNode;
}

export function NoteViewTabs({
  active,
  available,
  onChange,
  onWrite,
  isRecording,
  summary,
  tools,
}: NoteViewTabsProps) {
  const { t } = useTranslation();
  const mark = summary && SUMMARY_MARKS[summary];
  return (
    <Tabs
      value={active}
      className="mt-3.5 flex flex-wrap items-center justify-between gap-x-3 gap-y-1"
      onValueChange={(tab) => onChange(tab as NoteTab)}
    >
      <TabsList aria-label={t('notes.editor.viewsAria')}>
        {NOTE_TABS.filter((tab) => available[tab]).map((tab) => (
          <TabsTrigger
            key={tab}
            value={tab}
            id={noteTabId(tab)}
            aria-controls={noteTabPanelId(tab)}
            // Keys that walk the tabs keep the focus
            onClick={({ detail }) => tab === 'notes' && detail > 0 && onWrite()}
          >
            {tab === 'transcript' && isRecording && <RecordingWave />}
            {t(LABELS[tab])}
            {tab === 'summary' && mark && (
              <span
                role="img"
                aria-label={t(mark.label)}
                title={t(mark.label)}
                className={`size-1.5 rounded-full ${mark.look}`}
              />
            )}
          </TabsTrigger>
        ))}
      </TabsList>
      {tools}
    </Tabs>
  );
}
