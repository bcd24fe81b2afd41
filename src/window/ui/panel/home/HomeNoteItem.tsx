import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { HomeNote } from '../../../../shared/bridge/home.ts';
import type { NoteLabelLink } from '../../../../shared/bridge/labelRecords.ts';
import {
  counted,
  formatCount,
  formatDurationShort,
  formatUnits,
  meetingChips,
} from '../../../../shared/home/index.ts';
import { rememberNoteTab } from '../../../../shared/meetings/view/noteTabs.ts';
import { noteChipSummary } from '../../../labels/labelChips.ts';
import { openNote } from '../../../panel/panelNavigation.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { ArrowRightIcon, FileTextIcon, UsersIcon } from '../../kit/icons/index.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { TextLink } from '../../kit/texts/index.ts';
import { LabelChipRow } from '../../labels/LabelChip.tsx';
import { dotted } from './dotted.ts';
import { FEED_ROW, FeedTimeColumn } from './FeedTimeColumn.tsx';

const MOST_LABELS = 3;
const MOST_INITIALS = 2;
const CHIP_TEXTS = { chapters: 'home.meeting.chapters', actions: 'home.meeting.actions' };

export const HomeNoteItem = memo(function HomeNoteItem({
  note,
  time,
  links,
}: {
  note: HomeNote;
  time: string;
  links: NoteLabelLink[] | undefined;
}) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { participantCount: people, durationMs } = note;
  const isMeeting = note.noteType === 'meeting';
  const faces = people > 1 ? note.attendees.slice(0, MOST_INITIALS) : [];
  const open = () => openNote(note.id, note.folderId, note.spaceId);
  const openTranscript = () => {
    rememberNoteTab(note.id, 'transcript');
    open();
  };
  return (
    <div className={`${FEED_ROW} bg-surface-2/60`}>
      <FeedTimeColumn
        time={time}
        icon={isMeeting ? UsersIcon : FileTextIcon}
        kind={t(isMeeting ? 'notes.kind.meeting' : 'notes.kind.note')}
      />
      <div className="min-w-0 flex-1 space-y-1">
        <div className="flex items-center justify-between gap-3">
          <button
            type="button"
            dir="auto"
            className="kit-focusable truncate font-medium text-sm hover:underline"
            onClick={open}
          >
            {note.title.trim() || t(isMeeting ? 'home.meeting.untitledMeeting' : 'home.meeting.untitledNote')}
          </button>
          <span aria-hidden="true" className="flex flex-none items-center gap-0.5 kit-note">
            {faces.map(({ name, email }) => (
              <PersonAvatar key={`${name}|${email}`} email={email} displayName={name} size={20} />
            ))}
            {faces.length > 0 && people > faces.length && (
              <bdi>+{formatCount(people - faces.length, locale)}</bdi>
            )}
          </span>
        </div>
        <p className="kit-note">
          {dotted(
            durationMs > 0 && formatDurationShort(durationMs, t, locale),
            people > 1 && formatUnits('people', people, t, locale),
          )}
        </p>
        {note.preview && (
          <p dir="auto" className="wrap-anywhere line-clamp-2 text-[13px] text-muted-foreground">
            {note.preview}
          </p>
        )}
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1 pt-1">
          <LabelChipRow {...noteChipSummary(links, MOST_LABELS)} />
          {meetingChips(note).map(({ kind, count }) => (
            <span key={kind} className="rounded-full border border-border px-2 kit-note">
              {t(CHIP_TEXTS[kind], counted(count, locale))}
            </span>
          ))}
          <TextLink className="flex items-center gap-1" onClick={openTranscript}>
            {t('home.meeting.openTranscript')}
            <ArrowRightIcon size={12} className="rtl:-scale-x-100" />
          </TextLink>
        </div>
      </div>
    </div>
  );
});
