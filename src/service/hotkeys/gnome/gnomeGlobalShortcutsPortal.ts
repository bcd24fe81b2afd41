import { Scope } from '../../../shared/async/scope.ts';
import {
  askPortal,
  introduceApplication,
  PORTAL,
  PORTAL_PATH,
  type PortalOptions,
  portalToken,
  type SessionBus,
} from '../../../shell/index.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';
import type { HotkeyPress } from '../desktopShortcuts.ts';

const GLOBAL_SHORTCUTS_INTERFACE = 'org.freedesktop.portal.GlobalShortcuts';
const SESSION_INTERFACE = 'org.freedesktop.portal.Session';
/** The user is asked whether to allow it. */
const PORTAL_REQUEST_TIMEOUT_MS = 120_000;

interface Shortcut {
  session: string;
  name: string;
}

/** Binds the dictation hotkey through the desktop's portal, which tells when the keys are let go as well. */
export class GnomeGlobalShortcutsPortal {
  readonly #bus: SessionBus;
  readonly #needs: DesktopNeeds;
  readonly #closing = new AbortController();
  #session: Scope | null = null;

  private constructor(bus: SessionBus, needs: DesktopNeeds) {
    this.#bus = bus;
    this.#needs = needs;
  }

  /** Null where the desktop has no such portal. */
  static async open(bus: SessionBus, needs: DesktopNeeds): Promise<GnomeGlobalShortcutsPortal | null> {
    const portal = new GnomeGlobalShortcutsPortal(bus, needs);
    try {
      await introduceApplication(bus);
      const [version] = await bus.call({
        destination: PORTAL,
        path: PORTAL_PATH,
        interface: 'org.freedesktop.DBus.Properties',
        member: 'Get',
        signature: 'ss',
        body: [GLOBAL_SHORTCUTS_INTERFACE, 'version'],
      });
      return Number((version as PortalOptions[string]).value) >= 1 ? portal : null;
    } catch (error) {
      needs.logger.debug(
        '[GnomeGlobalShortcutsPortal] Global Shortcuts portal unavailable',
        { error: String(error) },
        'hotkey',
      );
      return null;
    }
  }

  /**
   * In place of what was bound before. The desktop keeps a shortcut's keys under its name, whatever it is asked for later,
   * so each key has a name of its own. False: the user or the desktop refused, and nothing is bound.
   */
  async registerKeybinding(trigger: string, press: HotkeyPress): Promise<boolean> {
    await this.unregisterKeybinding();
    const session = new Scope();
    this.#session = session;
    try {
      const shortcut = { session: await this.#openSession(session), name: `dictation-${trigger}` };
      await this.#listenForShortcutEvents(session, shortcut, press);
      await this.#bindShortcut(shortcut, trigger);
      return true;
    } catch (error) {
      const failure = '[GnomeGlobalShortcutsPortal] Failed to register dictation shortcut';
      this.#needs.logger.warn(failure, { error: String(error) }, 'hotkey');
      await this.unregisterKeybinding();
      return false;
    }
  }

  async unregisterKeybinding(): Promise<void> {
    const session = this.#session;
    this.#session = null;
    await session?.stop().catch((error: unknown) => {
      const failure = '[GnomeGlobalShortcutsPortal] Failed to close session';
      this.#needs.logger.debug(failure, { error: String(error) }, 'hotkey');
    });
  }

  /** A question that the user has not answered yet counts as refused. */
  stop(): Promise<void> {
    this.#closing.abort(new Error('The application ends'));
    return this.unregisterKeybinding();
  }

  async #openSession(session: Scope): Promise<string> {
    const token = this.#bus.variant('s', portalToken());
    const results = await this.#ask('CreateSession', 'a{sv}', [], { session_handle_token: token });
    const handle = String(results.session_handle?.value ?? '');
    if (!handle) throw new Error('Portal did not return a session handle');
    session.onStop(() =>
      this.#bus.call({
        destination: PORTAL,
        path: handle,
        interface: SESSION_INTERFACE,
        member: 'Close',
      }),
    );
    return handle;
  }

  /** While the keys are held the press is told again and again, the release once. */
  async #listenForShortcutEvents(session: Scope, wanted: Shortcut, press: HotkeyPress): Promise<void> {
    const phases = { Activated: 'down', Deactivated: 'up' } as const;
    let last: 'down' | 'up' = 'up';
    for (const [signal, phase] of Object.entries(phases)) {
      const tell = ([from, name]: unknown[]) => {
        if (from !== wanted.session || name !== wanted.name || phase === last) return;
        last = phase;
        press(undefined, phase);
      };
      const portal = { sender: PORTAL, path: PORTAL_PATH };
      session.onStop(
        await this.#bus.listen(GLOBAL_SHORTCUTS_INTERFACE, signal, ({ body }) => tell(body), portal),
      );
    }
  }

  async #bindShortcut({ session, name }: Shortcut, trigger: string): Promise<void> {
    const text = (value: string) => this.#bus.variant('s', value);
    const description = text(this.#needs.translate('onboarding.activation.holdDescription'));
    const shortcut = [name, { description, preferred_trigger: text(trigger) }];
    const noParent = '';
    const results = await this.#ask('BindShortcuts', 'oa(sa{sv})sa{sv}', [session, [shortcut], noParent]);
    const bound = (results.shortcuts?.value ?? []) as Array<[id: string, properties: PortalOptions]>;
    if (!bound.some(([id]) => id === name)) throw new Error('Portal did not bind the dictation shortcut');
  }

  async #ask(member: string, signature: string, body: unknown[], options: PortalOptions = {}) {
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(PORTAL_REQUEST_TIMEOUT_MS)]);
    const answer = await askPortal(this.#bus, {
      interface: GLOBAL_SHORTCUTS_INTERFACE,
      member,
      signature,
      body,
      options,
      signal,
    });
    // GNOME 48 calls it a failure when it has bound a shortcut, and names it all the same
    const isBound = answer.granted || (!answer.isCancelled && answer.results.shortcuts);
    if (!isBound) throw new Error(`Portal request was rejected (${member})`);
    return answer.results;
  }
}
