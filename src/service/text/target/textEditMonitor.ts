import { EventEmitter } from 'node:events';
import { delay } from '../../../shared/async/delay.ts';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Rect } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { FieldWatch } from '../watch/fieldWatch.ts';
import { askWhetherEditable, type FocusedPlace } from '../watch/focusedField.ts';
import {
  readSelectedTextAnswer,
  readSelectedTextByScript,
  type SelectedText,
} from '../watch/macSelectedText.ts';
import { findTextMonitor, isPersistentAxNoValueFailure } from '../watch/textMonitorHelper.ts';
import type { PasteTarget } from './pasteTarget.ts';

export interface TextEditMonitorNeeds {
  platform: Platform;
  programs: OutsidePrograms;
  logger: Logger;
  now?(): number;
}

/** A field that a text was pasted into has a new value. */
export interface TextEditedEvent {
  /** What was pasted. */
  originalText: string;
  /** All that stands in the field now. */
  newFieldValue: string;
  /** All that stood there right after the paste, where the system tells. */
  firstFieldValue?: string | undefined;
}

/** One press asks from several places; the next dictation may go to another program. */
const FRESH_MS = 250;
const SCRIPT_MS = 2000;
const BOUNDS_MS = 700;
const WATCH_MS = 30_000;
/** The macOS helper tries for 1.25 s to find the focused field. */
const FIELD_MS = 1600;
/** Elsewhere the first question starts the accessibility bus, and a busy machine takes seconds for that. */
const EDITABLE_MS = 5000;
const ACTIVATION = { checks: 6, pauseMs: 25 } as const;

const FRONTMOST_SCRIPT =
  "ObjC.import('AppKit'); $.NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier";
/** Looking the process up by its id finds nothing from a script, so the list is searched. */
const activationScript = (pid: number) =>
  `ObjC.import('AppKit'); const apps = $.NSWorkspace.sharedWorkspace.runningApplications; for (let i = 0; i < apps.count; i++) { const app = apps.objectAtIndex(i); if (app.processIdentifier === ${pid}) { app.activateWithOptions(3); break; } }`;

/**
 * Looks at the program that the user types into: which process it is on macOS, and what he makes of a pasted text. Only
 * reads, and never fails: what is not known is null.
 */
export class TextEditMonitor extends EventEmitter<{ 'text-edited': [TextEditedEvent] }> {
  readonly #needs: TextEditMonitorNeeds;
  readonly #now: () => number;
  #lastTargetPid: number | null = null;
  #capturedAt = Number.NEGATIVE_INFINITY;
  readonly #unreadablePids = new Set<number>();
  #watch: FieldWatch | null = null;
  #bounds: { pid: number; bounds: Rect | null; readAt: number } | null = null;

  constructor(needs: TextEditMonitorNeeds) {
    super();
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Null while a look is under way. */
  get lastTargetPid(): number | null {
    return this.#lastTargetPid;
  }

  async captureTargetPid(): Promise<number | null> {
    if (!this.#isMac) return null;
    const isFresh = this.#now() - this.#capturedAt < FRESH_MS;
    return this.#lastTargetPid !== null && isFresh ? this.#lastTargetPid : this.#capture();
  }

  readonly #capture = singleFlight(async () => {
    this.#lastTargetPid = null;
    const pid = await this.readFrontmostPid();
    this.#lastTargetPid = pid;
    this.#capturedAt = this.#now();
    this.#log('Captured target PID', { pid });
    return pid;
  });

