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
/** The one shortcut that can be held. */
const SHORTCUT = 'dictation';
/** The user is asked whether to allow it. */
const PORTAL_REQUEST_TIMEOUT_MS = 120_000;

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

  /** In place of what was bound before. False: the user or the desktop refused, and nothing is bound. */
  async registerKeybinding(trigger: string, press: HotkeyPress): Promise<boolean> {
    await this.unregisterKeybinding();
    const session = new Scope();
    this.#session = session;
    try {
      const handle = await this.#openSession(session);
      await this.#listenForShortcutEvents(session, handle, press);
      await this.#bindShortcut(handle, trigger);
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

  async #listenForShortcutEvents(session: Scope, handle: string, press: HotkeyPress): Promise<void> {
    const phases = { Activated: 'down', Deactivated: 'up' } as const;
    for (const [signal, phase] of Object.entries(phases)) {
      const tell = ([sender, shortcut]: unknown[]) => {
        if (sender === handle && shortcut === SHORTCUT) press(undefined, phase);
      };
      const portal = { sender: PORTAL, path: PORTAL_PATH };
      session.onStop(
        await this.#bus.listen(GLOBAL_SHORTCUTS_INTERFACE, signal, ({ body }) => tell(body), portal),
      );
    }
  }

  async #bindShortcut(handle: string, trigger: string): Promise<void> {
    const text = (value: string) => this.#bus.variant('s', value);
    const description = text(this.#needs.translate('onboarding.activation.holdDescription'));
    const shortcut = [SHORTCUT, { description, preferred_trigger: text(trigger) }];
    const noParent = '';
    const results = await this.#ask('BindShortcuts', 'oa(sa{sv})sa{sv}', [handle, [shortcut], noParent]);
    const bound = (results.shortcuts?.value ?? []) as Array<[id: string, properties: PortalOptions]>;
    if (!bound.some(([id]) => id === SHORTCUT)) throw new Error('Portal did not bind the dictation shortcut');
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
    if (!answer.granted) throw new Error(`Portal request was rejected (${member})`);
    return answer.results;
  }
}
