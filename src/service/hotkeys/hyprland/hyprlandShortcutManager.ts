/*
 * Binds hotkeys in the running compositor and keeps the user's files in step, one binding per
 * slot. A bind runs a command that calls back over the session bus, where the press registered for
 * the slot is looked up in a shared map. A registration converts the text, swaps the binds in the
 * compositor, records the new binding and then saves the lines of all slots together. The
 * compositor decides the outcome: a failed save is logged and leaves the hotkey working for the
 * session. Changes go through one queue, because they wait for the compositor between reading and
 * updating the bindings.
 */
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import type { SessionBus } from '../../../shell/index.ts';
import { connectDesktopBus } from '../desktop/connectDesktopBus.ts';
import { commandFor, HOLD_METHODS, SLOT_TOGGLE_METHOD, serveDesktopCalls } from '../desktop/desktopCalls.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';
import { type DesktopTools, desktopTools } from '../desktop/desktopTools.ts';
import type {
  BindOutcome,
  DesktopShortcuts,
  DesktopSlot,
  HotkeyPress,
  HyprlandConfigStatus,
} from '../desktopShortcuts.ts';
import type { Bind } from './dialects.ts';
import { checkWritable, getHyprlandConfig, type HyprlandConfig } from './hyprlandConfig.ts';
import { convertToHyprlandFormat, type HyprlandHotkey } from './hyprlandHotkey.ts';
import { persistBinds } from './persistBinds.ts';

interface Parts {
  bus: SessionBus;
  /**
   * The same map is handed to the bus service, so replacing an entry redirects later calls without
   * a new bind.
   */
  presses: Map<DesktopSlot, HotkeyPress>;
  run: DesktopTools;
  config: HyprlandConfig;
}

interface Binding {
  hotkey: HyprlandHotkey;
  mode: ActivationMode;
  /** One for the press, and one for the release where it counts. */
  binds: readonly Bind[];
}

/** The compositor runs a command for each hotkey. Binds are made at once, and written down for its next start. */
export class HyprlandShortcutManager implements DesktopShortcuts {
  readonly desktop = 'hyprland';
  readonly #parts: Parts;
  readonly #logger: DesktopNeeds['logger'];
  readonly #bindings = new Map<DesktopSlot, Binding>();
  readonly #changes = new SerialQueue();
  /**
   * False while the files lag behind `#bindings`. It starts as true, so closing without ever
   * having bound a key writes nothing.
   */
  #saved = true;

  private constructor(parts: Parts, logger: DesktopNeeds['logger']) {
    this.#parts = parts;
    this.#logger = logger;
  }

  /** Null where the compositor's tool is missing, or another process gets the calls of its binds. */
  static async open(needs: DesktopNeeds): Promise<HyprlandShortcutManager | null> {
    const run = desktopTools(needs.environment);
    // Comes before the bus is connected, so a failure here leaves no connection to stop.
    await run('hyprctl', 'version');
    const bus = await connectDesktopBus(needs);
    if (!bus) return null;
    const presses: Parts['presses'] = new Map();
    try {
      // The throw lands in the catch below, which stops the bus before passing the error on.
      if (!(await serveDesktopCalls(bus, presses, { withHold: true }))) {
        throw new Error('Another process answers the binds of the desktop');
      }
      const config = await getHyprlandConfig(run, needs.environment);
      return new HyprlandShortcutManager({ bus, presses, run, config }, needs.logger);
    } catch (error) {
      bus.stop();
      throw error;
    }
  }

  supportsPushToTalk(): boolean {
    return true;
  }

  async getHyprlandConfigStatus(): Promise<HyprlandConfigStatus> {
    const { config } = this.#parts;
    try {
      // The configuration was located once, at opening, but its rights are checked anew on each
      // call.
      await checkWritable(config);
      return { path: config.path, canWrite: true };
    } catch (error) {
      const failure = '[HyprlandShortcut] Hyprland config or managed binds path is not writable';
      this.#logger.debug(failure, { error: String(error) }, 'hotkey');
      return { path: config.path, canWrite: false };
    }
  }

