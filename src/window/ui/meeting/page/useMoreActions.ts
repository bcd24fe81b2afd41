import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptFormat } from '../../../../shared/bridge/imports.ts';
import { turnsToText } from '../../../../shared/meetings/view/index.ts';
import { isAppOwnedTitle, placeholderTitles } from '../../../../shared/notes/autoNoteTitle.ts';
import { noteLabelKey } from '../../../../shared/notes/noteKind.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { bridge } from '../../../bridge/index.ts';
import { fileManagerName } from '../../../notes/fileManagerName.ts';
import { noteDrafts } from '../../../notes/openNoteDrafts.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { titleNoteOnRequest } from '../../../reasoning/noteActions/index.ts';
import { useOrvaneCloudToast } from '../../../reasoning/noteActions/useOrvaneCloudToast.tsx';
import {
  AllDoneIcon,
  CopyIcon,
  FolderOpenIcon,
  RefreshArrowsIcon,
  SparklesIcon,
  TrashIcon,
} from '../../kit/icons/index.ts';
import { useUndoToast } from '../../kit/toasts/index.ts';
import type { MenuEntry, MenuGroups } from '../header/NoteMenus.tsx';
import { useCopyWithToast } from './useCopyWithToast.ts';
import type { MeetingNote } from './useMeetingNote.ts';

export type NoteDialog = 'reprocess' | 'delete';

const TRANSCRIPT_FORMATS: Readonly<Record<TranscriptFormat, string>> = {
  txt: 'notes.editor.asTranscriptText',
  srt: 'notes.editor.asSubtitles',
  md: 'notes.editor.asTranscriptMarkdown',
  json: 'notes.editor.asJson',
};

const NOTE_FORMATS = [
  ['md', 'notes.editor.asMarkdown'],
  ['txt', 'notes.editor.asPlainText'],
] as const;

/** Of what is on the screen. */
export const exportOptionsOf = (page: MeetingNote, t: Translate): MenuEntry[] =>
  page.tabs.active === 'transcript' && page.contents.hasTranscript
    ? Object.entries(TRANSCRIPT_FORMATS).map(([format, key]) => ({
        label: t(key),
        onSelect: () => page.onExportTranscript(format as TranscriptFormat),
      }))
    : NOTE_FORMATS.map(([format, key]) => ({
        label: t(key),
        onSelect: () => page.onExportNote(format, page.tabs.active),
      }));

function useGenerateTitle({ note, onTitleChange }: MeetingNote): MenuEntry {
  const { t } = useTranslation();
  const toast = useOrvaneCloudToast();
  const undoToast = useUndoToast();
  const [busy, setBusy] = useState(false);
  async function generate(): Promise<void> {
    setBusy(true);
    await noteDrafts.flush();
    const outcome = await titleNoteOnRequest(note.id).catch(() => null);
    setBusy(false);
    if (outcome?.success) {
      onTitleChange(note.id, outcome.title);
      if (isAppOwnedTitle(note, placeholderTitles(t)) || outcome.title === note.title) return;
      const takeBack = () => onTitleChange(note.id, note.title);
      return void undoToast(t('notes.editor.titleReplaced', { title: note.title }), takeBack);
    }
    const failure = { title: t('notes.editor.generateTitleFailed'), variant: 'destructive' } as const;
    if (outcome?.reason === 'no-model')
      toast({ ...failure, description: t('notes.editor.generateTitleNoModel') }, 'offer');
    else toast(failure);
  }
  return { label: t('notes.editor.generateTitle'), icon: SparklesIcon, busy, onSelect: generate };
}

export function useMoreActions(page: MeetingNote, openDialog: (dialog: NoteDialog) => void): MenuGroups {
  const { note, pass, transcript } = page;
  const { t } = useTranslation();
  const copy = useCopyWithToast();
  const attempt = useAttempt();
  const generateTitle = useGenerateTitle(page);
  const hasAudio = pass.hasAudio === true;
  const whyNotReprocess =
    (page.isRecording && 'notes.transcript.rebuildSkippedRecording') ||
    (pass.isRebuilding && 'notes.reprocess.busy');
  return [
    [!page.isRecording && generateTitle],
    [
      transcript.cleanTurns.length > 0 && {
        label: t('notes.editor.copyTranscript'),
        icon: CopyIcon,
        onSelect: () =>
          copy(turnsToText(transcript.cleanTurns, transcript.nameOf), t('notes.transcript.transcriptCopied')),
      },
      page.isEditable && {
        label: t('notes.editor.selectTurns'),
        icon: AllDoneIcon,
        onSelect() {
          page.tabs.choose('transcript');
          page.selection.begin();
        },
      },
    ],
    [
      hasAudio && {
        label: t('notes.reprocess.menu'),
        icon: RefreshArrowsIcon,
        whyNot: whyNotReprocess ? t(whyNotReprocess) : undefined,
        onSelect: () => openDialog('reprocess'),
      },
      hasAudio && {
        label: t('notes.editor.showAudio', { manager: fileManagerName() }),
        icon: FolderOpenIcon,
        onSelect: () => attempt(bridge.revealMeetingAudio(note.id), 'notes.transcript.audioMissing'),
      },
    ],
    [
      {
        label: t(noteLabelKey('delete', note)),
        icon: TrashIcon,
        destructive: true,
        onSelect: () => openDialog('delete'),
      },
    ],
  ];
}
