/*
 * Ends a single upload: shows an excerpt of the text and lets the user file the note in a folder,
 * open it or upload another. Choosing a folder and creating one both lead to `moveTo`, which moves
 * the note and then updates the folder held here. That folder is used by the select and when
 * opening the note. Failures of creating and moving go through `useAttempt` with a text for each.
 */
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderItem } from '../../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { useMoveNotes } from '../../../notes/useMoveNotes.ts';
import { openNote } from '../../../panel/panelNavigation.ts';
import type { UploadedNote } from '../../../upload/uploadRequests.ts';
import type { UploadPage } from '../../../upload/useUploadPage.ts';
import { Card } from '../../kit/cards/index.ts';
import { Button, Input, Label } from '../../kit/controls/index.ts';
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/dialogs/index.ts';
import { WarningText } from '../../kit/texts/index.ts';
import { UploadFolderSelect } from './UploadFolderSelect.tsx';

/**
 * Counted in UTF-16 units. A text of 150 is shown whole; one of 151 is cut to its first 150 with
 * an ellipsis added.
 */
const EXCERPT_LENGTH = 150;

/**
 * Mounted only while a folder is being named, so the field starts out empty each time.
 */
function NewFolderDialog({ onCreated, onClose }: { onCreated(folder: FolderItem): void; onClose(): void }) {
  const { t } = useTranslation();
  const attempt = useAttempt();
  const id = useId();
  const [typed, setTyped] = useState('');
  const [isCreating, setCreating] = useState(false);
  // Used for both the check and the request, so a name of spaces alone leaves the button disabled
  // and surrounding spaces are not sent.
  const name = typed.trim();
  async function create(): Promise<void> {
    // Disables the submit button until the answer is in, so a second click cannot create the
    // folder twice.
    setCreating(true);
    const created = await attempt(bridge.createFolder(name), 'notes.upload.folderNotCreated');
    setCreating(false);
    // Without a folder in the answer the dialog stays open with the typed name, ready for another
    // try.
    if (!created?.folder) return;
    // The folder is handed over before closing, while the dialog is still mounted.
    onCreated(created.folder);
    onClose();
  }
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-sm" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('notes.upload.newFolder')}</DialogTitle>
        </DialogHeader>
        <form
          className="grid gap-2"
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself and reloading the page. Using a
            // form also lets the Enter key create the folder.
            event.preventDefault();
            void create();
          }}
        >
          <Label htmlFor={id}>{t('notes.folders.folderName')}</Label>
          <Input
            id={id}
            dir="auto"
            placeholder={t('notes.folders.folderName')}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          <DialogFooter className="mt-3">
            <Button type="button" variant="outline" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!name || isCreating}>
              {t('notes.upload.create')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}

export function UploadComplete({ page, uploaded }: { page: UploadPage; uploaded: UploadedNote }) {
  const { t } = useTranslation();
  const attempt = useAttempt();
  const { note, text, diarizationWarning } = uploaded;
  // Starts from the note's folder and is tracked here from then on, since `uploaded` does not
  // change when the note is moved.
  const [folderId, setFolderId] = useState(note.folder_id);
  const [isNamingFolder, setNamingFolder] = useState(false);
  const moveNotes = useMoveNotes();
  async function moveTo(folder: FolderItem): Promise<void> {
    // The callback restores the folder that was selected when this move began, because `folderId`
    // is the value from that render.
    const moving = moveNotes([note.id], folder, () => setFolderId(folderId));
    // Turns the number of moved notes into the success flag that `attempt` is given: 1 becomes
    // true, 0 becomes false.
    const isMoved = moving.then((count) => ({ success: count > 0 }));
    // The selection changes only after the move has succeeded, so until then the select and the
    // open button keep to the old folder.
    if (await attempt(isMoved, 'notes.upload.noteNotMoved')) setFolderId(folder.id);
  }
  return (
    <Card className="flex flex-col items-center gap-2 px-6 py-10 text-center">
      <svg aria-hidden="true" viewBox="0 0 40 40" className="upload-done">
        <circle cx="20" cy="20" r="18" pathLength="1" />
        <path d="m13 20.5 5 5 9-10.5" pathLength="1" />
      </svg>
      <h2 className="mt-1 font-display text-[21px]/7">{t('notes.upload.transcriptionComplete')}</h2>
      <p dir="auto" className="line-clamp-2 max-w-md text-muted-foreground">
        {text.length > EXCERPT_LENGTH ? `${text.slice(0, EXCERPT_LENGTH)}…` : text}
      </p>
      {diarizationWarning && (
        <div role="status">
          <WarningText>{t('notes.upload.diarizationWarning')}</WarningText>
        </div>
      )}
      <div className="mt-4 flex flex-wrap justify-center gap-2">
        <UploadFolderSelect
          folders={page.folders}
          folderId={folderId}
          onChoose={(chosen) => {
            // The select reports an id, while `moveTo` needs the whole folder. An id that is not
            // in the list does nothing.
            const folder = page.folders.find(({ id }) => id === chosen);
            if (folder) void moveTo(folder);
          }}
          onCreate={() => setNamingFolder(true)}
        />
        <Button onClick={() => openNote(note.id, folderId)}>{t('notes.upload.openNote')}</Button>
        <Button variant="outline" onClick={page.reset}>
          {t('notes.upload.uploadAnother')}
        </Button>
      </div>
      {isNamingFolder && (
        <NewFolderDialog
          onClose={() => setNamingFolder(false)}
          onCreated={(folder) => {
            // Adds the folder to the page's list so the select can show it. The move gets the
            // folder object directly and does not depend on that list having been updated yet.
            page.addFolder(folder);
            void moveTo(folder);
          }}
        />
      )}
    </Card>
  );
}
