/*
 * Lets the user pick a text or CSV file in the shell's dialog and returns its decoded text. A
 * closed dialog gives an empty object, and a file that is too large or unreadable gives a message
 * key, so the caller need not catch those failures.
 */
import { readFile, stat } from 'node:fs/promises';
import type { PickedWordList } from '../../../shared/bridge/imports.ts';
import { decodeText } from '../../../shared/decodeText.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { DICTIONARY_IMPORT_MAX_FILE_BYTES } from '../../../shared/storage/dictionaryImport.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Dialogs, ShellWindow } from '../../../shell/index.ts';

export interface WordListNeeds {
  shell: { dialogs: Pick<Dialogs, 'open'> };
  translate: Translate;
  logger: Logger;
}

/**
 * For the dictionary. A page could open a file itself, but the browser's own dialog takes a double click, and Enter, for
 * a "Cancel" on some desktops.
 */
export async function pickWordList(
  { shell, translate, logger }: WordListNeeds,
  window: ShellWindow,
): Promise<PickedWordList> {
  const filters = [{ name: translate('fileTypes.txt'), extensions: ['txt', 'csv'] }];
  try {
    // A closed dialog may answer null, which leaves path undefined. Only the first path is used.
    const [path] = (await shell.dialogs.open({ filters }, window)) ?? [];
    if (!path) return {};
    // The size is checked before the read, so an oversized file is not loaded into memory. A file
    // of exactly the limit passes.
    const { size } = await stat(path);
    if (size > DICTIONARY_IMPORT_MAX_FILE_BYTES) return { messageKey: 'dictionary.importFileTooLarge' };
    return { text: decodeText(await readFile(path)) };
  } catch (failure) {
    logger.warn('A list of words could not be read', { error: messageOf(failure) }, 'dictionary');
    return { messageKey: 'dictionary.importFileFailed' };
  }
}
