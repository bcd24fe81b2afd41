/*
 * Opens the storage as one object and builds the table groups on top of it. As the fields are
 * initialised only after the constructor of `Store` has returned, every group gets a finished
 * store as its first argument. They are then built from top to bottom, and some take earlier ones
 * as further arguments, so the order of the fields is the order of their dependencies. Callers
 * reach a group through its field, and groups that need the same helper get the same instance of
 * it.
 */
import { Actions } from './actions/actions.ts';
import { Calendars } from './calendars/calendars.ts';
import { AgentConversations } from './chats/agentConversations.ts';
import { Dictionary } from './dictionary/dictionary.ts';
import { Snippets } from './dictionary/snippets.ts';
import { NoteFileOwners } from './files/noteFileOwners.ts';
import { DictationHistory } from './history/dictationHistory.ts';
import { AnalyticsHistory } from './insights/analyticsHistory.ts';
import { Counters } from './insights/counters.ts';
import { LabelLinks } from './labels/labelLinks.ts';
import { LabelPasses } from './labels/labelPasses.ts';
import { Labels } from './labels/labels.ts';
import { MirrorChanges } from './mirror/mirrorChanges.ts';
import { Containers } from './notes/containers.ts';
import { ImportedNotes } from './notes/importedNotes.ts';
import { MeetingNotes } from './notes/meetingNotes.ts';
import { NoteLists } from './notes/noteLists.ts';
import { Notes } from './notes/notes.ts';
import { DictationSearch } from './search/dictationSearch.ts';
import { NoteSearch } from './search/noteSearch.ts';
import { UnreadNotes } from './search/unreadNotes.ts';
import { WordSearch } from './search/wordSearch.ts';
import { CalendarGroupMembers } from './speakers/calendarGroupMembers.ts';
import { SpeakerCorrections } from './speakers/speakerCorrections.ts';
import { SpeakerNamings } from './speakers/speakerNamings.ts';
import { Speakers } from './speakers/speakers.ts';
import { VoiceDirectoryRecords } from './speakers/voiceDirectoryRecords.ts';
import { Store } from './store.ts';
import { DeletedNotes } from './trash/deletedNotes.ts';
import { Leftovers } from './trash/leftovers.ts';

/**
 * The only handle on the local database. Each group of tables is a class of its own; they share this connection, so an
 * operation of one group can be part of another's.
 */
export class DatabaseManager extends Store {
  readonly words = new WordSearch(this);
  /**
   * Reads a property of `words` while the object is still being built, so `words` has to stand
   * above. Below it, `this.words` would still be undefined and the constructor would throw.
   */
  readonly history = new DictationHistory(this, this.words.index);
  readonly counters = new Counters(this);
  readonly analyticsHistory = new AnalyticsHistory(this);
  readonly dictionary = new Dictionary(this);
  readonly snippets = new Snippets(this);
  readonly containers = new Containers(this);
  /**
   * The same `containers` also goes to `importedNotes`, `deletedNotes`, `leftovers` and
   * `conversations`, so whatever it holds in memory is common to them all.
   */
  readonly notes = new Notes(this, this.containers);
  readonly noteFileOwners = new NoteFileOwners(this);
  readonly noteLists = new NoteLists(this);
  readonly noteSearch = new NoteSearch(this, this.words, this.notes);
  readonly dictationSearch = new DictationSearch(this, this.words);
  readonly unreadNotes = new UnreadNotes(this);
  readonly mirrorChanges = new MirrorChanges(this);
  readonly meetingNotes = new MeetingNotes(this, this.notes);
  readonly importedNotes = new ImportedNotes(this, this.containers);
  readonly calendarGroups = new CalendarGroupMembers(this);
  readonly deletedNotes = new DeletedNotes(this, this.containers, this.calendarGroups);
  /**
   * End of the longest chain: `containers` and `calendarGroups` come first, then `deletedNotes`,
   * which takes both, then this one. A field moved above one that it takes would be handed
   * undefined.
   */
  readonly leftovers = new Leftovers(this, this.containers, this.deletedNotes);
  readonly actions = new Actions(this);
  readonly conversations = new AgentConversations(this, this.containers);
  readonly calendars = new Calendars(this);
  readonly speakers = new Speakers(this);
  readonly speakerCorrections = new SpeakerCorrections(this);
  readonly speakerNamings = new SpeakerNamings(this);
  readonly voiceDirectory = new VoiceDirectoryRecords(this);
  readonly labels = new Labels(this);
  /**
   * Takes the `words` that both searches use, and shares `labels` with `labelPasses`.
   */
  readonly labelLinks = new LabelLinks(this, this.labels, this.words);
  readonly labelPasses = new LabelPasses(this, this.labels);
}