  registerKeybinding(
    slot: DesktopSlot,
    text: string,
    press: HotkeyPress,
    mode: ActivationMode,
  ): Promise<BindOutcome> {
    return this.#changes.run(async () => {
      const hotkey = convertToHyprlandFormat(text);
      if (!hotkey) return 'refused';
      // A lone modifier can still be tapped. Returning here leaves the slot's earlier binding in
      // force.
      if (hotkey.modifierOnly && mode === 'push') return 'modifier-only';
      const before = this.#bindings.get(slot);
      // Canonical forms are compared, so `Shift+Ctrl+Space` equals `Ctrl+Shift+Space`. The same
      // keys in another mode do need new binds.
      const isSame = before?.hotkey.canonicalBinding === hotkey.canonicalBinding && before.mode === mode;
      if (!isSame) {
        const binding = { hotkey, mode, binds: this.#bindsFor(slot, hotkey, mode) };
        try {
          // If this throws, neither the bindings nor the presses have changed, so the old hotkey
          // goes on calling its old press.
          await this.#replace(before, binding);
        } catch (error) {
          this.#logger.warn(
            '[HyprlandShortcut] Failed to register keybinding',
            { slot, hotkey: text, error: String(error) },
            'hotkey',
          );
          return 'refused';
        }
        this.#bindings.set(slot, binding);
        this.#saved = false;
      }
      // Done for an unchanged hotkey too, as the caller may pass a new callback.
      this.#parts.presses.set(slot, press);
      // Also runs when nothing changed, which gives a save that failed earlier another try.
      await this.#save();
      return 'bound';
    });
  }

  unregisterKeybinding(slot: DesktopSlot): Promise<boolean> {
    return this.#changes.run(() => this.#unbind([slot]));
  }

  async close(): Promise<void> {
    // Waits its turn behind pending changes. The binds go first, so that no key is left calling a
    // bus that has stopped.
    await this.#changes.run(() => this.#unbind([...this.#bindings.keys()]));
    this.#parts.bus.stop();
  }

  #bindsFor(slot: DesktopSlot, hotkey: HyprlandHotkey, mode: ActivationMode): Bind[] {
    const { dialect } = this.#parts.config;
    if (mode === 'tap') return [dialect.bind(hotkey, 'tap', commandFor(SLOT_TOGGLE_METHOD[slot]))];
    // The hold commands are the same whichever slot is bound, unlike the toggle, which has a
    // method per slot.
    return [
      dialect.bind(hotkey, 'down', commandFor(HOLD_METHODS.down)),
      dialect.bind(hotkey, 'up', commandFor(HOLD_METHODS.up)),
    ];
  }

  /** New keys are taken before old ones are let go. A failure leaves the compositor as it was. */
  async #replace(before: Binding | undefined, next: Binding): Promise<void> {
    // With the same keys, as from tap to push on F8, the unbind below already removes the old
    // binds. Another one after binding would remove the new ones, since an unbind names keys and
    // not a command.
    const sameKeys = before?.hotkey.canonicalBinding === next.hotkey.canonicalBinding;
    // One of an earlier run, or the user's own, would answer beside it
    await this.#unbindRuntime(next.hotkey).catch((error: unknown) =>
      this.#logger.debug('[HyprlandShortcut] Pre-bind unbind failed', { error: String(error) }, 'hotkey'),
    );
    try {
      await this.#bindRuntime(next);
      if (before && !sameKeys) await this.#unbindRuntime(before.hotkey);
    } catch (error) {
      // One unbind covers both ends of a press, including when just the first was bound. Errors
      // while undoing are dropped, so the caller gets the one that caused it.
      await this.#unbindRuntime(next.hotkey).catch(() => undefined);
      // Needed for the same keys alone: with different keys the old binds were not released.
      if (before && sameKeys) await this.#bindRuntime(before).catch(() => undefined);
      throw error;
    }
  }

  async #unbind(slots: readonly DesktopSlot[]): Promise<boolean> {
    let released = true;
    for (const slot of slots) {
      const binding = this.#bindings.get(slot);
      // A slot without a binding counts as released, so the result stays true.
      if (!binding) continue;
      try {
        await this.#unbindRuntime(binding.hotkey);
      } catch (error) {
        const failure = '[HyprlandShortcut] Failed to unregister keybinding';
        this.#logger.warn(failure, { slot, error: String(error) }, 'hotkey');
        released = false;
        // The binding stays on record and in the saved lines, since the compositor still has it.
        // The other slots are still tried.
        continue;
      }
      this.#bindings.delete(slot);
      // The user may have binds of their own that call for a dictation
      if (slot !== 'dictation') this.#parts.presses.delete(slot);
      this.#saved = false;
    }
    await this.#save();
    return released;
  }

  async #save(): Promise<void> {
    if (this.#saved) return;
    // The lines of every slot are written each time, because they replace all earlier ones in the
    // file.
    const binds = [...this.#bindings.values()].flatMap((binding) => binding.binds);
    try {
      await persistBinds(
        this.#parts.config,
        binds.map(({ line }) => line),
      );
      this.#saved = true;
    } catch (error) {
      this.#logger.warn(
        '[HyprlandShortcut] Keybindings are active for this session but will not persist',
        { error: String(error) },
        'hotkey',
      );
    }
  }

  async #bindRuntime({ binds }: Binding): Promise<void> {
    // In order, and stopping at the first refusal; what was bound until then is for the caller to
    // undo.
    for (const { request } of binds) await this.#runHyprctl(request);
  }

  #unbindRuntime(hotkey: HyprlandHotkey): Promise<void> {
    return this.#runHyprctl(this.#parts.config.dialect.unbind(hotkey));
  }

  async #runHyprctl(request: readonly string[]): Promise<void> {
    const answer = await this.#parts.run('hyprctl', ...request);
    // A refusal can come back as plain text from a command that succeeded, so anything but `ok` is
    // an error, with the answer as its message.
    if (answer !== 'ok') throw new Error(answer || `hyprctl ${request[0]} returned an empty response`);
  }
}
