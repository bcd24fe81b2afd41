import { createStore } from 'zustand';
import type { Failure } from '../../shared/codedError.ts';
import { getSettings } from '../settings/index.ts';
import {
  CANCELLED,
  cancelDownload,
  cancelUpload,
  type DownloadProgress,
  discardDownload,
  downloadAddress,
  runProcessUpload,
  type UploadDiarizationOptions,
  type UploadedNote,
  uploadFailure,
} from './uploadRequests.ts';
import { selectUploadConfig } from './uploadSettings.ts';
import { isDownloadable, type UploadFile } from './uploadSources.ts';

export interface SelectedUploadFile extends UploadFile {
  /** It is a temporary file, which goes when it is no longer needed. */
  fromUrl?: boolean;
}

type SingleUploadState =
  | { phase: 'idle' }
  | { phase: 'downloading'; id: string; progress: DownloadProgress }
  | { phase: 'selected'; file: SelectedUploadFile }
  | { phase: 'transcribing'; id: string; file: SelectedUploadFile; progress: number }
  | ({ phase: 'complete' } & UploadedNote)
  /** `source` is what a retry begins with. */
  | { phase: 'error'; error: Failure; source: SelectedUploadFile | string };

export const isUnderWay = ({ phase }: SingleUploadState): boolean =>
  phase === 'downloading' || phase === 'transcribing';

interface TranscribeNeeds {
  folderId: number | null;
  /** May have to download models first. */
  prepareDiarization(): Promise<UploadDiarizationOptions>;
}

/** One file or address on its way to a note, outside the queue. */
class SingleUpload {
  readonly store = createStore<SingleUploadState>(() => ({ phase: 'idle' }));

  select(file: SelectedUploadFile): void {
    this.reset();
    this.#show({ phase: 'selected', file });
  }

  async submitUrl(url: string): Promise<void> {
    if (!isDownloadable(url))
      return this.#show({ phase: 'error', error: uploadFailure('urlInvalid'), source: url });
    const id = crypto.randomUUID();
    this.#show({ phase: 'downloading', id, progress: { stage: 'resolving', percent: 0 } });
    const outcome = await downloadAddress(url, id, (progress) => {
      if (this.#isAt(id)) this.#show({ phase: 'downloading', id, progress });
    });
    if ('error' in outcome) {
      const { error } = outcome;
      if (this.#isAt(id))
        this.#show(error === CANCELLED ? { phase: 'idle' } : { phase: 'error', error, source: url });
    } else if (this.#isAt(id)) this.#show({ phase: 'selected', file: { ...outcome, fromUrl: true } });
    else discardDownload(outcome);
  }

  async transcribe({ folderId, prepareDiarization }: TranscribeNeeds): Promise<void> {
    const file = this.#waitingFile;
    if (!file) return;
    const id = crypto.randomUUID();
    const showProgress = (progress: number) => this.#show({ phase: 'transcribing', id, file, progress });
    showProgress(0);
    const diarization = await prepareDiarization();
    if (this.#isAt(id)) {
      const outcome = await runProcessUpload(
        {
          filePath: file.path,
          sourceName: file.name,
          preserveTitle: file.fromUrl ?? false,
          requestId: id,
          folderId,
          diarization,
          transcription: selectUploadConfig(getSettings()),
        },
        (percent) => this.#isAt(id) && showProgress(percent),
      );
      // A downloaded file stays for the retry
      if (this.#isAt(id) && 'error' in outcome)
        return this.#show({ phase: 'error', ...outcome, source: file });
      if (this.#isAt(id) && 'note' in outcome) this.#show({ phase: 'complete', ...outcome });
    }
    if (file.fromUrl) discardDownload(file);
  }

  retry(needs: TranscribeNeeds): Promise<void> {
    const state = this.store.getState();
    const source = state.phase === 'error' && state.source;
    return typeof source === 'string' ? this.submitUrl(source) : this.transcribe(needs);
  }

  /** Cancels what is under way. */
  reset(): void {
    const state = this.store.getState();
    // Its file is not touched: the transcription discards that when it ends
    if (state.phase === 'transcribing') cancelUpload(state.id);
    if (state.phase === 'downloading') cancelDownload(state.id);
    const file = this.#waitingFile;
    if (file?.fromUrl) discardDownload(file);
    this.#show({ phase: 'idle' });
  }

  /** The user has seen how it ended, and finds room for the next file when the page comes back. */
  leave(): void {
    if (this.store.getState().phase === 'complete') this.#show({ phase: 'idle' });
  }

  get #waitingFile(): SelectedUploadFile | null {
    const state = this.store.getState();
    if (state.phase === 'selected') return state.file;
    return state.phase === 'error' && typeof state.source !== 'string' ? state.source : null;
  }

  #isAt(id: string): boolean {
    const state = this.store.getState();
    return 'id' in state && state.id === id;
  }

  #show(state: SingleUploadState): void {
    this.store.setState(state, true);
  }
}

/** It belongs to the window, as the queue does: work goes on while the user looks at other views. */
export const singleUpload = new SingleUpload();
