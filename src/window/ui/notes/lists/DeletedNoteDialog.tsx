/*
 * Shows the texts of one deleted note in a dialog, with a button to restore it. The list's item
 * gives the title at once; the texts come from a read of the note by its id through the bridge.
 * Until that read is done the body is empty and marked busy. A note without any text gets a single
 * line in place of the sections.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DeletedNoteItem, NoteItem } from '../../../../shared/bridge/noteRecords.ts';
import { fieldsOf, isText } from '../../../../shared/looseJson.ts';
import { readableTranscript } from '../../../../shared/meetings/view/readableTranscript.ts';
import { earlierOf } from '../../../../shared/notes/earlierOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { listedName } from '../../../notes/listedName.ts';
import { Button } from '../../kit/controls/index.ts';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/dialogs/index.ts';
import { Markdown } from '../../kit/texts/Markdown.tsx';

/** Undefined until it is here. */
function useNote(id: number): NoteItem | null | undefined {
  // Three states: undefined while the read runs, null when it failed or found nothing, else the
  // note.
  const [note, setNote] = useState<NoteItem | null>();
  useEffect(() => {
    // Belongs to this run of the effect. The cleanup turns it off, so an answer that comes after
    // closing, or after a change of `id`, does not overwrite the state.
    let isWanted = true;
    bridge.getNote(id).then(
      (found) => isWanted && setNote(found),
      () => isWanted && setNote(null),
    );
    return () => {
      isWanted = false;
    };
  }, [id]);
  return note;
}

/** For a copy that has none of the note's texts: those still stand in it. */
function replacedTitleOf({ transcript_meta }: NoteItem): string | undefined {
  // Only a text counts as a title; other values in the loose JSON give undefined, and the dialog
  // then says that there is no text.
  const { title } = fieldsOf(earlierOf(transcript_meta));
  return isText(title) ? title : undefined;
}

function DeletedTexts({ note }: { note: NoteItem }) {
  const { t } = useTranslation();
  // In the order in which they are shown. A text that is missing or only blanks drops out with its
  // heading: a null summary, notes of "Hi" and an empty transcript leave one entry.
  const texts = [
    [t('notes.editor.summaryTab'), note.enhanced_content],
    [t('notes.editor.notes'), note.content],
    [t('notes.editor.transcript'), readableTranscript(note.transcript, t)],
  ].flatMap(([heading = '', text]) => (text?.trim() ? [{ heading, text }] : []));
  // With a title from the earlier state the line names it, otherwise it says there is no text.
  if (texts.length === 0) {
    const title = replacedTitleOf(note);
    const said = title ? t('notes.trash.onlyTitle', { title }) : t('notes.trash.noText');
    return <p className="text-muted-foreground">{said}</p>;
  }
  // A single text stands without its heading. The headings serve as keys, so they have to differ
  // from one another.
  return texts.map(({ heading, text }) => (
    <section key={heading} className="grid gap-1">
      {texts.length > 1 && <h3 className="kit-eyebrow">{heading}</h3>}
      <Markdown content={text} />
    </section>
  ));
}

/** What a deleted note holds, so that one knows which of several "Untitled" is meant. */
export function DeletedNoteDialog({
  note: deleted,
  onRestore,
  onClose,
}: {
  note: DeletedNoteItem;
  /**
   * The dialog does not close itself after this; the owner does, by no longer rendering it.
   */
  onRestore(): void;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const note = useNote(deleted.id);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent isLong aria-describedby={undefined} className="max-w-2xl">
        <DialogHeader>
          <DialogTitle dir="auto">{listedName(deleted, t)}</DialogTitle>
        </DialogHeader>
        <div className="kit-scroll grid max-h-[60vh] min-h-24 content-start gap-5" aria-busy={!note}>
          {note && <DeletedTexts note={note} />}
        </div>
        <DialogFooter>
          <Button onClick={onRestore}>{t('notes.trash.restore')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
