/*
 * Shows the search over labels, folders, notes and dictations in a dialog and goes to the chosen
 * row. The query and the space filter live inside the dialog's content, so they are gone once it
 * closes, while the chosen note is kept outside in refs that outlast it. A choice is first noted
 * in those refs, then navigation runs and closes the dialog. After that, words typed too early are
 * passed on to the note, and the closing handler decides who gets the focus.
 */
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SpaceItem } from '../../../../shared/bridge/noteRecords.ts';
import { spaceDisplayName } from '../../../notes/folderNames.ts';
import { catchTyping, sendTypingTo } from '../../../notes/typedAhead.ts';
import { wantPlace } from '../../../notes/wantedPlace.ts';
import type { SearchRow } from '../../../panel/commandSearchRows.ts';
import {
  openContainer,
  openLabel,
  openNote,
  setCommandSearchOpen,
  showDictation,
  usePanelStore,
} from '../../../panel/panelNavigation.ts';
import { useEverythingSearch } from '../../../panel/useCommandSearch.ts';
import { Button } from '../../kit/controls/index.ts';
import { ChevronDownIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { LabelDot } from '../../labels/LabelChip.tsx';
import { SearchDialog, SearchPalette } from './SearchPalette.tsx';

/**
 * A row of another kind leads nowhere and merely closes the search. The request to show more
 * transcripts must therefore be caught before it gets here, which EverythingSearch does.
 */
function goTo(row: SearchRow, query: string): void {
  if (row.kind === 'label') openLabel(row.label.id);
  else if (row.kind === 'container') openContainer(row.container.spaceId, row.container.folderId);
  else if (row.kind === 'note') {
    const { note } = row;
    // The wanted place is left before the note is opened, so that it is already there when the
    // note looks for it. A respelled query goes ahead of the typed one, since the place belongs to
    // the spelling that was actually found.
    if ('found' in note && note.found)
      wantPlace({ noteId: note.id, query: note.respelled ?? query, place: note.found });
    openNote(note.id, note.folder_id, note.space_id);
  } else if (row.kind === 'transcript') showDictation(row.transcription.id);
  setCommandSearchOpen(false);
}

/**
 * A spaceId of null means all spaces.
 */
interface SpaceFilterProps {
  spaces: readonly SpaceItem[];
  spaceId: number | null;
  onChange(spaceId: number | null): void;
  onClosed(): void;
}

function SpaceFilter({ spaces, spaceId, onChange, onClosed }: SpaceFilterProps) {
  const { t } = useTranslation();
  // Stays undefined for null and also for an id that is not in the list; the button then names all
  // spaces.
  const chosen = spaces.find(({ id }) => id === spaceId);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="secondary" size="sm">
          {chosen ? spaceDisplayName(chosen, t) : t('commandSearch.allSpaces')}
          <ChevronDownIcon size={12} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="end"
        onCloseAutoFocus={(event) => {
          // Otherwise the closing menu would put the focus back on its button, and the next
          // letters would miss the text field.
          event.preventDefault();
          onClosed();
        }}
      >
        <DropdownMenuItem onSelect={() => onChange(null)}>{t('commandSearch.allSpaces')}</DropdownMenuItem>
        <DropdownMenuSeparator />
        {spaces.map((space) => (
          <DropdownMenuItem key={space.id} onSelect={() => onChange(space.id)}>
            {spaceDisplayName(space, t)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * The query is what was searched for; typedOn is what came between Enter and the answer and is not
 * part of it.
 */
type Choose = (row: SearchRow, query: string, typedOn: string) => void;

function EverythingSearch({ onChoose }: { onChoose: Choose }) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const [spaceId, setSpaceId] = useState<number | null>(null);
  // What remains in found goes straight to the palette as its props, so a new field of this hook
  // lands there too.
  const { spaces, filter, hasLabels, showMoreTranscripts, ...found } = useEverythingSearch(query, spaceId);
  // A token without a label means that a label was asked for by a name nobody uses, which gets an
  // empty text of its own.
  const { token, label } = filter;
  const nothingFound = query.trim() ? t('commandSearch.noResults') : t('commandSearch.emptyState');
  const headings = {
    label: t('labels.search.section'),
    container: t('commandSearch.sections.jumpTo'),
    note: label ? (
      <>
        <LabelDot color={label.color} />
        {t('labels.search.labelled', { name: label.name })}
      </>
    ) : (
      t('commandSearch.sections.notes')
    ),
    transcript: t('commandSearch.sections.transcripts'),
  };
  return (
    <SearchPalette
      {...found}
      query={query}
      onQueryChange={setQuery}
      inputRef={input}
      placeholder={t('commandSearch.placeholder')}
      emptyText={token && !label ? t('labels.search.noLabel', { name: token }) : nothingFound}
      headings={headings}
      hint={hasLabels && t('labels.search.hint')}
      filter={
        spaces.length > 1 && (
          <SpaceFilter
            spaces={spaces}
            spaceId={spaceId}
            onChange={setSpaceId}
            onClosed={() => input.current?.focus()}
          />
        )
      }
      onChoose={(row, typedOn) =>
        row.kind === 'more-transcripts' ? showMoreTranscripts() : onChoose(row, query, typedOn)
      }
    />
  );
}

/** Finds labels, folders, notes and dictations, and goes there. */
export function CommandSearch() {
  const { t } = useTranslation();
  const isOpen = usePanelStore(({ commandSearchOpen }) => commandSearchOpen);
  // Set by a choice, read once the dialog is closed, and emptied by leaveFocus. For tents with "
  // and stoves" typed after Enter it holds the note's id and those last words.
  const found = useRef<{ noteId: number; typedOn: string } | null>(null);
  /** What was found takes the focus itself. */
  const takesFocus = useRef(false);
  const label = t('commandSearch.title');
  // As soon as it has closed: who types on means the note that he has found
  useEffect(() => {
    // Closing without choosing a note leaves nothing here, and typing is not redirected.
    if (isOpen || !found.current) return;
    catchTyping(label, found.current.typedOn);
    sendTypingTo(found.current.noteId);
  }, [isOpen, label]);
  // Has to stay below the hooks, which must run in the same order whether the search is open or
  // not.
  if (!isOpen) return null;
  function choose(...[row, query, typedOn]: Parameters<Choose>): void {
    // Must come before goTo, which closes the search and so sets off the effect that reads this.
    found.current = row.kind === 'note' ? { noteId: row.note.id, typedOn } : null;
    takesFocus.current = row.kind === 'note' || row.kind === 'transcript';
    goTo(row, query);
  }
  function leaveFocus(event: Event): void {
    // After a label or a folder the focus may return to where it was; a note or a dictation keeps
    // it.
    if (takesFocus.current) event.preventDefault();
    // Reset for the next opening, so that leaving with Escape gives the focus back as usual.
    takesFocus.current = false;
    found.current = null;
  }
  return (
    <SearchDialog open onOpenChange={setCommandSearchOpen} onCloseAutoFocus={leaveFocus}>
      <EverythingSearch onChoose={choose} />
    </SearchDialog>
  );
}
