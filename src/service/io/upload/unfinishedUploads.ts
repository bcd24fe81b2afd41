import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { UploadSource } from '../../../shared/bridge/audioFiles.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import type { UploadNeeds } from './uploadNeeds.ts';

export const UNFINISHED_UPLOADS_FILE = 'unfinished-uploads.json';

/** What the user has brought and no note holds yet. It outlives the page, which ends with a quit, a crash or a reload. */
export class UnfinishedUploads {
  readonly #needs: Pick<UploadNeeds, 'userData' | 'audioPaths' | 'logger'>;
  readonly #writes = new SerialQueue();
  /** One file more than once, where a job that was cancelled has not ended yet. */
  readonly #running = new Set<{ path: string }>();

  constructor(needs: Pick<UploadNeeds, 'userData' | 'audioPaths' | 'logger'>) {
    this.#needs = needs;
  }

  /** Only files that the user himself has named, as the next start takes this for his word. */
  async keep(sources: readonly UploadSource[]): Promise<void> {
    const { audioPaths } = this.#needs;
    const isAllowed = (source: UploadSource) =>
      typeof source === 'string' ||
      attempt(() => audioPaths.resolveAllowedAudioPath(source.path), null) !== null;
    const kept = sources.filter(isAllowed);
    await this.#write(() => kept);
  }

  read(): UploadSource[] {
    const kept = this.#stored;
    for (const source of kept)
      if (typeof source !== 'string') this.#needs.audioPaths.approveAudioPath(source.path);
    const running = new Set([...this.#running].map(({ path }) => path));
    return kept.filter((source) => typeof source === 'string' || !running.has(source.path));
  }

  /** A page that was loaded again meanwhile doesn't know of it, and would never say that it is done. */
  async whileHearing<Answer>(path: string, work: () => Promise<Answer>): Promise<Answer> {
    const job = { path };
    this.#running.add(job);
    try {
      const answer = await work();
      await this.#write(() =>
        this.#stored.filter((source) => typeof source === 'string' || source.path !== path),
      );
      return answer;
    } finally {
      this.#running.delete(job);
    }
  }

  async #write(sources: () => readonly UploadSource[]): Promise<void> {
    await this.#writes
      .run(() => replaceFile(this.#path, JSON.stringify(sources()), { mode: 0o600 }))
      .catch((error) =>
        this.#needs.logger.warn('Unfinished uploads were not kept', { error: messageOf(error) }, 'upload'),
      );
  }

  get #stored(): UploadSource[] {
    return attempt<UploadSource[]>(() => JSON.parse(readFileSync(this.#path, 'utf8')), []);
  }

  get #path(): string {
    return join(this.#needs.userData, UNFINISHED_UPLOADS_FILE);
  }
}
