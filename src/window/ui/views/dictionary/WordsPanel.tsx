/*
 * Shows the dictionary's words with a field that adds to them and narrows them as it is typed in.
 * The words, the typed text and the import state all live in the `page` object passed in; only the
 * row being edited and the open confirmation are local. WordsPanel picks between the list and an
 * empty state, WordList adds the actions for the whole dictionary, and WordRows draws and edits
 * the matches. A callback for returning the focus to the field runs down through all three,
 * because rows disappear while they hold it.
 */
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { wordsMatching } from '../../../dictionary/dictionaryWords.ts';
import type { DictionaryPage } from '../../../dictionary/useDictionaryPage.ts';
import { WHISPER_DECODER_PROMPT_CHARS } from '../../../text/index.ts';
import { Card } from '../../kit/cards/index.ts';
import { Button, NameInput } from '../../kit/controls/index.ts';
import { ConfirmDialog } from '../../kit/dialogs/index.ts';
import { BookIcon, SparklesIcon, UploadIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { Footnote } from '../../kit/texts/index.ts';
import {
  EntryButtons,
  EntryField,
  EntryListHeading,
  EntryRow,
  entryHeight,
  NoMatches,
} from './entryParts.tsx';
import { ImportPanel } from './ImportPanel.tsx';

interface WordListProps {
  page: DictionaryPage;
  /** The row that had the focus is gone. */
  onRowLeft(): void;
}

/**
 * Draws the words that match the typed text and swaps the one being edited for an input. The input
 * starts from the word and keeps its own text until it is done, so nothing reaches `page` while
 * typing.
 */
function WordRows({ page, onRowLeft }: WordListProps) {
  const { t } = useTranslation();
  const { words, typed } = page;
  // Holds the word itself and not its position, so filtering or adding words cannot move the
  // editing to another row. The list's `keep` picks the row by the same value.
  const [editing, setEditing] = useState<string | null>(null);
  // A word is its own row key, so a renamed word becomes a new row.
  const rows = useMemo(() => wordsMatching(words, typed).map((key) => ({ key })), [words, typed]);
  // This list is mounted only while the dictionary has words, so no rows means that the filter
  // matched none. The return has to stay below the hooks, which React needs to run in the same
  // order on each render.
  if (rows.length === 0) return <NoMatches typed={typed} />;
  return (
    <VirtualRows
      role="list"
      aria-label={t('dictionary.yourDictionary')}
      rows={rows}
      heightOf={entryHeight}
      keep={({ key }) => key === editing}
    >
      {({ key: word }) => (
        <EntryRow>
          {word === editing ? (
            <NameInput
              className="-ms-3 h-8"
              aria-label={t('dictionary.editWord', { word })}
              defaultValue={word}
              onDone={(edited, by) => {
                // An empty or missing result leaves the word as it was; editing ends either way.
                if (edited) page.edit(word, edited);
                setEditing(null);
                // Only an ending by key sends the focus back to the field; after any other ending
                // it is left alone. The microtask lets this handler finish before the focus moves.
                if (by === 'key') queueMicrotask(onRowLeft);
              }}
            />
          ) : (
            <>
              <bdi className="truncate">{word}</bdi>
              <EntryButtons
                editLabel={t('dictionary.editWord', { word })}
                removeLabel={t('dictionary.removeWord', { word })}
                onEdit={() => setEditing(word)}
                onRemove={() => {
                  page.remove([word]);
                  // The pressed button disappears with its row, and the focus would be lost with
                  // it.
                  onRowLeft();
                }}
              />
            </>
          )}
        </EntryRow>
      )}
    </VirtualRows>
  );
}

/**
 * The actions in the heading ignore the filter. With 3 of 200 words in view, clearing still
 * removes all 200, and the confirmation counts 200.
 */
function WordList({ page, onRowLeft }: WordListProps) {
  const { t } = useTranslation();
  // The clear button only opens the confirmation; words are removed once that is confirmed.
  const [isClearing, setClearing] = useState(false);
  return (
    <Card>
      <EntryListHeading title={t('dictionary.yourDictionary')}>
        <Button size="sm" variant="ghost" onClick={() => setClearing(true)}>
          {t('dictionary.clearAll')}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          aria-label={t('dictionary.importWords')}
          onClick={page.importing.open}
        >
          {t('dictionary.import')}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          aria-label={t('dictionary.exportDictionary')}
          onClick={page.exportWords}
        >
          {t('dictionary.export')}
        </Button>
      </EntryListHeading>
      <WordRows page={page} onRowLeft={onRowLeft} />
      <ConfirmDialog
        variant="destructive"
        open={isClearing}
        onOpenChange={setClearing}
        title={t('dictionary.clearTitle')}
        description={t('dictionary.clearDescription', { count: page.words.length })}
        onConfirm={() => page.remove(page.words)}
      />
    </Card>
  );
}

export function WordsPanel({ page }: { page: DictionaryPage }) {
  const { t } = useTranslation();
  // The agent's name comes apart from the words, so its card is shown even while the dictionary is
  // empty. The notice about the hint appears only above the limit: a hintLength equal to it shows
  // none.
  const { agentName, hintLength, importing } = page;
  const field = useRef<HTMLInputElement>(null);
  // Shared by the import panel, the rows and the empty state as the place where the focus returns.
  // preventScroll keeps the page where it is, which matters far down a long list.
  const focusField = () => field.current?.focus({ preventScroll: true });
  return (
    <>
      <EntryField
        ref={field}
        placeholder={t('dictionary.addPlaceholder')}
        value={page.typed}
        onType={page.setTyped}
        onEnter={page.add}
      >
        <Button aria-label={t('dictionary.addWord')} disabled={!page.typed.trim()} onClick={page.add}>
          {t('dictionary.add')}
        </Button>
        <Button
          size="icon"
          variant="outline"
          aria-label={t('dictionary.importWords')}
          title={t('dictionary.importWords')}
          onClick={importing.open}
        >
          <UploadIcon size={15} />
        </Button>
      </EntryField>
      {importing.isOpen && <ImportPanel importing={importing} onClosed={focusField} />}
      <Card className="flex h-11 items-center gap-2 px-4">
        <SparklesIcon size={14} className="flex-none text-accent" />
        <bdi className="truncate font-medium">{agentName}</bdi>
        <span className="kit-note ms-auto flex-none">{t('dictionary.agentDefault')}</span>
      </Card>
      {/* Above the list, since nobody would find it below thousands of words */}
      {hintLength > WHISPER_DECODER_PROMPT_CHARS && (
        <Footnote>{t('dictionary.promptLimitNotice', { count: hintLength })}</Footnote>
      )}
      {page.words.length > 0 ? (
        <WordList page={page} onRowLeft={focusField} />
      ) : (
        <EmptyStateCard
          icon={BookIcon}
          title={t('dictionary.emptyTitle')}
          description={t('dictionary.emptyDescription', { agentName })}
        >
          <Button onClick={focusField}>{t('dictionary.addFirstWord')}</Button>
          <Button size="sm" variant="ghost" onClick={importing.open}>
            {t('dictionary.importList')}
          </Button>
        </EmptyStateCard>
      )}
    </>
  );
}
