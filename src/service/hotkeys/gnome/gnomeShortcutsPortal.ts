import { Scope } from '../../../shared/async/scope.ts';
import type { HotkeySlot } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { HOTKEY_SLOT_TITLES } from '../../../shared/hotkeys/keyNames.ts';
import {
  askPortal,
  introduceApplication,
  PORTAL,
  PORTAL_PATH,
  type PortalOptions,
  portalToken,
  readProperty,
  type SessionBus,
} from '../../../shell/index.ts';
import { START_MS } from '../desktop/connectDesktopBus.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';

const GLOBAL_SHORTCUTS_INTERFACE = 'org.freedesktop.portal.GlobalShortcuts';
const BUS = 'org.freedesktop.DBus';
const SESSION_INTERFACE = 'org.freedesktop.portal.Session';
/** For the user to read the question and to answer it. */
const ANSWER_MS = 120_000;

/**
 * GNOME keeps a shortcut's keys under its name, whatever it is asked for later, so each key has a name of its own:
 * `dictation-CTRL+F8`. Where the user has given that one other keys and then wants these again, a mark ends the name.
 */
export type ShortcutName = `${HotkeySlot}-${string}`;
export const RENAMED = '~';

export interface ShortcutEvents {
  /** Once more with each repeat of held keys. */
  press(name: ShortcutName, phase: 'down' | 'up'): void;
  /** The user has given some shortcut other keys. */
  change(): void;
  /** The portal was updated, or has crashed: what was bound is lost. */
  end(): void;
}

/** Binds keys through GNOME's portal, which tells when they are let go as well, and asks its user about each new one. */
export class GnomeShortcutsPortal {
  readonly #bus: SessionBus;
  readonly #needs: DesktopNeeds;
  readonly #tell: ShortcutEvents;
  readonly #closing = new AbortController();
  #bound: Scope | null = null;

  private constructor(bus: SessionBus, needs: DesktopNeeds, tell: ShortcutEvents) {
    this.#bus = bus;
    this.#needs = needs;
    this.#tell = tell;
  }

  /** Null where the desktop has no such portal. */
  static async open(
    bus: SessionBus,
    needs: DesktopNeeds,
    tell: ShortcutEvents,
  ): Promise<GnomeShortcutsPortal | null> {
    try {
      await introduceApplication(bus);
      const portal = { destination: PORTAL, path: PORTAL_PATH, interface: GLOBAL_SHORTCUTS_INTERFACE };
      const isThere = Number(await readProperty(bus, portal, 'version', START_MS)) >= 1;
      return isThere ? new GnomeShortcutsPortal(bus, needs, tell) : null;
    } catch (error) {
      needs.logger.debug('GNOME has no portal for shortcuts', { error: String(error) }, 'hotkey');
      return null;
    }
  }

  /** In place of what was bound before. Asks nobody about keys that the user has agreed to. */
  async bind(names: readonly ShortcutName[]): Promise<void> {
    await this.release();
    if (names.length === 0) return;
    // A portal that was restarted does not know us any more
    await introduceApplication(this.#bus);
    const session = new Scope();
    this.#bound = session;
    const handle = await this.#openSession(session);
    await this.#listen(session, handle);
    await this.#bindShortcuts(handle, names);
  }

  /** Answers whether the user agrees. Whatever is bound stays so meanwhile. */
  async ask(names: readonly ShortcutName[]): Promise<boolean> {
    const session = new Scope();
    try {
      await this.#bindShortcuts(await this.#openSession(session), names);
      return true;
    } catch (error) {
      this.#needs.logger.warn('GNOME did not allow the hotkeys', { error: String(error) }, 'hotkey');
      return false;
    } finally {
      await this.#close(session);
    }
  }

  async release(): Promise<void> {
    const session = this.#bound;
    this.#bound = null;
    if (session) await this.#close(session);
  }

  /** A question that the user has not answered yet counts as refused. */
  stop(): Promise<void> {
    this.#closing.abort(new Error('The application ends'));
    return this.release();
  }
  async #close(session: Scope): Promise<void> {
    await session.stop().catch((error: unknown) => {
      this.#needs.logger.debug('A session for hotkeys did not close', { error: String(error) }, 'hotkey');
    });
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

  async #listen(session: Scope, handle: string): Promise<void> {
    const listen = async (
      signal: string,
      hear: (body: unknown[]) => void,
      owner = GLOBAL_SHORTCUTS_INTERFACE,
      from: { sender: string; path?: string } = { sender: PORTAL, path: PORTAL_PATH },
    ) => session.onStop(await this.#bus.listen(owner, signal, ({ body }) => hear(body), from));
    await listen('Closed', () => this.#tell.end(), SESSION_INTERFACE, { sender: PORTAL, path: handle });
    const hearOfOwner = ([name, , owner]: unknown[]) => name === PORTAL && owner === '' && this.#tell.end();
    await listen('NameOwnerChanged', hearOfOwner, BUS, { sender: BUS });
    await listen('ShortcutsChanged', ([from]) => from === handle && this.#tell.change());
    const phases = { Activated: 'down', Deactivated: 'up' } as const;
    for (const [signal, phase] of Object.entries(phases)) {
      await listen(signal, ([from, name]) => {
        if (from === handle) this.#tell.press(name as ShortcutName, phase);
      });
    }
  }

  /** A session takes them only once, all together. */
  async #bindShortcuts(handle: string, names: readonly ShortcutName[]): Promise<void> {
    const text = (value: string) => this.#bus.variant('s', value);
    const shortcuts = names.map((name) => {
      const [slot, trigger] = readShortcutName(name);
      const description = text(this.#needs.translate(HOTKEY_SLOT_TITLES[slot]));
      return [name, { description, preferred_trigger: text(trigger) }];
    });
    const noParent = '';
    const results = await this.#ask('BindShortcuts', 'oa(sa{sv})sa{sv}', [handle, shortcuts, noParent]);
    const bound = (results.shortcuts?.value ?? []) as Array<[name: string, properties: PortalOptions]>;
    const missing = names.filter((name) => !bound.some(([other]) => other === name));
    if (missing.length > 0) throw new Error(`The portal did not bind ${missing.join()}`);
  }

  async #ask(member: string, signature: string, body: unknown[], options: PortalOptions = {}) {
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(ANSWER_MS)]);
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
    if (!isBound) throw new Error(`The portal refused ${member}`);
    return answer.results;
  }
}

export const readShortcutName = (name: ShortcutName): [slot: HotkeySlot, trigger: string] => {
  const end = name.indexOf('-');
  return [name.slice(0, end) as HotkeySlot, name.slice(end + 1).replace(RENAMED, '')];
};
