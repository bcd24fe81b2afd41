import { delay } from '../../../shared/async/delay.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { DesktopPortal } from './desktopPortal.ts';
import { findLinuxPasteTarget, type LinuxPasteClassification, type PasteChord } from './linuxPasteTarget.ts';
import { type PasteCommand, PasteTimeout, runPasteCommand } from './pasteCommand.ts';
import { PASTE_DELAYS, RESTORE_DELAYS } from './pasteDelays.ts';
import type { PasteKeys, PasteRequest, PressedKeys } from './pasteRequest.ts';
import { type FailedAttempt, PasteSimulationError } from './pasteSimulationError.ts';
import { canAccessUinput, type Ydotool } from './ydotool.ts';

export interface LinuxPasteNeeds {
  session(): LinuxSessionInfo;
  programs: OutsidePrograms;
  ydotool: Ydotool;
  portal: DesktopPortal;
  logger: Logger;
}

interface PasteFacts {
  session: LinuxSessionInfo;
  target: LinuxPasteClassification;
  /** `linux-fast-paste`, which comes with the application. */
  helper: string | null;
  ydotoolRuns: boolean;
}

interface PasteWay {
  method: string;
  press(): Promise<void>;
  /** Named to the user when every way has failed: a program that he can install. */
  tool?: string;
}

/** What the log says of a way that failed, before the next one is tried. */
const FAILURES: Readonly<Record<string, string>> = {
  wtype: 'wtype paste failed, falling back',
  'hyprland-sendshortcut': 'Hyprland symbolic paste failed, falling back',
  portal: 'linux-fast-paste --portal failed, falling back',
  uinput: 'uinput paste failed',
  'xtest-xwayland': 'XTest/XWayland fallback also failed',
  xtest: 'Native linux-fast-paste failed, falling back',
  'xdotool-type': 'xdotool type fallback failed',
};
const TOOL_FAILURE = 'Paste tool failed, trying next';

/** The helper waits up to 8 s for a hotkey that is still held: until then no program in front gets any key. */
const HELD_HOTKEY_MS = 10_000;

const CHORDS = {
  insert: {
    wtype: ['-M', 'shift', '-k', 'Insert', '-m', 'shift'],
    hyprland: ['SHIFT', 'Insert'],
    helper: ['--shift-insert'],
    xdotool: 'shift+Insert',
  },
  terminal: {
    wtype: ['-M', 'ctrl', '-M', 'shift', '-k', 'v', '-m', 'shift', '-m', 'ctrl'],
    hyprland: ['CTRL SHIFT', 'V'],
    helper: ['--terminal'],
    xdotool: 'ctrl+shift+v',
  },
  plain: {
    wtype: ['-M', 'ctrl', '-k', 'v', '-m', 'ctrl'],
    hyprland: ['CTRL', 'V'],
    helper: [],
    xdotool: 'ctrl+v',
  },
} as const satisfies Record<PasteChord, object>;

/** In a terminal a typed line break runs the line as a command. */
const isSafeToType = (text: string) => !/\p{Cc}/u.test(text);

/** Makes the program in front paste, in whichever way this desktop allows. */
export class LinuxPaste implements PasteKeys {
  readonly #needs: LinuxPasteNeeds;
  /** Ways that hung once. Each is paid for once, not at every paste. */
  readonly #hung = new Set<string>();

  constructor(needs: LinuxPasteNeeds) {
    this.#needs = needs;
  }

  get helper(): string | null {
    return this.#needs.programs.helper('linux-fast-paste');
  }

