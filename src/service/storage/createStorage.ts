/*
 * Builds the parts of storage around one database and registers their channels with the hub. The
 * order follows what each part needs: the audio store comes before the history parts that share
 * it, the mirror and the indexes before the notes that take them as neighbours, and the notes
 * before the trash, which is given their effects. The caller gets back the parts it works with, a
 * way to reserve room on disk, and stop, which does not close the database itself.
 */
import type { Logger } from '../../shared/logger.ts';
import { timelineOrigin } from '../../shared/meetings/audioMeta.ts';
import { noteOrigin } from '../../shared/meetings/view/index.ts';
import type { Translate } from '../../shared/translate.ts';
import type { Shell, ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import { registerActionChannels } from './actions/actionChannels.ts';
import { registerConversationChannels } from './chats/conversationChannels.ts';
import type { ConversationIndex } from './chats/conversationIndex.ts';
import { ConversationSearch } from './chats/conversationSearch.ts';
import { UnstoredMessages } from './chats/unstoredMessages.ts';
import { replacedDatabases } from './databaseFile.ts';
import type { DatabaseManager } from './databaseManager.ts';
import { registerDictionaryChannels } from './dictionary/dictionaryChannels.ts';
import { registerSetAsideChannels } from './files/setAsideChannels.ts';
import { AudioStorageManager } from './history/audioStorageManager.ts';
import { DictationArchive } from './history/dictationArchive.ts';
import { DictationRetention } from './history/dictationRetention.ts';
import { registerHistoryChannels } from './history/historyChannels.ts';
import { createCounterRebuild } from './insights/counterRebuild.ts';
import { MarkdownMirror } from './mirror/markdownMirror.ts';
import { registerMirrorChannels } from './mirror/mirrorChannels.ts';
import { createNotes } from './notes/createNotes.ts';
import type { NoteNeighbours } from './notes/noteNeighbours.ts';
import { databasePath } from './openDatabase.ts';
import type { NoteVectors } from './search/noteVectors.ts';
import { registerSearchChannels } from './search/searchChannels.ts';
import { VectorUpkeep } from './search/vectorUpkeep.ts';
import { createTrash } from './trash/createTrash.ts';
import type { MeetingAudio } from './trash/meetingAudio.ts';
import type { RecentlyDeletedNeeds } from './trash/recentlyDeleted.ts';
import type { TeamAccount } from './trash/teamRetention.ts';

export interface StorageNeeds {
  database: DatabaseManager;
  userData: string;
  hub: Hub;
  /**
   * One object in two roles: VectorUpkeep takes it as the vectors of notes, ConversationSearch as
   * its index of chats.
   */
  vectors: NoteVectors & ConversationIndex;
  meetingAudio: MeetingAudio;
  labels: NoteNeighbours['labels'];
  meetings: NoteNeighbours['meetings'];
  noteRestored: RecentlyDeletedNeeds['noteRestored'];
  account: TeamAccount;
  canDeleteFolder: NoteNeighbours['canDeleteFolder'];
  pill(): ShellWindow | null;
  shell: Pick<Shell, 'dialogs' | 'openPath' | 'revealPath'>;
  translate: Translate;
  logger: Logger;
}

/** Lets windows work with what the database holds, and keeps it as long as the user wants. */
export function createStorage({
  database,
  userData,
  hub,
  vectors,
  meetingAudio,
  labels,
  meetings,
  noteRestored,
  account,
  canDeleteFolder,
  pill,
  shell,
  translate,
  logger,
}: StorageNeeds) {
  const audio = new AudioStorageManager({ userData, database, logger });
  // Shared by the dictation parts, so that all of them work on the same audio store.
  const needs = { history: database.history, audio, push: hub.push, logger };
  const archive = new DictationArchive(needs);
  const retention = new DictationRetention(needs);
  // A function, so that the value is read at each call and not fixed at the start.
  const isHistoryKept = () => retention.isHistoryKept;
  // history is named after the spread and so replaces the one in needs.
  const rebuildCounters = createCounterRebuild({
    ...needs,
    history: database.analyticsHistory,
    isHistoryKept,
  });
  // Calls the method on shell itself, so it keeps its this when it is handed on.
  const revealPath = (path: string) => shell.revealPath(path);
  registerHistoryChannels(hub, { ...needs, archive, retention, pill, revealPath, rebuildCounters });
  registerDictionaryChannels(hub, database);
  const mirror = new MarkdownMirror({
    database,
    userData,
    // The meeting audio is read for one note at a time, when its origin is asked for.
    originOf: (note) => noteOrigin(note, timelineOrigin(meetingAudio.read(note.id))),
    translate,
    logger,
  });
  registerMirrorChannels(hub, { mirror, shell, logger });
  const meanings = new VectorUpkeep({ database, vectors, logger });
  // Two indexes behind one call, that of meanings and that of words, so the notes need not know
  // them apart.
  const indexes = {
    expectChanges() {
      meanings.expectChanges();
      database.words.index.expectChanges();
    },
  };
  indexes.expectChanges();
  const notes = createNotes({
    userData,
    database,
    neighbours: { files: mirror, indexes, labels, meetings, canDeleteFolder },
    hub,
    logger,
  });
  const trash = createTrash({
    database,
    userData,
    effects: notes.effects,
    meetingAudio,
    dictationAudio: audio,
    noteRestored,
    account,
    hub,
    logger,
  });
  const replaced = {
    folder: userData,
    // Counted at each call, so a database that is replaced later is counted too.
    countOthers: () => replacedDatabases(databasePath(userData)).length,
  };
  const setAside = { files: [meetingAudio, audio, notes.unwritten], databases: [replaced] };
  registerSetAsideChannels(hub, setAside, (path) => shell.openPath(path));
  registerActionChannels(hub, database.actions);
  const { conversations } = database;
  const search = new ConversationSearch({ conversations, index: vectors, logger });
  const unstored = new UnstoredMessages({ userData, conversations, logger });
  // Done before the channels are registered, so no call through them can find a chat without these
  // messages. They go straight into the database, past messageAdded, so the search index gets them
  // only with a later update of their chat.
  unstored.restore();
  registerConversationChannels(hub, conversations, search, unstored);
  registerSearchChannels(hub, { database, vectors, meanings, logger });
  return {
    audio,
    archive,
    rebuildCounters,
    notes,
    trash,
    /** For what the database may not take one day. */
    reserveRoom: () => Promise.all([notes.unwritten.reserve(), unstored.reserve()]),
    stop() {
      meanings.stop();
      trash.stop();
      mirror.stop();
      retention.stop();
    },
  };
}
