/// <reference lib="es2026.typedarrays" />
import { pictureEvent } from '../../../../shared/bridge/port.ts';

/**
 * Draws on a canvas many times a second. Where the shell takes the pictures the canvas itself stays empty, and the
 * browser has nothing to paint.
 */
export class MovingPicture {
  readonly #canvas: HTMLCanvasElement;
  readonly #shown: CanvasRenderingContext2D | null;
  readonly #draft: CanvasRenderingContext2D | null;
  #pixels: ImageData | null = null;
  #isTaken = false;

  constructor(canvas: HTMLCanvasElement) {
    const { clientWidth, clientHeight } = canvas;
    canvas.width = Math.round(clientWidth * devicePixelRatio);
    canvas.height = Math.round(clientHeight * devicePixelRatio);
    this.#canvas = canvas;
    this.#shown = canvas.getContext('2d');
    this.#draft = (canvas.cloneNode() as HTMLCanvasElement).getContext('2d', { willReadFrequently: true });
    this.#draft?.scale(devicePixelRatio, devicePixelRatio);
    addEventListener('resize', this.#place);
  }

  draw(paint: (context: CanvasRenderingContext2D) => void): void {
    if (!this.#draft) return;
    const { width, height } = this.#canvas;
    this.#draft.clearRect(0, 0, width, height);
    paint(this.#draft);
    this.#pixels = this.#draft.getImageData(0, 0, width, height);
    this.#place();
  }

  /** The last picture stays, on the canvas. */
  stop(): void {
    removeEventListener('resize', this.#place);
    this.#offer('');
  }

  /** Also when the window changes its size: the frame that shows it has to hold the picture. */
  readonly #place = (): void => {
    if (this.#pixels) this.#offer(new Uint8Array(this.#pixels.data.buffer).toBase64());
  };

  #offer(detail: string): void {
    const offer = new CustomEvent(pictureEvent, { detail, bubbles: true, cancelable: true });
    const wasTaken = this.#isTaken;
    this.#isTaken = !this.#canvas.dispatchEvent(offer);
    if (!this.#isTaken && this.#pixels) this.#shown?.putImageData(this.#pixels, 0, 0);
    else if (!wasTaken) this.#shown?.clearRect(0, 0, this.#canvas.width, this.#canvas.height);
  }
}
