/*
 * Edits one existing snippet in a dialog whose unsaved changes are kept as a draft. Typing merges
 * the changed field into that draft, and the fields show the stored snippet with the changes laid
 * over it. Submitting hands the trimmed result to onSave, then clears the draft and closes. Cancel
 * clears and closes without saving, while a close that comes from the dialog itself calls only
 * onClose and leaves the draft uncleared.
 */
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Snippet } from '../../../../shared/bridge/dictionary.ts';
import { canSaveSnippet, clashes, LONGEST_TRIGGER, trimSnippet } from '../../../dictionary/snippetRules.ts';
import { useDraft } from '../../../drafts.ts';
import { Button, Input, Label, Textarea } from '../../kit/controls/index.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialogs/index.ts';
import { writeOn } from '../../kit/keys/writeOn.ts';
import { ErrorText } from '../../kit/texts/index.ts';

const [TRIGGER_ID, REPLACEMENT_ID] = ['snippet-trigger', 'snippet-replacement'];

interface SnippetEditDialogProps {
  /**
   * The snippet as it is stored. Its trigger stays the reference for the draft key and for both
   * duplicate checks while another one is typed.
   */
  snippet: Snippet;
  /** All of them, the edited one too. */
  snippets: readonly Snippet[];
  onSave(snippet: Snippet): void;
  onClose(): void;
}

export function SnippetEditDialog({ snippet, snippets, onSave, onClose }: SnippetEditDialogProps) {
  const { t } = useTranslation();
  // Keyed by the stored trigger, not the typed one, so the key holds still while the trigger
  // itself is being edited.
  const [changes, keepChanges] = useDraft(`snippet.${snippet.trigger}`);
  // Changes win over stored values: a stored trigger "brb" with changes { trigger: "bbl" } shows
  // "bbl" beside the stored replacement.
  const draft = { ...snippet, ...changes };
  const type = (typed: Partial<Snippet>) => keepChanges({ ...changes, ...typed });
  const finish = () => {
    keepChanges({});
    onClose();
  };
  const replacementField = useRef<HTMLTextAreaElement>(null);
  // The list holds the edited snippet too, so its stored trigger goes along to tell it apart from
  // the others.
  const isTaken = clashes(snippets, draft.trigger, snippet.trigger);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        onOpenAutoFocus={(event) => {
          // Stops the dialog from choosing the focused element itself, so that the replacement
          // text gets the focus and not the trigger above it.
          event.preventDefault();
          writeOn(replacementField.current);
        }}
      >
        <DialogHeader>
          <DialogTitle>{t('dictionary.snippets.editTitle')}</DialogTitle>
          <DialogDescription>{t('dictionary.snippets.dialogDescription')}</DialogDescription>
        </DialogHeader>
        <form
          className="grid gap-2"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load a page.
            event.preventDefault();
            onSave(trimSnippet(draft));
            finish();
          }}
        >
          <Label htmlFor={TRIGGER_ID}>{t('dictionary.snippets.triggerLabel')}</Label>
          <Input
            id={TRIGGER_ID}
            dir="auto"
            maxLength={LONGEST_TRIGGER}
            aria-invalid={isTaken}
            placeholder={t('dictionary.snippets.triggerPlaceholder')}
            value={draft.trigger}
            onChange={({ target }) => type({ trigger: target.value })}
          />
          {isTaken && <ErrorText>{t('dictionary.snippets.duplicate')}</ErrorText>}
          <Label htmlFor={REPLACEMENT_ID} className="mt-2">
            {t('dictionary.snippets.replacementLabel')}
          </Label>
          <Textarea
            ref={replacementField}
            id={REPLACEMENT_ID}
            dir="auto"
            rows={6}
            placeholder={t('dictionary.snippets.replacementPlaceholder')}
            value={draft.replacement}
            onChange={({ target }) => type({ replacement: target.value })}
          />
          <DialogFooter className="mt-3">
            <Button type="button" variant="outline" onClick={finish}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!canSaveSnippet(snippets, draft, snippet.trigger)}>
              {t('common.save')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
