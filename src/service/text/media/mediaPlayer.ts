import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Platform } from '../../../shared/platform.ts';
import { LinuxMedia } from './linuxMedia.ts';
import { MacMedia } from './macMedia.ts';
import type { MediaControl, MediaNeeds } from './mediaCommand.ts';
import { WindowsMedia } from './windowsMedia.ts';

const CONTROLS: Record<Platform, new (needs: MediaNeeds) => MediaControl> = {
  linux: LinuxMedia,
  darwin: MacMedia,
  win32: WindowsMedia,
};

/** Keeps the user's music out of his dictations. Never fails: what does not work answers false. */
export class MediaPlayer {
  readonly #needs: MediaNeeds;
  readonly #control: MediaControl;
  /** The resume of a short dictation must not overtake its pause. */
  readonly #turns = new SerialQueue();

  constructor({ platform, ...needs }: MediaNeeds & { platform: Platform }) {
    this.#needs = needs;
    this.#control = new CONTROLS[platform](needs);
  }

  pauseMedia(): Promise<boolean> {
    return this.#inTurn('pause');
  }

  resumeMedia(): Promise<boolean> {
    return this.#inTurn('resume');
  }

  toggleMedia(): Promise<boolean> {
    return this.#inTurn('toggle');
  }

  #inTurn(operation: keyof MediaControl): Promise<boolean> {
    return this.#turns
      .run(() => this.#control[operation]())
      .catch((error) => {
        this.#needs.logger.warn(`Media ${operation} failed`, { error: String(error) }, 'media');
        return false;
      });
  }
}
