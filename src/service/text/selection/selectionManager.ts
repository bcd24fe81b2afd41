import { randomUUID } from 'node:crypto';
import type {
  SelectionCapture,
  SelectionReplacementFailure,
  TargetPasteResult,
} from '../../../shared/bridge/textInsertion.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { withoutMarks } from '../../../shared/notes/withoutMarks.ts';
import type { MarkedWords } from '../../../shared/windows/markedWords.ts';
import type { ClipboardManager } from '../clipboard/clipboardManager.ts';
import type { PasteOptions } from '../paste/pasteRequest.ts';
import { applySmartSpacing } from '../requests/smartSpacing.ts';
import { isSameTarget, type PasteTarget, type WindowsTarget } from '../target/pasteTarget.ts';
import type { TextEditMonitor } from '../target/textEditMonitor.ts';
import type { ReadOptions, SelectionRead } from './selectionRead.ts';

export interface SelectionManagerNeeds {
  findTarget(): Promise<PasteTarget | null>;
  readSelection(expected: PasteTarget, options: ReadOptions): Promise<SelectionRead>;
  /** What is marked in a note that is in front. */
  markedInNote(): Promise<MarkedWords | null>;
  rewriteInNote(marked: string, markdown: string): Promise<boolean>;
  clipboard: Pick<ClipboardManager, 'runClipboardOperation' | 'pasteWithinTurn' | 'writeClipboard'>;
  monitor: Pick<TextEditMonitor, 'lastTargetPid' | 'readFrontmostPid'>;
  logger: Logger;
  now?(): number;
}

/** A place for one text, found when a command was spoken. */
interface SelectionSession {
  target: PasteTarget;
  /** What is selected there. Null for a mere caret. */
  text: string | null;
  /** Where it lies in a note of our own. */
  markdown?: string | undefined;
  expiresAt: number;
}

const SESSION_TTL_MS = 300_000;
/** What is longer is asked about, but not written anew: the answer would be as long. */
const MAX_SELECTION_EDIT_CODE_POINTS = 6000;
/** The model says itself when this is too much for it. */
const MAX_QUESTION_CODE_POINTS = 100_000;

const refuse = <Code extends string>(code: Code) => ({ success: false, code }) as const;

/** Remembers which window the user was in, and puts texts in place of what he had selected there. */
export class SelectionManager {
  readonly #needs: SelectionManagerNeeds;
  readonly #now: () => number;
  readonly #sessions = new Map<string, SelectionSession>();
  #lastTarget: PasteTarget | null = null;
  #probe: Promise<PasteTarget | null> | null = null;

