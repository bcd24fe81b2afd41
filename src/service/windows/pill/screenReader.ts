import { readProperty } from '../../../shell/index.ts';
import { DesktopNotices, type NoticeBus } from '../desktopNotices.ts';

async function isOn(bus: NoticeBus): Promise<boolean> {
  const status = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Status' };
  return (await readProperty(bus, status, 'ScreenReaderEnabled')) === true;
}

/**
 * Screen readers say nothing of windows that aren't in front, whatever role their texts have, and the pill never is.
 * They do read out the desktop's notifications, whose buttons also have a key that leads to them.
 */
export class ScreenReader extends DesktopNotices {
  readonly isOn = async (): Promise<boolean> => (await this.ask(isOn)) ?? false;

  protected override isWanted = isOn;
}
