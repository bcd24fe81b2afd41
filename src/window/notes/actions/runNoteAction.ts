import type { ActionItem, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { isAppOwnedTitle, placeholderTitles } from '../../../shared/notes/autoNoteTitle.ts';
import { bridge } from '../../bridge/index.ts';
import { noteActions } from '../../reasoning/noteActions/index.ts';
import { i18n } from '../../settings/index.ts';
import { noteDrafts } from '../openNoteDrafts.ts';
import { buildActionMaterial, hasActionMaterial } from './actionMaterial.ts';

/** Without them the speakers stay unnamed. */
const speakerNamesOf = (noteId: number): Promise<Record<string, string>> =>
  bridge
    .getSpeakerMappings(noteId)
    .then((mappings) =>
      Object.fromEntries(mappings.map(({ speaker_id, display_name }) => [speaker_id, display_name])),
    )
    .catch(() => ({}));

/** Takes the note as it is typed. The runner streams, saves and tells of failures. */
export async function runNoteAction(
  action: ActionItem,
  note: NoteItem,
  eventName: string | null,
): Promise<void> {
  const source = { ...note, ...noteDrafts.textsOf(note.id) };
  if (!hasActionMaterial(source)) return;
  // An edit of the old summary must not be saved over the new one
  const [names] = await Promise.all([source.transcript ? speakerNamesOf(note.id) : {}, noteDrafts.flush()]);
  await noteActions.runBackgroundAction({
    noteId: note.id,
    action,
    ...buildActionMaterial(source, names, i18n.t),
    allowTitleGeneration: isAppOwnedTitle(note, placeholderTitles(i18n.t), eventName),
  });
}
