import type { Dialogs, MessageBox, OpenDialog, SaveDialog, ShellOptions, ShellWindow } from '../index.ts';
import { PortalFiles } from './portalFiles.ts';
import { SessionBus } from './sessionBus.ts';
import { type DialogPlace, messageWithZenity, openWithZenity, saveWithZenity } from './zenity.ts';

/** File dialogs of the desktop itself where it offers them, else zenity's; message boxes are always zenity's. */
export class DesktopDialogs implements Dialogs {
  readonly #log: NonNullable<ShellOptions['log']>;
  readonly #end = new AbortController();
  #bus: Promise<SessionBus | null> | null = null;

  constructor(log: NonNullable<ShellOptions['log']>) {
    this.#log = log;
  }

  async message(box: MessageBox, parent?: ShellWindow): Promise<number> {
    try {
      return await messageWithZenity(box, this.#place(parent));
    } catch (failure) {
      this.#log(`No program could show this message: ${box.message}`, failure);
      return box.cancelButton ?? 0;
    }
  }

  open(dialog: OpenDialog, parent?: ShellWindow): Promise<string[] | null> {
    return this.#choose(
      (portal) => portal.open(dialog, portalName(parent)),
      () => openWithZenity(dialog, this.#place(parent)),
    );
  }

  save(dialog: SaveDialog, parent?: ShellWindow): Promise<string | null> {
    return this.#choose(
      (portal) => portal.save(dialog, portalName(parent)),
      () => saveWithZenity(dialog, this.#place(parent)),
    );
  }

  /** A dialog that stayed on the screen would lead nowhere. */
  async stop(): Promise<void> {
    this.#end.abort();
    (await this.#bus)?.stop();
  }

  #place(parent: ShellWindow | undefined): DialogPlace {
    return { parent: parent?.nativeId, end: this.#end.signal };
  }

  async #choose<Choice>(
    withPortal: (portal: PortalFiles) => Promise<Choice>,
    withZenity: () => Promise<Choice>,
  ): Promise<Choice | null> {
    this.#bus ??= SessionBus.connect();
    const bus = await this.#bus;
    if (bus) {
      try {
        return await withPortal(new PortalFiles(bus));
      } catch (failure) {
        this.#log('The desktop offers no file dialog', failure);
      }
    }
    return withZenity().catch((failure: unknown) => {
      this.#log('No program could show a file dialog', failure);
      return null;
    });
  }
}

const portalName = (parent?: ShellWindow): string => (parent ? `x11:${parent.nativeId.toString(16)}` : '');
