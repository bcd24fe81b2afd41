import { hasScreenReader } from '../../../shell/index.ts';
import { DesktopNotices } from '../desktopNotices.ts';

/**
 * Screen readers say nothing of windows that aren't in front, whatever role their texts have, and the pill never is.
 * They do read out the desktop's notifications, whose buttons also have a key that leads to them.
 */
export class ScreenReader extends DesktopNotices {
  readonly isOn = async (): Promise<boolean> => (await this.ask(hasScreenReader)) ?? false;

  protected override isWanted = hasScreenReader;
}
