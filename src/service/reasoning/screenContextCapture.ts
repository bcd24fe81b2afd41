import type {
  AccessStatus,
  ScreenContextImage,
  ScreenRecordingAccessResult,
} from '../../shared/bridge/systemAccess.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Displays, Rect, Size } from '../../shell/index.ts';
import type { EncodeJpeg } from './encodeJpeg.ts';

/** Models scale a larger picture down to about this. */
const MAX_EDGE_PX = 1568;
const FALLBACK_EDGE_PX = 1024;
const QUALITY_LADDER = [82, 70, 55];
const LOWEST_QUALITY = 55;
/** As Base64 it leaves room in a request for the transcript, the prompt and the dictionary. */
const MAX_ENCODED_BYTES = 1_500_000;

export interface ScreenContextCaptureNeeds {
  platform: Platform;
  /** There every picture takes a dialog of the desktop's, and nobody knows where the pointer is. */
  isWayland: boolean;
  displays: Pick<Displays, 'matching' | 'nearest' | 'primary' | 'cursor' | 'capture'>;
  /** What macOS says about recording the screen. */
  readMacAccess(): AccessStatus;
  encodeJpeg: EncodeJpeg;
  logger: Logger;
}

function scaled({ width, height }: Size, wanted: number): Size {
  const scale = Math.min(1, wanted);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

/** Pictures of the screen that go with spoken commands. A command never fails for want of one. */
export class ScreenContextCapture {
  readonly #needs: ScreenContextCaptureNeeds;
  readonly #launchStatus: AccessStatus;

  constructor(needs: ScreenContextCaptureNeeds) {
    this.#needs = needs;
    this.#launchStatus = this.getAccessStatus();
  }

  getAccessStatus(): AccessStatus {
    const { platform, isWayland, readMacAccess } = this.#needs;
    if (platform === 'darwin') return readMacAccess();
    return platform === 'linux' && isWayland ? 'unsupported' : 'granted';
  }

  /** macOS gives blank pictures to a process that was started before the grant. */
  getAccessResult(): ScreenRecordingAccessResult {
    const status = this.getAccessStatus();
    const granted = status === 'granted';
    const needsRelaunch = granted && this.#launchStatus !== 'granted';
    return { granted, status, supported: status !== 'unsupported', needsRelaunch };
  }

  /** macOS has no question for it: a first attempt makes it ask. Answers whether the user has to allow it by hand. */
  async requestAccess(): Promise<boolean> {
    const { platform, displays } = this.#needs;
    if (platform !== 'darwin' || this.getAccessResult().granted) return false;
    await displays.capture(displays.primary()).catch(() => undefined);
    return !this.getAccessResult().granted;
  }

  /** Of the display that shows the target, else of the one under the pointer. */
  async captureActiveDisplay(target: Rect | null): Promise<ScreenContextImage | null> {
    const { displays, encodeJpeg } = this.#needs;
    const status = this.getAccessStatus();
    if (status !== 'granted') return this.#without('Screen context capture skipped', { status });
    try {
      const display = target ? displays.matching(target) : displays.nearest(await displays.cursor());
      const picture = await displays.capture(display);
      const { width, height } = display.bounds;
      const size = scaled(display.bounds, MAX_EDGE_PX / Math.max(width, height));
      const attempts = [
        ...QUALITY_LADDER.map((quality) => ({ ...size, quality })),
        { ...scaled(size, FALLBACK_EDGE_PX / size.width), quality: LOWEST_QUALITY },
      ];
      for (const attempt of attempts) {
        const jpeg = await encodeJpeg(picture, attempt);
        if (jpeg.length <= MAX_ENCODED_BYTES)
          return { mediaType: 'image/jpeg', data: jpeg.toString('base64') };
      }
      return this.#without('Screen context too large to send');
    } catch (error) {
      return this.#without('Screen context capture failed', { error: messageOf(error) });
    }
  }

  #without(reason: string, details?: object): null {
    this.#needs.logger.warn(reason, details, 'screenContext');
    return null;
  }
}
