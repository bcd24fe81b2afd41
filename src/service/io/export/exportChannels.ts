/*
 * Registers the handlers that export notes, transcripts and the dictionary to a file the user
 * picks. They share one path: the content is made first, then the dialog is opened with a proposed
 * name, and the chosen file is replaced. Failures on that path are logged and returned as a result
 * with an error, so the caller does not have to catch them.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { exportMembers } from '../../../shared/bridge/imports.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import { timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { noteOrigin } from '../../../shared/meetings/view/index.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Shell, ShellWindow } from '../../../shell/index.ts';
import { replaceChosenFile } from '../../core/files/replaceFile.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { MeetingAudioArchive } from '../../meetings/archive/meetingAudioArchive.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { dictionaryFile, type ExportFile, noteFile, transcriptFile } from './exportFiles.ts';

export interface ExportNeeds {
  hub: Hub;
  shell: { dialogs: Pick<Shell['dialogs'], 'save'> };
  database: Pick<DatabaseManager, 'notes'>;
  archive: Pick<MeetingAudioArchive, 'read'>;
  translate: Translate;
  logger: Logger;
}

const LONGEST_NAME_BYTES = 200;

/** A name that every file system takes. It is cut between characters. */
function fileNameOf({ title, extension }: ExportFile, translate: Translate): string {
  const name = (title || translate('exportedFile.untitled')).replace(/[/\\?%*:|"<>\p{Cc}]/gu, '-');
  // Encoding stops before a character that no longer fits, and read counts the string units
  // consumed, so the slice below never splits one. With 'é' at 2 bytes, 100 of them fit. The
  // extension comes on top of the limit.
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(LONGEST_NAME_BYTES));
  return `${name.slice(0, read)}.${extension}`;
}

/** The path of a file comes from the save dialog alone. */
export function registerExportChannels({
  hub,
  shell,
  database,
  archive,
  translate,
  logger,
}: ExportNeeds): void {
  // Called only while the content is made, so its error ends up in the result of the save.
  function noteOf(id: number): NoteItem {
    const note = database.notes.getNote(id);
    if (!note) throw new Error(translate('exportedFile.noteNotFound'));
    return note;
  }

  // An archive that cannot be read counts as one without an origin, and the export goes on with
  // what the note itself tells.
  const originOf = (note: NoteItem) =>
    noteOrigin(note, timelineOrigin(attempt(() => archive.read(note.id), null)));

  async function save(
    window: ShellWindow,
    what: string,
    make: () => ExportFile | Promise<ExportFile>,
  ): Promise<IpcResult> {
    try {
      // Made before the dialog opens, so that nobody is asked for a place when there is nothing to
      // write.
      const file = await make();
      const filters = [{ name: translate(`fileTypes.${file.extension}`), extensions: [file.extension] }];
      const startAt = join(homedir(), fileNameOf(file, translate));
      const path = await shell.dialogs.save({ startAt, filters }, window);
      if (path) await replaceChosenFile(path, file.text);
      // A cancelled dialog gives no path: nothing is written, and the result is unsuccessful but
      // has no error. That is how a caller tells it from a failure.
      return { success: Boolean(path) };
    } catch (failure) {
      logger.error(`Error exporting ${what}`, messageOf(failure));
      return { success: false, error: messageOf(failure) };
    }
  }

  hub.handle(exportMembers, {
    exportNote: (window, id, format, shown) =>
      save(window, 'note', () => {
        const note = noteOf(id);
        return noteFile(note, format, shown, translate, originOf(note));
      }),
    exportTranscript: (window, id, format) =>
      save(window, 'transcript', () => {
        const note = noteOf(id);
        return transcriptFile(note, format, database.notes.getSpeakerNames(id), translate, originOf(note));
      }),
    async exportDictionary(window, words) {
      // Built outside the save because its count is needed afterwards. The count is added only if
      // a file was written.
      const file = dictionaryFile(words);
      const answer = await save(window, 'dictionary', () => file);
      return answer.success ? { ...answer, count: file.count } : answer;
    },
  });
}
