/*
 * Lists the snippets under one field that both narrows the list and names a new snippet. Enter or
 * the add button opens the composer for the replacement text, and while it is open the list is
 * shown unfiltered. Creating appends to the settings, empties field and draft and returns the
 * focus to the field. Removing acts at once and offers an undo, and editing goes through a dialog
 * that stays mounted while a snippet is held in `edited`. Every change replaces the whole array
 * through setSnippets.
 */
import { type Ref, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { Snippet } from '../../../../shared/bridge/dictionary.ts';
import {
  canSaveSnippet,
  clashes,
  LONGEST_TRIGGER,
  replaceSnippet,
  snippetsMatching,
  trimSnippet,
  withSnippetBack,
} from '../../../dictionary/snippetRules.ts';
import { useDraft } from '../../../drafts.ts';
import { commandKeyCap } from '../../../hotkeys/keyNames.ts';
import { getSettings, useSettingsStore } from '../../../settings/index.ts';
import { Card } from '../../kit/cards/index.ts';
import { Button, Textarea } from '../../kit/controls/index.ts';
import { EnterIcon } from '../../kit/icons/index.ts';
import { isEnter, isEscape } from '../../kit/keys/composedKeys.ts';
import { writeOn } from '../../kit/keys/writeOn.ts';
import { KbdChip } from '../../kit/page/index.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { ErrorText } from '../../kit/texts/index.ts';
import { useUndoToast } from '../../kit/toasts/index.ts';
import {
  EntryButtons,
  EntryField,
  EntryListHeading,
  EntryRow,
  entryHeight,
  NoMatches,
} from './entryParts.tsx';
import { SnippetEditDialog } from './SnippetEditDialog.tsx';
import { SnippetLine, SnippetsIntroduction } from './SnippetsIntroduction.tsx';

interface ComposerProps {
  fieldRef: Ref<HTMLTextAreaElement>;
  replacement: string;
  /**
   * Governs the button and the keyboard shortcut alike.
   */
  canCreate: boolean;
  onType(replacement: string): void;
  onCreate(): void;
  /** What was typed is still there when it opens again. */
  onLeave(): void;
  /**
   * Unlike leaving, this drops the typed replacement.
   */
  onCancel(): void;
}

function Composer({ fieldRef, replacement, canCreate, onType, onCreate, onLeave, onCancel }: ComposerProps) {
  const { t } = useTranslation();
  return (
    <Card className="flex flex-col gap-2.5 p-3">
      <Textarea
        ref={fieldRef}
        dir="auto"
        rows={4}
        aria-label={t('dictionary.snippets.replacementLabel')}
        placeholder={t('dictionary.snippets.replacementPlaceholder')}
        value={replacement}
        onChange={({ target }) => onType(target.value)}
        onKeyDown={(event) => {
          // Escape takes the path that keeps the text, so a stray key press loses nothing.
          if (isEscape(event)) onLeave();
          // Enter alone stays a line break in the text, hence the Command or Control key. The
          // disabled button does not stop a key press, so canCreate is checked here as well.
          if (isEnter(event) && (event.metaKey || event.ctrlKey) && canCreate) onCreate();
        }}
      />
      <div className="flex items-center gap-2">
        <span dir="ltr" className="flex gap-1 px-1">
          <KbdChip>{commandKeyCap()}</KbdChip>
          <KbdChip>⏎</KbdChip>
        </span>
        <Button size="sm" variant="ghost" className="ms-auto" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={!canCreate} onClick={onCreate}>
          {t('dictionary.snippets.create')}
        </Button>
      </div>
    </Card>
  );
}

interface SnippetListProps {
  snippets: readonly Snippet[];
  filter: string;
  onEdit(snippet: Snippet): void;
  onRemove(snippet: Snippet): void;
}

function SnippetList({ snippets, filter, onEdit, onRemove }: SnippetListProps) {
  const { t } = useTranslation();
  // The trigger identifies a row, which relies on no two listed snippets sharing one. The rows are
  // rebuilt only when the snippets or the filter change.
  const rows = useMemo(
    () => snippetsMatching(snippets, filter).map((snippet) => ({ key: snippet.trigger, snippet })),
    [snippets, filter],
  );
  return (
    <Card>
      <EntryListHeading title={t('dictionary.snippets.title')} />
      {rows.length === 0 ? (
        <NoMatches typed={filter} />
      ) : (
        <VirtualRows
          role="list"
          aria-label={t('dictionary.snippets.title')}
          rows={rows}
          heightOf={entryHeight}
        >
          {({ key: trigger, snippet }) => (
            <EntryRow>
              <SnippetLine {...snippet} />
              <EntryButtons
                editLabel={t('dictionary.snippets.edit', { trigger })}
                removeLabel={t('dictionary.snippets.remove', { trigger })}
                onEdit={() => onEdit(snippet)}
                onRemove={() => onRemove(snippet)}
              />
            </EntryRow>
          )}
        </VirtualRows>
      )}
    </Card>
  );
}

export function SnippetsPanel() {
  const { t } = useTranslation();
  const snippets = useSettingsStore((settings) => settings.snippets);
  const { setSnippets } = getSettings();
  // One draft for the snippet being composed, apart from the drafts of the edit dialog, whose keys
  // start with "snippet." and a trigger.
  const [draft, keepDraft] = useDraft('snippet');
  const { replacement = '' } = draft;
  // The trigger needs state of its own, because the draft is emptied whenever there is no
  // replacement. Read from the draft alone, a trigger typed first would vanish from the field.
  const [trigger, setTrigger] = useState(draft.trigger ?? '');
  // A draft with text opens the composer right away, so text from an earlier visit is in view.
  const [isComposing, setComposing] = useState(replacement !== '');
  const offerUndo = useUndoToast();
  // The snippet as it was when its edit button was pressed, or null while the dialog is closed.
  // Saving uses its trigger to find the entry to replace, even if the trigger was changed in the
  // dialog.
  const [edited, setEdited] = useState<Snippet | null>(null);
  const field = useRef<HTMLInputElement>(null);
  const replacementField = useRef<HTMLTextAreaElement>(null);
  const isTaken = clashes(snippets, trigger);
  // Only the trigger is judged here, since the replacement is not written yet. The composer's own
  // check covers both.
  const canBegin = trigger.trim() !== '' && !isTaken;

  const focusField = () => field.current?.focus({ preventScroll: true });
  // Alone, the trigger only narrows the list
  const type = (typed: Snippet) => {
    setTrigger(typed.trigger);
    // "brb" without a replacement stores an empty draft, while "brb" with "be right back" stores
    // both. Clearing the replacement therefore clears the stored trigger too, though the field
    // still shows it.
    keepDraft(typed.replacement ? { ...typed } : {});
  };
  const compose = () => {
    // It may stand there already, with the text of an earlier visit
    flushSync(() => setComposing(true));
    // The ref is filled only once the composer is rendered. flushSync has done that by now; with
    // an ordinary state update the ref could still be null here.
    writeOn(replacementField.current);
  };
  // The field is mounted whether or not the composer is, so it can take the focus without waiting
  // for a render.
  const closeComposer = () => {
    setComposing(false);
    focusField();
  };
  const create = () => {
    setSnippets([...snippets, trimSnippet({ trigger, replacement })]);
    // Empties the stored draft as well, so the created snippet does not come back in the composer
    // on the next visit.
    type({ trigger: '', replacement: '' });
    closeComposer();
  };
  const remove = (removed: Snippet) => {
    setSnippets(snippets.filter((snippet) => snippet.trigger !== removed.trigger));
    focusField();
    // filter built a new array, so this render's list still holds the removed snippet: taking "b"
    // out of "a", "b", "c" gives place 1. indexOf compares by identity, so `removed` has to be an
    // element of this very list.
    const place = snippets.indexOf(removed);
    // The undo reads the settings when it is used, not when it is offered. With the list from this
    // render it would overwrite changes made in between.
    offerUndo(t('common.removed', { name: removed.trigger }), () =>
      setSnippets(withSnippetBack(getSettings().snippets, removed, place)),
    );
  };

  return (
    <>
      <EntryField
        ref={field}
        maxLength={LONGEST_TRIGGER}
        placeholder={t('dictionary.snippets.addPlaceholder')}
        aria-invalid={isTaken}
        value={trigger}
        onType={(typed) => type({ trigger: typed, replacement })}
        onEnter={() => canBegin && compose()}
      >
        <Button aria-description={t('dictionary.snippets.create')} disabled={!canBegin} onClick={compose}>
          {t('dictionary.add')}
          <EnterIcon size={14} />
        </Button>
      </EntryField>
      {isTaken && <ErrorText className="px-1">{t('dictionary.snippets.duplicate')}</ErrorText>}
      {isComposing && (
        <Composer
          fieldRef={replacementField}
          replacement={replacement}
          canCreate={canSaveSnippet(snippets, { trigger, replacement })}
          onType={(typed) => type({ trigger, replacement: typed })}
          onCreate={create}
          onLeave={closeComposer}
          onCancel={() => {
            // Only the replacement is dropped. The trigger stays in the field and narrows the list
            // again once the composer is closed.
            type({ trigger, replacement: '' });
            closeComposer();
          }}
        />
      )}
      {snippets.length === 0 ? (
        <SnippetsIntroduction onBegin={focusField} />
      ) : (
        <SnippetList
          snippets={snippets}
          filter={isComposing ? '' : trigger}
          onEdit={setEdited}
          onRemove={remove}
        />
      )}
      {edited && (
        <SnippetEditDialog
          snippet={edited}
          snippets={snippets}
          onSave={(saved) => setSnippets(replaceSnippet(snippets, edited.trigger, saved))}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}