  async readFrontmostPid(): Promise<number | null> {
    if (!this.#isMac) return null;
    const { code, stdout } = await this.#runScript(FRONTMOST_SCRIPT);
    return code === 0 ? Number.parseInt(stdout, 10) || null : null;
  }

  /** Brings the program of the last press to the front; answers whether it is there. */
  activateTargetPid(): Promise<boolean> {
    return this.activatePid(this.#lastTargetPid);
  }

  async activatePid(pid: number | null): Promise<boolean> {
    if (!this.#isMac || !pid) return false;
    // Activated once more, some programs would take the focus away from their own text field
    if ((await this.readFrontmostPid()) === pid) return true;
    await this.#runScript(activationScript(pid));
    for (let check = 0; check < ACTIVATION.checks; check++) {
      await delay(ACTIVATION.pauseMs);
      if ((await this.readFrontmostPid()) !== pid) continue;
      this.#log('Activated target PID', { pid });
      return true;
    }
    this.#log('Target did not become frontmost', { pid });
    return false;
  }

  /** The largest window of a program. */
  async getTargetWindowBounds(pid: number | null, timeoutMs = BOUNDS_MS): Promise<Rect | null> {
    if (!this.#isMac || !pid) return null;
    if (this.#bounds?.pid === pid && this.#now() - this.#bounds.readAt < FRESH_MS) return this.#bounds.bounds;
    const helper = this.#needs.programs.helper('macos-text-monitor');
    if (helper === null) return null;
    const args = ['--window-bounds', String(pid)];
    const { stdout } = await this.#needs.programs.run(helper, args, { timeoutMs });
    const bounds = readBounds(stdout);
    this.#bounds = { pid, bounds, readAt: this.#now() };
    return bounds;
  }

  /** macOS only, and without the clipboard. */
  async getSelectedText(pid: number | null, timeoutMs = FIELD_MS): Promise<SelectedText> {
    const { platform, programs } = this.#needs;
    if (!this.#isMac || !pid) return { state: 'unavailable' };
    const helper = this.#unreadablePids.has(pid) ? null : findTextMonitor(platform, programs);
    if (helper) {
      const outcome = await programs.run(helper.command, ['--selected-text', String(pid)], { timeoutMs });
      const answer = readSelectedTextAnswer(outcome);
      if (answer) return answer;
      const isFinal = outcome.ended === 'itself' && isPersistentAxNoValueFailure(outcome.stderr);
      if (isFinal) this.#unreadablePids.add(pid);
      this.#log('Native selected-text read unavailable; trying AppleScript', { pid, isFinal });
    }
    return readSelectedTextByScript(programs, pid, timeoutMs);
  }

  /** Whether a text can be typed where the focus is. */
  async probeFocused(
    target: PasteTarget | null,
    timeoutMs = this.#isMac ? FIELD_MS : EDITABLE_MS,
  ): Promise<FocusedPlace> {
    const { platform, programs } = this.#needs;
    const helper = findTextMonitor(platform, programs);
    const pid = target?.kind === 'mac-pid' ? target.pid : this.#lastTargetPid;
    if (helper === null || (this.#isMac && pid === null)) return { verdict: 'unknown' };
    const question = this.#isMac ? ['--editable-target', String(pid)] : ['--probe-editable'];
    return askWhetherEditable(programs, helper, question, timeoutMs);
  }

  /** Follows the field that has the focus. One at a time: this ends the watch before. */
  startMonitoring(
    pastedText: string,
    timeLimitMs = WATCH_MS,
    { targetPid = null }: { targetPid?: number | null } = {},
  ): void {
    this.stopMonitoring();
    const onChange = (newFieldValue: string, firstFieldValue?: string) =>
      this.emit('text-edited', { originalText: pastedText, newFieldValue, firstFieldValue });
    const needs = { ...this.#needs, unreadablePids: this.#unreadablePids };
    this.#watch = new FieldWatch(needs, { pastedText, timeLimitMs, targetPid, onChange });
    void this.#watch.run();
  }

  stopMonitoring(): void {
    this.#watch?.stop();
    this.#watch = null;
  }

  get #isMac(): boolean {
    return this.#needs.platform === 'darwin';
  }

  #runScript(script: string) {
    const args = ['-l', 'JavaScript', '-e', script];
    return this.#needs.programs.run('osascript', args, { timeoutMs: SCRIPT_MS });
  }

  #log(message: string, details: object): void {
    this.#needs.logger.debug(`[TextEditMonitor] ${message}`, details, 'clipboard');
  }
}

function readBounds(output: string): Rect | null {
  const numbers = /^BOUNDS:(-?\d+),(-?\d+),(\d+),(\d+)$/m.exec(output)?.slice(1).map(Number);
  if (!numbers) return null;
  const [x = 0, y = 0, width = 0, height = 0] = numbers;
  return { x, y, width, height };
}