  constructor(needs: SelectionManagerNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Called at every press, before the pill shows. Only the newest look counts. */
  async captureTarget(): Promise<void> {
    this.#lastTarget = null;
    const probe = this.#needs.findTarget().catch(() => null);
    this.#probe = probe;
    const target = await probe;
    if (this.#probe !== probe) return;
    this.#lastTarget = target;
    this.#probe = null;
  }

  /** The window to bring back before a paste, on Windows. */
  async getWinTarget(): Promise<WindowsTarget | null> {
    const target = await this.settledTarget();
    return target?.kind === 'win-hwnd' ? target : null;
  }

  /** Opens a session where a text can go to what is selected, or to the caret if `probeEditable` asks for that. */
  captureSelectedText({
    probeEditable = false,
  }: Pick<ReadOptions, 'probeEditable'> = {}): Promise<SelectionCapture> {
    return this.#needs.clipboard.runClipboardOperation(async () => {
      const expected = await this.settledTarget();
      if (expected === null) return { status: 'unavailable', code: 'target_unavailable' };
      const marked = await this.#needs.markedInNote();
      // A name spoken in a dictation makes it a command only after the user may have gone elsewhere
      if (marked && !(await this.#isInFront(expected))) return { status: 'target_changed' };
      const read: SelectionRead & Partial<MarkedWords> = marked
        ? { status: 'selected', target: expected, ...marked }
        : await this.#needs.readSelection(expected, { probeEditable });
      const problem = 'code' in read ? { code: read.code } : {};
      this.#needs.logger.debug('Selection read', { status: read.status, ...problem }, 'clipboard');
      if (read.status === 'editable')
        return { status: read.status, sessionId: this.#open(read.target, null) };
      if (read.status !== 'selected' && read.status !== 'readable') return read;
      const { status, text, target, markdown } = read;
      const characterCount = [...text].length;
      const maxCharacters = MAX_QUESTION_CODE_POINTS;
      if (characterCount > maxCharacters) return { status: 'too_large', characterCount, maxCharacters };
      if (status === 'readable' || characterCount > MAX_SELECTION_EDIT_CODE_POINTS)
        return { status: 'readable', text, characterCount };
      const sessionId = this.#open(target, text, markdown);
      return { status, sessionId, text, characterCount, ...(markdown && { markdown }) };
    });
  }

  /** Only while the same text is still selected in the same place. */
  async replaceSelectedText(
    sessionId: string,
    text: string,
    options: PasteOptions = {},
  ): Promise<TargetPasteResult<SelectionReplacementFailure>> {
    if (!isUsable(text)) return refuse('invalid_replacement');
    return this.#needs.clipboard.runClipboardOperation(async () => {
      const session = this.#spend(sessionId);
      if (!session || session.text === null) return refuse('session_expired');
      if (session.markdown) return this.#rewriteInNote(session.markdown, text, options);
      const read = await this.#needs.readSelection(session.target, { activate: true });
      if (read.status === 'target_changed') return refuse(read.status);
      if (read.status === 'unavailable') return refuse('selection_unavailable');
      if (read.status !== 'selected' || read.text !== session.text) return refuse('selection_changed');
      return this.#paste(text, options, 'Selection replacement paste failed');
    });
  }

  /** Only while the same place still takes text and nothing is selected there. */
  async pasteAtCapturedTarget(
    sessionId: string,
    text: string,
    options: PasteOptions = {},
  ): Promise<TargetPasteResult> {
    if (!isUsable(text)) return refuse('invalid_replacement');
    return this.#needs.clipboard.runClipboardOperation(async () => {
      const session = this.#spend(sessionId);
      if (!session || session.text !== null) return refuse('session_expired');
      const { target } = session;
      const read = await this.#needs.readSelection(target, { probeEditable: true, isForAnswer: true });
      if (read.status !== 'editable') return refuse('target_changed');
      const targetWindow = target.kind === 'win-hwnd' ? target.id : null;
      const spaced = applySmartSpacing(text, ...(read.beside ?? []));
      return this.#paste(spaced, { ...options, targetWindow }, 'Assistant response paste failed');
    });
  }

  /** The window that the user was in at the last press. */
  async settledTarget(): Promise<PasteTarget | null> {
    while (this.#probe) await this.#probe;
    const pid = this.#needs.monitor.lastTargetPid;
    return pid === null ? this.#lastTarget : { kind: 'mac-pid', pid };
  }

  /** Also where the system does not tell. */
  async #isInFront(expected: PasteTarget): Promise<boolean> {
    const { findTarget, monitor } = this.#needs;
    if (expected.kind === 'mac-pid')
      return ((await monitor.readFrontmostPid()) ?? expected.pid) === expected.pid;
    return isSameTarget((await findTarget()) ?? expected, expected);
  }

  async #rewriteInNote(
    marked: string,
    markdown: string,
    { restoreClipboard, sendingWindow }: PasteOptions,
  ): Promise<TargetPasteResult<SelectionReplacementFailure>> {
    if (!(await this.#needs.rewriteInNote(marked, markdown))) return refuse('selection_changed');
    if (restoreClipboard === false)
      await this.#needs.clipboard.writeClipboard(withoutMarks(markdown, markdown.length), sendingWindow);
    return { success: true };
  }

  #open(target: PasteTarget, text: string | null, markdown?: string): string {
    this.#dropExpired();
    const id = randomUUID();
    this.#sessions.set(id, { target, text, markdown, expiresAt: this.#now() + SESSION_TTL_MS });
    return id;
  }

  /** Each session serves once, whatever comes of it. */
  #spend(id: string): SelectionSession | undefined {
    this.#dropExpired();
    const session = this.#sessions.get(id);
    this.#sessions.delete(id);
    return session;
  }

  #dropExpired(): void {
    for (const [id, { expiresAt }] of this.#sessions) {
      if (expiresAt <= this.#now()) this.#sessions.delete(id);
    }
  }

  /** The turn lasts until the user has his clipboard back. */
  async #paste(
    text: string,
    options: PasteOptions,
    failure: string,
  ): Promise<TargetPasteResult<'paste_failed'>> {
    try {
      const { pasted, restoreComplete } = await this.#needs.clipboard.pasteWithinTurn(text, {
        ...options,
        hasOtherPlace: true,
      });
      await restoreComplete;
      return pasted ? { success: true } : refuse('paste_failed');
    } catch (problem) {
      const error = messageOf(problem);
      this.#needs.logger.warn(failure, { error }, 'clipboard');
      return { ...refuse('paste_failed'), error };
    }
  }
}

const isUsable = (text: unknown): boolean => typeof text === 'string' && text !== '';