  async press({ text, lent, lendPrimarySelection }: PasteRequest): Promise<PressedKeys> {
    const { logger } = this.#needs;
    const [facts] = await Promise.all([this.#look(), lent]);
    const { session, target } = facts;
    if (target.chord !== 'plain') await lendPrimarySelection();
    const failed: FailedAttempt[] = [];
    for await (const { method, press, tool } of this.#ways(facts, text)) {
      try {
        await press();
        const { detectedWindowClass } = target;
        logger.info('Paste successful', { method, detectedWindowClass }, 'clipboard');
        return { method, restoreAfterMs: RESTORE_DELAYS[session.isKde ? 'linux_kde_wayland' : 'linux'] };
      } catch (failure) {
        const error = messageOf(failure);
        if (failure instanceof PasteTimeout) this.#hung.add(method);
        if (tool) failed.push({ tool, error });
        logger.warn(FAILURES[method] ?? TOOL_FAILURE, { method, error }, 'clipboard');
      }
    }
    logger.error('All paste tools failed', failed);
    const { programs, ydotool } = this.#needs;
    throw new PasteSimulationError(failed, {
      session,
      isNobodyInFront: target.isNobody,
      ydotool: facts.ydotoolRuns ? 'running' : ydotool.installed ? 'stopped' : 'missing',
      hasXdotool: programs.commandExists('xdotool'),
      hasWtype: programs.commandExists('wtype'),
    });
  }

  async #look(): Promise<PasteFacts> {
    const session = this.#needs.session();
    const [target, ydotoolRuns] = await Promise.all([
      findLinuxPasteTarget(session, this.#needs),
      this.#needs.ydotool.isYdotoolUsable(),
    ]);
    const helper = target.skipFastPasteForKonsole ? null : this.helper;
    const facts = { ...session, ydotoolRuns, hasHelper: helper !== null, hasUinput: canAccessUinput() };
    this.#needs.logger.debug('Linux paste environment', facts, 'clipboard');
    return { session, target, helper, ydotoolRuns };
  }

  /** The quick and reliable ways first. What comes later is decided when the earlier ones have failed. */
  async *#ways(facts: PasteFacts, text: string): AsyncGenerator<PasteWay> {
    const { session, target, helper } = facts;
    // The keys would get lost, and the text with them once the old clipboard is back
    if (target.isNobody) return;
    if (session.isWlroots) yield* this.#compositorWays(facts);
    if (helper !== null)
      yield* session.isWayland ? this.#waylandWays(facts, helper) : [this.#xtest(facts, helper)];
    yield* this.#systemTools(facts);
    if (
      !session.isWayland &&
      target.isTerminalTarget &&
      this.#needs.programs.commandExists('xdotool') &&
      isSafeToType(text)
    ) {
      const args = [...activation(target), 'type', '--clearmodifiers', '--file', '-'];
      yield this.#systemTool('xdotool-type', { program: 'xdotool', args, input: text }, 'xdotool type');
    }
  }

  *#compositorWays({ session, target }: PasteFacts): Generator<PasteWay> {
    const { wtype, hyprland } = CHORDS[target.chord];
    const { programs } = this.#needs;
    if (programs.commandExists('wtype')) yield this.#command('wtype', { program: 'wtype', args: [...wtype] });
    if (!session.isHyprland || !programs.commandExists('hyprctl')) return;
    const [modifiers, key] = hyprland;
    const dispatches = [
      // Without a named window this compositor may hold the modifiers down
      [`hl.dsp.send_shortcut({ mods = "${modifiers}", key = "${key}", window = "activewindow" })`],
      ['sendshortcut', `${modifiers}, ${key}, activewindow`],
    ];
    for (const dispatch of dispatches) {
      const args = ['dispatch', ...dispatch];
      yield this.#command('hyprland-sendshortcut', { program: 'hyprctl', args, expectedOutput: 'ok' });
    }
  }

  async *#waylandWays(facts: PasteFacts, helper: string): AsyncGenerator<PasteWay> {
    const { session, target, ydotoolRuns } = facts;
    const { portal } = this.#needs;
    const askPortal: PasteWay = { method: 'portal', press: () => portal.runPortalPaste(helper, target) };
    // On GNOME the first question to the user can hold a paste for many seconds
    const leads = session.isKde || (session.isGnome && (await portal.hasToken()));
    if (leads && portal.usable) yield askPortal;
    if (session.isGnome && ydotoolRuns) yield await this.#ydotool();
    if (!this.#hung.has('uinput')) {
      const args = ['--uinput', '--shift-insert'];
      yield this.#command('uinput', { program: helper, args, label: 'linux-fast-paste uinput' });
    }
    if (session.isGnome && portal.usable) yield askPortal;
    if (session.xwaylandAvailable && !this.#hung.has('xtest-xwayland')) yield this.#xtest(facts, helper);
  }

  #xtest({ session, target }: PasteFacts, helper: string): PasteWay {
    const window = target.targetWindowId === null ? [] : ['--window', target.targetWindowId];
    const args = [...window, ...CHORDS[target.chord].helper];
    const method = session.isWayland ? 'xtest-xwayland' : 'xtest';
    const label = `linux-fast-paste XTest${session.isWayland ? '/XWayland fallback' : ''}`;
    const limit = session.isWayland ? {} : { timeoutMs: HELD_HOTKEY_MS };
    return this.#command(method, { program: helper, args, label, ...limit });
  }

  async *#systemTools(facts: PasteFacts): AsyncGenerator<PasteWay> {
    const { session, target, helper, ydotoolRuns } = facts;
    const hasHadItsTurn = session.isGnome && helper !== null;
    const ydotool = ydotoolRuns && !hasHadItsTurn ? [await this.#ydotool(target.chord)] : [];
    const reachesX11 = !session.isWayland || session.xwaylandAvailable;
    const args = [...activation(target), 'key', CHORDS[target.chord].xdotool];
    const xdotool =
      reachesX11 && this.#needs.programs.commandExists('xdotool')
        ? [this.#systemTool('xdotool', { program: 'xdotool', args })]
        : [];
    // It also ends well when the window in front never got its keys
    const prefersXdotool = !session.isWayland || session.isWlroots;
    yield* prefersXdotool ? [...xdotool, ...ydotool] : [...ydotool, ...xdotool];
  }

  /** On Wayland the letter may lie elsewhere in the user's layout, but Insert does not. */
  async #ydotool(chord: PasteChord = 'insert'): Promise<PasteWay> {
    const args = await this.#needs.ydotool.argumentsFor(this.#needs.session().isWayland ? 'insert' : chord);
    return this.#systemTool('ydotool', { program: 'ydotool', args });
  }

  #command(method: string, command: PasteCommand): PasteWay {
    return { method, press: () => runPasteCommand(this.#needs.programs, command) };
  }

  #systemTool(method: string, command: PasteCommand, tool = method): PasteWay {
    const press = async () => {
      if (!this.#needs.session().isWayland) await delay(PASTE_DELAYS.linux);
      await runPasteCommand(this.#needs.programs, command);
    };
    return { method, press, tool };
  }
}

/** So that the keys go to the program that was looked at. */
const activation = ({ targetWindowId }: LinuxPasteClassification): string[] =>
  targetWindowId === null ? [] : ['windowactivate', '--sync', targetWindowId];
