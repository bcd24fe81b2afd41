import type { PageScope } from './pageScope.ts';

/** All in the screen's own pixels. */
export interface MovingPicture {
  x: number;
  y: number;
  width: number;
  height: number;
  /** The size of the page when it drew the picture. */
  page: { width: number; height: number };
  /** Red, green, blue and alpha of each pixel, in base64. */
  rgba: string;
}

/**
 * A frame of the browser costs about ten milliseconds of work, so a small picture that moves all the time is put on the
 * screen without one. The page offers each with an `orvane:picture` event on its canvas, whose `detail` holds the
 * pixels. Where the event's default is prevented the picture is shown, and the canvas has to be empty. While the canvas
 * itself moves the page shows the pictures, and so it does after a `detail` without pixels.
 */
export function takeMovingPictures(page: PageScope, show: (picture: MovingPicture | null) => void): void {
  let lastPlace = '';
  let lastSize = '';
  let isShown = false;
  page.document.addEventListener('orvane:picture', (event) => {
    const { target, detail } = event;
    const { innerWidth, innerHeight, devicePixelRatio: scale } = page;
    const { left, top } = target.getBoundingClientRect();
    const place = [left, top].join();
    const size = [innerWidth, innerHeight].join();
    const isResized = size !== lastSize;
    const rests =
      !isResized &&
      place === lastPlace &&
      !page.document.getAnimations().some(({ effect }) => effect?.target?.contains(target));
    lastPlace = place;
    lastSize = size;
    if (detail !== '' && rests && target.checkVisibility({ opacityProperty: true })) {
      event.preventDefault();
      isShown = true;
      show({
        x: Math.round(left * scale),
        y: Math.round(top * scale),
        width: target.width,
        height: target.height,
        page: { width: Math.round(innerWidth * scale), height: Math.round(innerHeight * scale) },
        rgba: detail,
      });
    } else if (isShown && (detail === '' || !isResized)) {
      // the last frames of the old size, which may still be on their way, need theirs
      isShown = false;
      show(null);
    }
  });
}
