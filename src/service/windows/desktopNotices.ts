import { deferred } from '../../shared/async/deferred.ts';
import type { SpokenNotice } from '../../shared/bridge/windowRecords.ts';
import { SessionBus } from '../../shell/index.ts';

const NOTIFICATIONS = 'org.freedesktop.Notifications';
const DAEMON = {
  destination: NOTIFICATIONS,
  path: '/org/freedesktop/Notifications',
  interface: NOTIFICATIONS,
};
const SHOWN_MS = 8000;
const FOR_EVER = 0;
/** What a press on the notification itself does: on some desktops no key leads to the buttons in it. */
const FIRST_BUTTON = 'default';
/** Desktops let no other one wait until it is answered. */
const CRITICAL = 2;

export type NoticeBus = Pick<SessionBus, 'call' | 'listen' | 'variant' | 'stop'>;

interface DesktopNoticesNeeds {
  connect?(): Promise<NoticeBus | null>;
  /** Has the program in front get the keys again. */
  leaveNotifications?(): Promise<void>;
}

/** The desktop's own notifications, one at a time: they are seen and read out whatever program is in front. */
export class DesktopNotices {
  readonly #needs: DesktopNoticesNeeds;
  #withdraw = () => {};
  #shown: Promise<unknown> = Promise.resolve();

  constructor(needs: DesktopNoticesNeeds) {
    this.#needs = needs;
  }

  /** Answers the number of the button that was pressed, or that the notice was closed. The next notice withdraws it. */
  async tell(notice: SpokenNotice | null): Promise<number | 'closed' | null> {
    this.#withdraw();
    if (!notice) return null;
    const withdrawn = deferred<null>();
    this.#withdraw = () => withdrawn.resolve(null);
    const answer = this.ask(async (bus) =>
      (await this.isWanted(bus)) ? this.#show(bus, notice, withdrawn.promise) : null,
    );
    this.#shown = answer;
    return answer;
  }

  /** A notification that outlives the program could be answered for ever, to nobody. */
  async stop(): Promise<void> {
    this.#withdraw();
    await this.#shown;
  }

  protected async isWanted(_bus: NoticeBus): Promise<boolean> {
    return true;
  }

  /** Null on a desktop without a bus, or without what is asked for there. */
  protected async ask<Answer>(question: (bus: NoticeBus) => Promise<Answer>): Promise<Answer | null> {
    const { connect = () => SessionBus.connect() } = this.#needs;
    const bus = await connect();
    try {
      return bus && (await question(bus));
    } catch {
      return null;
    } finally {
      bus?.stop();
    }
  }

  async #show(
    bus: NoticeBus,
    { title, details, buttons }: SpokenNotice,
    withdrawn: Promise<null>,
  ): Promise<number | 'closed' | null> {
    const isQuestion = buttons.length > 0;
    const hints = isQuestion
      ? { urgency: bus.variant('y', CRITICAL) }
      : { transient: bus.variant('b', true) };
    const actions = buttons.flatMap((label, index) => [String(index), label]);
    if (actions[1]) actions.unshift(FIRST_BUTTON, actions[1]);
    const body = ['Orvane', 0, '', title, details, actions, hints, isQuestion ? FOR_EVER : SHOWN_MS];
    const notify = () => bus.call({ ...DAEMON, member: 'Notify', signature: 'susssasa{sv}i', body });
    if (!isQuestion) return notify().then(() => null);

    let shown: unknown;
    const answer = new Promise<number | 'closed' | null>((resolve) => {
      const follow = (member: string, read: (value: unknown) => number | 'closed') =>
        bus.listen(NOTIFICATIONS, member, ({ body: [id, value] }) => id === shown && resolve(read(value)));
      void follow('ActionInvoked', (key) => (key === FIRST_BUTTON ? 0 : Number(key))).catch(() =>
        resolve(null),
      );
      void follow('NotificationClosed', () => 'closed').catch(() => resolve(null));
    });
    [shown] = await notify();
    const pressed = await Promise.race([answer, withdrawn]);
    await bus.call({ ...DAEMON, member: 'CloseNotification', signature: 'u', body: [shown] }).catch(() => []);
    if (typeof pressed === 'number') await this.#needs.leaveNotifications?.().catch(() => undefined);
    return pressed;
  }
}
