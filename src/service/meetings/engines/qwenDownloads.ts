/*
 * Downloads a Qwen model by running the helper program and following the JSON lines on its stderr.
 * A request passes the checks, joins a running download of the same model or starts one, and gets
 * a result instead of an exception when the fetch fails. Progress goes to the shared status first
 * and then to the windows, since each message carries the sequence number that the status hands
 * out.
 */
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { attempt } from '../../../shared/attempt.ts';
import type { QwenAsrDownloadProgress } from '../../../shared/bridge/postMeetingRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { LocalModelDownloadStatus } from '../../../shared/speech/localModelDownloadStatus.ts';
import type { Push } from '../../core/hub/hub.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import type { TranscriptionEngineDeps } from './engineDeps.ts';
import { isQwenModelDownloaded, QWEN_MODELS } from './qwenModels.ts';

export interface QwenDownloadNeeds {
  /**
   * Called again for each request, so the paths are those of that moment.
   */
  engineDeps(): Pick<TranscriptionEngineDeps, 'qwenHelperPath' | 'qwenCacheDir'>;
  downloads: LocalModelDownloadStatus;
  push: Push;
  trackTelemetry(event: 'model_downloaded', properties: { model_id: string }): void;
  /** Fires when the application ends. */
  signal: AbortSignal;
  logger: Logger;
}

/** Has the helper program fetch its models, each once at a time. */
export class QwenDownloads {
  readonly #needs: QwenDownloadNeeds;
  /**
   * Holds a model only while its download runs. Whoever asks meanwhile gets the same promise and
   * so the same result.
   */
  readonly #running = new Map<string, Promise<IpcResult>>();

  constructor(needs: QwenDownloadNeeds) {
    this.#needs = needs;
  }

  async downloadQwenAsrModel(model: string): Promise<IpcResult> {
    const { qwenHelperPath, qwenCacheDir } = this.#needs.engineDeps();
    if (!QWEN_MODELS.has(model)) return { success: false, error: 'unknown-model' };
    if (!qwenHelperPath || !qwenCacheDir) return { success: false, error: 'helper-missing' };
    // Nothing is awaited between this look and the set below, so two requests can't both start a
    // download. Even a launch that fails at once reaches end() only after an await, so its delete
    // comes after the set.
    const running = this.#running.get(model) ?? this.#follow(model, qwenHelperPath, qwenCacheDir);
    this.#running.set(model, running);
    return running;
  }

  async #follow(model: string, program: string, cacheDir: string): Promise<IpcResult> {
    const { downloads, push, trackTelemetry, logger } = this.#needs;
    // Null rather than 0, so that a first report of 0 percent still goes out.
    let told: number | null = null;
    const tellProgress = (percentage: number) => {
      // Fractions 0.421 and 0.428 both come to 42, and only the first is told.
      if (percentage === told) return;
      told = percentage;
      const { sequence } = downloads.update('qwen', model, { phase: 'downloading', progress: percentage });
      push.broadcastToWindows('onQwenAsrDownloadProgress', { model, type: 'progress', percentage, sequence });
    };
    // Clears the entry before the windows hear of the end, so a new request made on that message
    // starts a new download.
    const end = (event: Pick<QwenAsrDownloadProgress, 'type' | 'percentage' | 'error'>) => {
      this.#running.delete(model);
      const sequence = downloads.finish('qwen', model)?.sequence ?? 0;
      push.broadcastToWindows('onQwenAsrDownloadProgress', { model, ...event, sequence });
    };
    downloads.start('qwen', model);
    try {
      await this.#fetch(model, program, cacheDir, tellProgress);
      end({ type: 'complete', percentage: 100 });
      trackTelemetry('model_downloaded', { model_id: model });
      return { success: true };
    } catch (failure) {
      const error = messageOf(failure);
      logger.error('Qwen3-ASR download failed', { model, error });
      // The bar stays where it last stood, or at 0 if no progress came.
      end({ type: 'error', percentage: told ?? 0, error });
      return { success: false, error };
    }
  }

  async #fetch(model: string, program: string, cacheDir: string, tell: (percentage: number) => void) {
    const args = ['download', '--model', QWEN_MODELS.get(model)?.helperModel ?? '', '--cache-dir', cacheDir];
    const child = launchChild(program, args, {
      stdio: ['ignore', 'ignore', 'pipe'],
      signal: this.#needs.signal,
    });
    // Kept whether it is JSON or not, as a failing helper's last line goes into the error.
    let lastLine = '';
    if (child.stderr) {
      createInterface(child.stderr).on('line', (line) => {
        lastLine = line;
        // A line that isn't JSON gives null, which Object turns into an empty object, so taking it
        // apart doesn't throw.
        const { type, fraction } = Object(attempt(() => JSON.parse(line), null));
        // A fraction of 0.427 becomes 42 and one of 1.3 becomes 100. A missing fraction or one
        // given as text is passed over.
        if (type === 'progress' && Number.isFinite(fraction)) tell(Math.floor(clamp(fraction, 0, 1) * 100));
      });
    }
    // Unlike 'exit', 'close' waits until stderr has ended too. If the child emits 'error' instead,
    // this rejects and the caller reports it.
    const [code] = await once(child, 'close');
    // Exit code 0 alone doesn't do: the model and its aligner must both be found on disk. A helper
    // ended by a signal has the code null and fails here as well.
    if (code !== 0 || !isQwenModelDownloaded(model, cacheDir)) {
      throw new Error(`macos-qwen-asr exited ${code}: ${lastLine.slice(-300)}`);
    }
  }
}
