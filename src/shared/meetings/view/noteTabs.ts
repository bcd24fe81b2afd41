/** In the order in which they are shown. */
export const NOTE_TABS = ['summary', 'transcript', 'notes'] as const;

export type NoteTab = (typeof NOTE_TABS)[number];
export type AvailableNoteTabs = Readonly<Record<NoteTab, boolean>>;

export interface NoteContents {
  hasTranscript: boolean;
  hasSummary: boolean;
  /** Its sound is kept, whether or not anybody wrote it down. */
  hasAudio: boolean;
  isRecording: boolean;
}

/** Null for a plain note, which is its text and nothing else. */
export function availableNoteTabs(note: NoteContents & { isMeeting: boolean }): AvailableNoteTabs | null {
  const transcript = note.hasTranscript || note.hasAudio || note.isRecording || note.isMeeting;
  return transcript || note.hasSummary ? { summary: true, transcript, notes: true } : null;
}

export function initialNoteTab({
  available,
  remembered,
  ...note
}: NoteContents & { remembered?: NoteTab; available: AvailableNoteTabs | null }): NoteTab {
  const wishes: Array<NoteTab | false | undefined> = [
    remembered,
    note.isRecording && 'transcript',
    note.hasSummary && 'summary',
    note.hasTranscript && 'transcript',
  ];
  return wishes.find((tab) => tab && available?.[tab]) || 'notes';
}

const lastTabs = new Map<number, NoteTab>();

/** For as long as the window lives. */
export const rememberNoteTab = (noteId: number, tab: NoteTab): void => void lastTabs.set(noteId, tab);
export const rememberedNoteTab = (noteId: number): NoteTab | undefined => lastTabs.get(noteId);

export const noteTabId = (tab: NoteTab): string => `note-tab-${tab}`;
export const noteTabPanelId = (tab: NoteTab): string => `note-tabpanel-${tab}`;

export const enteredProcessing = (previous: string, current: string): boolean =>
  current === 'processing' && previous !== 'processing';
