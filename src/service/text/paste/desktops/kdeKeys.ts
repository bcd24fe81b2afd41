/*
 * Has programs paste under KDE by keys that the user consents to. `findTarget` asks KWin for the
 * window in front, while the ways and the advice both come from the same shared consent code, fed
 * with the same needs. It has no shortcut past the question for X11 programs, unlike GNOME.
 */
import type { Logger } from '../../../../shared/logger.ts';
import { findKwinWindow } from '../../target/kwinWindow.ts';
import { describeTarget, type LinuxPasteTarget } from '../linuxPasteTarget.ts';
import { RESTORE_DELAYS } from '../pasteDelays.ts';
import { adviseConsent, type ConsentedKeys, consentedWays } from './consentedWays.ts';
import type { DesktopKeys, PasteWay } from './desktopKeys.ts';

/** KWin asks about keys for X11 programs too, or drops them silently. */
export class KdeKeys implements DesktopKeys {
  readonly restoreAfterMs = RESTORE_DELAYS.linux_kde_wayland;
  readonly #needs: ConsentedKeys & { logger: Logger };

  constructor(needs: ConsentedKeys & { logger: Logger }) {
    this.#needs = needs;
  }

  async findTarget(): Promise<LinuxPasteTarget> {
    const window = await findKwinWindow(this.#needs.logger);
    // When KWin names no window, class and process are both null and the target is described as
    // unknown instead of failing.
    const { windowClass = null, pid = null } = window ?? {};
    return describeTarget({ id: null, windowClass, pid }, { isWayland: true });
  }

  ways(target: LinuxPasteTarget): AsyncGenerator<PasteWay> {
    return consentedWays(this.#needs, target);
  }

  advise() {
    return adviseConsent(this.#needs);
  }
}
