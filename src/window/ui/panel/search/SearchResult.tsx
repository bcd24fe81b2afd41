/*
 * Draws one row of the search results. The different kinds of row are first brought into one
 * common shape of sign, title, place, details and end, and the markup then knows nothing but that
 * shape. A new kind of row therefore needs a case in the switch and no change to the drawing.
 */
import { memo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { withoutMarks } from '../../../../shared/notes/withoutMarks.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { type SearchRow, SNIPPET_LENGTH } from '../../../panel/commandSearchRows.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { formatRelativeTime } from '../../kit/dates/dateFormatting.ts';
import { ChatIcon, ChevronDownIcon, FolderIcon, LockIcon, MicrophoneIcon } from '../../kit/icons/index.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';
import { noteIconOf } from '../../notes/noteIcons.ts';

interface Face {
  sign: ReactNode;
  /** Empty for one that has none. */
  title: string;
  /**
   * Stands before the details, with a dot between them where both are there.
   */
  place?: string;
  details?: string | undefined;
  /**
   * The right-hand column: an age, a count or a hint, and empty where there is nothing to say.
   */
  end: string;
}

function faceOf(row: SearchRow, t: Translate, locale: string): Face {
  const age = (timestamp: string) => formatRelativeTime(timestamp, t, locale);
  switch (row.kind) {
    case 'label': {
      const { name, color, applied_count: count } = row.label;
      return { sign: <LabelDot color={color} />, title: name, end: t('notes.spaces.noteCount', { count }) };
    }
    case 'container': {
      // Without a folder the row leads to the space itself, which gets the lock.
      const Sign = row.container.folderId === null ? LockIcon : FolderIcon;
      return { sign: <Sign size={16} />, title: row.name, end: row.hint };
    }
    case 'note': {
      // Capitalised because JSX takes a lower-case name for an HTML element.
      const Sign = noteIconOf(row.note);
      return {
        sign: <Sign size={16} />,
        title: row.name,
        place: row.place,
        details: row.details,
        end: age(row.note.updated_at),
      };
    }
    case 'transcript':
      // The passage that matched is shown if there is one. A missing or empty passage falls back
      // to the whole text, which the row cuts off.
      return {
        sign: <MicrophoneIcon size={16} />,
        title: ('passage' in row.transcription && row.transcription.passage) || row.transcription.text,
        end: age(row.transcription.created_at),
      };
    case 'more-transcripts':
      return { sign: <ChevronDownIcon size={16} />, title: t('home.list.showMore'), end: '' };
    case 'conversation': {
      const { title, last_message, updated_at } = row.conversation;
      // The marks are removed before cutting, so the length counts visible text and no mark is cut
      // in half. A conversation without a last message gets empty details, which are not drawn.
      return {
        sign: <ChatIcon size={16} />,
        title,
        details: withoutMarks(last_message ?? '').slice(0, SNIPPET_LENGTH),
        end: age(updated_at),
      };
    }
  }
}

/**
 * The palette draws itself again with each letter and each move of the highlight; memo spares the
 * rows whose row object has stayed the same.
 */
export const SearchResult = memo(({ row }: { row: SearchRow }) => {
  const { t } = useTranslation();
  const { sign, title, place, details, end } = faceOf(row, t, useUiLocale());
  return (
    <>
      <span className="grid w-4 flex-none place-items-center text-muted-foreground">{sign}</span>
      <span className="flex min-w-0 flex-1 flex-col items-start">
        <bdi className={classNames('max-w-full truncate', title ? 'font-medium' : 'text-muted-foreground')}>
          {title || t('notes.list.untitled')}
        </bdi>
        {/* Each in the direction of its own language, which the end is cut off in */}
        <span className="flex w-full text-muted-foreground text-xs">
          {place && <bdi className="max-w-1/2 flex-none truncate">{place}</bdi>}
          {place && details && <span className="flex-none whitespace-pre"> · </span>}
          {details && <bdi className="truncate">{details}</bdi>}
        </span>
      </span>
      <span className="flex-none text-muted-foreground text-xs tabular-nums">{end}</span>
    </>
  );
});
