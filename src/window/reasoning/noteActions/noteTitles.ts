import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  dateTitle,
  isNameless,
  placeholderTitles,
  resolveAutoTitle,
  transcriptTextForTitle,
} from '../../../shared/notes/autoNoteTitle.ts';
import { openingOf } from '../../../shared/notes/noteName.ts';
import { orvaneContextFor } from '../../../shared/reasoning/orvaneCloud.ts';
import type { NoteWorkNeeds } from './actionProcessingStore.ts';
import {
  generateMeetingTitle,
  generateNoteTitle,
  type NoteModel,
  resolveNoteModel,
} from './generateTitle.ts';

type AutoTitleReason = 'recording' | 'reprocessed' | 'after-call';

type TitleOutcome =
  | { success: true; title: string }
  | { success: false; reason: 'no-note' | 'no-model' | 'no-text' | 'failed' };

interface NoteTitlesNeeds extends NoteWorkNeeds {
  bridge: NoteWorkNeeds['bridge'] & Pick<Bridge, 'gcalGetEvent'>;
  logger: Logger;
}

/** Names notes: a recording by itself while the user has not, and any note when asked to. */
export class NoteTitles {
  readonly #needs: NoteTitlesNeeds;
  readonly #queues = new Map<number, SerialQueue>();

  constructor(needs: NoteTitlesNeeds) {
    this.#needs = needs;
  }

  /** Never fails. `startedAt` is when the recording began, in epoch milliseconds. */
  readonly queueAutoTitle = async (noteId: number, reason: AutoTitleReason, startedAt?: number | null) => {
    if (!Number.isSafeInteger(noteId) || noteId <= 0) return;
    const { logger } = this.#needs;
    const queue = this.#queues.get(noteId) ?? new SerialQueue();
    this.#queues.set(noteId, queue);
    try {
      if (await queue.run(() => this.#autoTitleNote(noteId, reason, startedAt)))
        logger.info('Note auto-titled', { noteId, reason }, 'notes');
    } catch (error) {
      logger.warn('Note auto-title failed', { noteId, reason, error: messageOf(error) }, 'notes');
    }
  };

  /** Replaces whatever title the note has. */
  readonly titleOnRequest = async (noteId: number): Promise<TitleOutcome> => {
    const note = await this.#liveNote(noteId);
    if (!note) return { success: false, reason: 'no-note' };
    const target = await this.#resolveTitleModel(note);
    if (!target) return { success: false, reason: 'no-model' };
    const sources = [
      [generateNoteTitle, note.enhanced_content?.trim()],
      [generateMeetingTitle, transcriptTextForTitle(note.transcript)],
      [generateNoteTitle, note.content.trim()],
    ] as const;
    const [generate, text] = sources.find(([, source]) => source) ?? [];
    if (!generate || !text) return { success: false, reason: 'no-text' };
    const title = await generate(this.#needs.models, text, target);
    if (!title || !(await this.#write(noteId, title))) return { success: false, reason: 'failed' };
    this.#needs.logger.info('Note titled on request', { noteId }, 'notes');
    return { success: true, title };
  };

  async #autoTitleNote(noteId: number, reason: AutoTitleReason, startedAt?: number | null): Promise<boolean> {
    const { models, getSettings, translate } = this.#needs;
    const note = await this.#liveNote(noteId);
    if (!note) return false;
    const placeholders = placeholderTitles(translate);
    const date = dateTitle(note, startedAt, translate, getSettings().uiLanguage);
    const title = await resolveAutoTitle(note, {
      placeholders,
      isNamed: reason !== 'after-call' && !isNameless(note.title, placeholders, date),
      calendarTitle: await this.#calendarTitle(note),
      generate: async (transcript) => {
        const target = getSettings().autoGenerateNoteTitle && (await this.#resolveTitleModel(note));
        return target ? generateMeetingTitle(models, transcript, target) : '';
      },
      // By its first words the lists have called it until now
      fallback: () => openingOf(note.content) || date,
    });
    // The user may have named it meanwhile.
    return (
      title !== null && (await this.#liveNote(noteId))?.title === note.title && this.#write(noteId, title)
    );
  }

  async #calendarTitle({ calendar_event_id: eventId }: NoteItem): Promise<string | null> {
    const answer = eventId ? await this.#needs.bridge.gcalGetEvent(eventId).catch(() => null) : null;
    return (answer?.success && answer.event?.summary) || null;
  }

  async #resolveTitleModel(note: NoteItem): Promise<NoteModel | null> {
    const { selection, model, config, lacksEndpoint } = resolveNoteModel(this.#needs.getSettings());
    if (!model || lacksEndpoint) return null;
    const orvane = await orvaneContextFor(selection, note.id, 'title', async () => note);
    return { model, config: { ...config, orvane } };
  }

  async #liveNote(noteId: number): Promise<NoteItem | null> {
    const note = await this.#needs.bridge.getNote(noteId);
    return note?.deleted_at ? null : note;
  }

  async #write(noteId: number, title: string): Promise<boolean> {
    return (await this.#needs.bridge.updateNote(noteId, { title, auto_title: title })).success;
  }
}
