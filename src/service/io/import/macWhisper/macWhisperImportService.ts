/*
 * Scans a MacWhisper library, runs its import and remembers how that import stands. start hands
 * #run to RunningWork, which supplies the signal; #run awaits importMacWhisper, passes its
 * progress to the windows and keeps the outcome. scan adds the same state to its answer, so a
 * window that opens midway learns of the current run or the last result.
 */
import type {
  MacWhisperImportProgress,
  MacWhisperImportResult,
  MacWhisperScanResult,
} from '../../../../shared/bridge/importRecords.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { Translate } from '../../../../shared/translate.ts';
import type { Push } from '../../../core/hub/hub.ts';
import type { RunningWork } from '../../runningWork.ts';
import { type ImportNeeds, importMacWhisper, importNotRun } from './importMacWhisper.ts';
import { defaultRoot, macWhisperPaths, readMicSpeakerPreference } from './library.ts';
import type { PlannedItem } from './libraryItem.ts';
import { scanMacWhisper } from './scanMacWhisper.ts';

const SCOPE = 'macwhisper-import';
const DATE_PARTS = {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
} as const;

export interface MacWhisperNeeds
  extends Pick<ImportNeeds, 'database' | 'archive' | 'effects' | 'enqueueReprocess'> {
  hub: { push: Push };
  work: RunningWork;
  translate: Translate;
  uiLanguage(): string;
  logger: Logger;
  libraryRoot?: string;
}

/**
 * Voice memos and files both take the note kind. The date follows the machine's time zone and
 * gives no year.
 */
const fallbackTitle = (
  { kind, startedAt }: PlannedItem,
  { translate, uiLanguage }: MacWhisperNeeds,
): string =>
  translate('notes.autoTitle.fallback', {
    kind: translate(kind === 'meeting' ? 'notes.kind.meeting' : 'notes.kind.note'),
    date: new Date(startedAt).toLocaleString(uiLanguage(), DATE_PARTS),
  });

/** One import at a time. Every window hears of it, so its view can be closed and opened again. */
export class MacWhisperImportService {
  readonly #needs: MacWhisperNeeds & ImportNeeds;
  #running: { result: Promise<MacWhisperImportResult>; cancel: AbortController } | null = null;
  /**
   * Stays set after a run has ended; scan hands it out only while #running is set.
   */
  #progress: MacWhisperImportProgress | null = null;
  #lastResult: MacWhisperImportResult | null = null;

  constructor(needs: MacWhisperNeeds) {
    this.#needs = {
      ...needs,
      paths: macWhisperPaths(needs.libraryRoot ?? defaultRoot()),
      readMicSpeakerId: readMicSpeakerPreference,
      fallbackTitle: (item) => fallbackTitle(item, needs),
    };
  }

  /** Never fails. */
  async scan(depth: { detail: boolean }): Promise<MacWhisperScanResult> {
    // A library that cannot be read still counts as installed, so the view can tell it from a
    // missing one.
    const { preview } = await scanMacWhisper(this.#needs, depth).catch((failure) => {
      this.#needs.logger.warn('MacWhisper scan failed', { error: messageOf(failure) }, SCOPE);
      return { preview: { installed: true, error: 'unreadable' } as const };
    });
    return { ...preview, importing: this.#running && this.#progress, lastResult: this.#lastResult };
  }

  /** Joins the import that is under way. */
  start(): Promise<MacWhisperImportResult> {
    if (this.#running) return this.#running.result;
    const cancel = new AbortController();
    this.#lastResult = null;
    // Either signal ends the run: the cancel kept here, or the one RunningWork fires at a quit.
    // #run awaits before it clears #running, so the clearing comes after this assignment.
    this.#running = { cancel, result: this.#needs.work.run((signal) => this.#run(signal), cancel.signal) };
    return this.#running.result;
  }

  cancel() {
    // An abort only asks. #running stays set until importMacWhisper settles, so a start in the
    // meantime joins the run that is being cancelled.
    this.#running?.cancel.abort();
    return this.#running ? { success: true } : { success: false, reason: 'not-running' };
  }

  async #run(signal: AbortSignal): Promise<MacWhisperImportResult> {
    const { hub, logger } = this.#needs;
    const onProgress = (progress: MacWhisperImportProgress) => {
      this.#progress = progress;
      hub.push.broadcastToWindows('onMacWhisperImportProgress', progress);
    };
    // A rejection becomes a result here, so the lines below still run. Otherwise #running would
    // stay set and later starts would get the same rejected promise.
    const result = await importMacWhisper({ ...this.#needs, signal, onProgress }).catch((failure) => {
      logger.error('MacWhisper import failed', messageOf(failure));
      onProgress({ phase: 'failed', result: importNotRun('failed') });
      return importNotRun('failed');
    });
    const { imported, skipped, failed, cancelled } = result;
    logger.info(
      'MacWhisper import finished',
      { imported, skipped: skipped.length, failed: failed.length, cancelled },
      SCOPE,
    );
    this.#lastResult = result;
    this.#running = null;
    return result;
  }
}
