import { SessionBus } from '../../../shell/index.ts';

const NOTIFICATIONS = 'org.freedesktop.Notifications';
const PROPERTIES = 'org.freedesktop.DBus.Properties';
const SHOWN_MS = 8000;

/** A desktop without a bus, or without what is asked for there, has no screen reader that could be told anything. */
async function ask<Answer>(question: (bus: SessionBus) => Promise<Answer>): Promise<Answer | null> {
  const bus = await SessionBus.connect();
  try {
    return bus && (await question(bus));
  } catch {
    return null;
  } finally {
    bus?.stop();
  }
}

async function isOn(bus: SessionBus): Promise<boolean> {
  const [enabled] = await bus.call({
    destination: 'org.a11y.Bus',
    path: '/org/a11y/bus',
    interface: PROPERTIES,
    member: 'Get',
    signature: 'ss',
    body: ['org.a11y.Status', 'ScreenReaderEnabled'],
  });
  return Object(enabled).value === true;
}

export const isScreenReaderOn = async (): Promise<boolean> => (await ask(isOn)) ?? false;

/**
 * Screen readers say nothing of windows that aren't in front, whatever role their texts have, and the pill never is.
 * They do read out the desktop's notifications.
 */
export async function tellScreenReader(text: string): Promise<void> {
  await ask(async (bus) => {
    if (!(await isOn(bus))) return;
    const hints = { transient: bus.variant('b', true) };
    await bus.call({
      destination: NOTIFICATIONS,
      path: '/org/freedesktop/Notifications',
      interface: NOTIFICATIONS,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: ['Orvane', 0, '', text, '', [], hints, SHOWN_MS],
    });
  });
}
