import { type ChildProcess, spawn } from 'node:child_process';
import { PRODUCT_NAME } from '../../../shared/brand.ts';
import type { ActivationMode, HotkeySlot } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { HOTKEY_SLOT_TITLES } from '../../../shared/hotkeys/keyNames.ts';
import { getLinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { SessionBus } from '../../../shell/index.ts';
import { connectDesktopBus, START_MS } from '../desktop/connectDesktopBus.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';
import type {
  BindOutcome,
  DesktopShortcuts,
  DesktopSlot,
  HotkeyPress,
  TellChange,
} from '../desktopShortcuts.ts';
import { bridgeSlip } from './bridgeSlip.ts';
import { createHeldKeys } from './heldKeys.ts';
import { convertToQtKeyCode, isModifierOnly, qtKeyCodeOf, readQtKeyCode } from './qtKeyCode.ts';

const SERVICE = 'org.kde.kglobalaccel';
const REGISTRY = { path: '/kglobalaccel', interface: 'org.kde.KGlobalAccel' };
const COMPONENT_NAME = 'orvane';
const COMPONENT_PATH = `/component/${COMPONENT_NAME}`;
/** In place of whatever key KDE keeps from an earlier run. */
const SET_PRESENT = 2;
const SAME_KEYS = 0;
/** Once nobody can write to it any more. KDE goes on taking the keys of a program that is gone. */
const FREE_KEYS = `read -r _ || for slot in ${Object.keys(HOTKEY_SLOT_TITLES).join(' ')}; do
  dbus-send --session --type=method_call --dest=${SERVICE} ${REGISTRY.path} \
    ${REGISTRY.interface}.unRegister array:string:${COMPONENT_NAME},$slot,-,- &
done`;

/** The first version whose Wayland session tells of modifiers without another key: when they are let go. */
const TELLS_MODIFIERS = 6;
/** The first of which it is certain that it tells when keys are let go. */
const TELLS_RELEASES = 6;

const pingRegistry = (bus: SessionBus, limitMs?: number) =>
  bus.call(
    { destination: SERVICE, path: REGISTRY.path, interface: 'org.freedesktop.DBus.Peer', member: 'Ping' },
    limitMs,
  );

/** Hotkeys are actions of the application in KDE's registry of global shortcuts, which reports press and release. */
export class KDEShortcutManager implements DesktopShortcuts {
  readonly desktop = 'kde';
  readonly #needs: DesktopNeeds;
  readonly #bus: SessionBus;
  readonly #presses = new Map<string, HotkeyPress>();
  readonly #registered = new Set<HotkeySlot>();
  readonly #held: ReturnType<typeof createHeldKeys>;
  #guard: ChildProcess | null = null;
  #tellChange: TellChange = () => undefined;

  private constructor(needs: DesktopNeeds, bus: SessionBus) {
    this.#needs = needs;
    this.#bus = bus;
    this.#held = createHeldKeys({ tellsReleases: this.#session.kdeVersion >= TELLS_RELEASES });
  }

  /** Null where the registry does not answer. */
  static async open(needs: DesktopNeeds): Promise<KDEShortcutManager | null> {
    const bus = await connectDesktopBus(needs);
    if (!bus) return null;
    const manager = new KDEShortcutManager(needs, bus);
    try {
      await pingRegistry(bus, START_MS);
      await manager.#listenForComponent();
      await manager.#listenForChanges();
      return manager;
    } catch (error) {
      bus.stop();
      throw error;
    }
  }

  supportsPushToTalk(): boolean {
    return true;
  }

  async registerKeybinding(
    slot: DesktopSlot,
    hotkey: string,
    press: HotkeyPress,
    mode: ActivationMode,
  ): Promise<BindOutcome> {
    const code = convertToQtKeyCode(hotkey);
    if (code === null) return 'unavailable';
    if (isModifierOnly(code) && (mode === 'push' || !this.#tellsModifiers())) return 'modifier-only';
    if (await this.#isTaken(code)) return 'conflict';
    return this.#bind(slot, [code], mode === 'push' ? bridgeSlip(press, this.#needs.areOwnKeysHeard) : press);
  }

  /** On Wayland the shell only overhears it: the program in front gets it as well, and may close what is written there. */
  async holdCancelKeys(hotkeys: readonly string[], press: HotkeyPress): Promise<void> {
    if (!this.#session.isWayland) return;
    const free: number[] = [];
    for (const hotkey of hotkeys) {
      const code = qtKeyCodeOf(hotkey);
      if (code !== null && !(await this.#isTaken(code))) free.push(code);
    }
    if (free.length === 0) return;
    await this.#bind('cancel', free, press);
  }

  async releaseCancelKeys(): Promise<void> {
    if (this.#registered.has('cancel')) await this.unregisterKeybinding('cancel');
    this.#held.forget('cancel');
  }

  async unregisterKeybinding(slot: HotkeySlot): Promise<boolean> {
    try {
      await this.#call('unRegister', 'as', this.#actionIdFor(slot));
    } catch (error) {
      const failure = `[KDEShortcut] Unregister failed for "${slot}"`;
      this.#needs.logger.warn(failure, { error: String(error) }, 'hotkey');
      return false;
    }
    this.#registered.delete(slot);
    this.#presses.delete(slot);
    return true;
  }

  followChanges(tell: TellChange): void {
    this.#tellChange = tell;
  }

  async close(): Promise<void> {
    await Promise.all([...this.#registered].map((slot) => this.unregisterKeybinding(slot)));
    // By the end of this process the next one may have the same keys
    this.#guard?.stdin?.end('closed\n');
    this.#bus.stop();
  }

  async #bind(slot: HotkeySlot, codes: readonly number[], press: HotkeyPress): Promise<BindOutcome> {
    const action = this.#actionIdFor(slot);
    this.#guard ??= this.#guardKeys();
    await this.#call('unRegister', 'as', action).catch(() => undefined);
    this.#registered.add(slot);
    await this.#call('doRegister', 'as', action);
    const [assigned] = await this.#call('setShortcut', 'asaiu', action, codes, SET_PRESENT);
    if (Array.isArray(assigned) && assigned.length > 0 && assigned[0] !== codes[0]) {
      await this.unregisterKeybinding(slot);
      return 'conflict';
    }
    this.#presses.set(slot, press);
    return 'bound';
  }

  /** Nobody may lose a key to an application that broke off: a process that outlives it frees them. */
  #guardKeys(): ChildProcess {
    const guard = spawn('sh', ['-c', FREE_KEYS], {
      env: this.#needs.environment,
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
    });
    guard.on('error', (error) => {
      this.#needs.logger.warn('Nobody guards the hotkeys', { error: String(error) }, 'hotkey');
    });
    guard.stdin.on('error', () => undefined);
    guard.unref();
    return guard;
  }

  get #session() {
    return getLinuxSessionInfo(this.#needs.environment);
  }

  /** X11 cannot grab modifiers. */
  #tellsModifiers(): boolean {
    const { isWayland, kdeVersion } = this.#session;
    return isWayland && kdeVersion >= TELLS_MODIFIERS;
  }

  /** The last two stand in KDE's own settings. */
  #actionIdFor(slot: HotkeySlot): string[] {
    return [COMPONENT_NAME, slot, PRODUCT_NAME, this.#needs.translate(HOTKEY_SLOT_TITLES[slot])];
  }

  /** Its own older keys do not count. */
  async #isTaken(code: number): Promise<boolean> {
    try {
      // The registry crashes on a sequence of less than four
      const sequence = [code, 0, 0, 0];
      const [owners] = await this.#call('globalShortcutsByKey', '(ai)(i)', [sequence], [SAME_KEYS]);
      return (owners as unknown[][]).some((owner) => !owner.includes(COMPONENT_NAME));
    } catch (error) {
      // Older versions do not tell; then the answer to the registration does
      const failure = '[KDEShortcut] Could not check for conflicts, proceeding';
      this.#needs.logger.debug(failure, { error: String(error) }, 'hotkey');
      return false;
    }
  }

  async #listenForComponent(): Promise<void> {
    const from = { sender: SERVICE, path: COMPONENT_PATH };
    const listen = (signal: string, run: (slot: string) => unknown) =>
      this.#bus.listen(`${SERVICE}.Component`, signal, ({ body }) => run(String(body[1])), from);
    await listen('globalShortcutPressed', (slot) => {
      if (this.#held.press(slot)) this.#presses.get(slot)?.(undefined, 'down');
    });
    await listen('globalShortcutReleased', async (slot) => {
      this.#held.release(slot);
      if (slot !== 'dictation') return;
      // KDE also says so of a held key when the one that cancels is pressed, and tells of that right after
      if (this.#registered.has('cancel')) await pingRegistry(this.#bus).catch(() => undefined);
      this.#presses.get(slot)?.(undefined, 'up');
    });
  }

  async #listenForChanges(): Promise<void> {
    const hear = ([action, keys]: unknown[]) => {
      const [component, slot] = action as string[];
      const [[[code = 0] = []] = []] = keys as number[][][];
      const hotkey = readQtKeyCode(code);
      if (component === COMPONENT_NAME && code && hotkey) this.#tellChange(slot as DesktopSlot, hotkey);
    };
    const { path, interface: owner } = REGISTRY;
    await this.#bus.listen(owner, 'yourShortcutsChanged', ({ body }) => hear(body), {
      sender: SERVICE,
      path,
    });
  }

  #call(member: string, signature: string, ...body: unknown[]): Promise<unknown[]> {
    return this.#bus.call({ destination: SERVICE, ...REGISTRY, member, signature, body });
  }
}
