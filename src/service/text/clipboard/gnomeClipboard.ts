import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import type { ClipboardContent } from '../../../shell/index.ts';
import { MirroredClipboard } from './mirroredClipboard.ts';
import type { ClipboardNeeds } from './shellClipboard.ts';

/** A busy desktop takes its time. One that has not done so the last time may be of a version that never does. */
const COPIED_WITHIN_MS = { asBefore: 5000, perhaps: 1000 } as const;
/** A busy desktop hands on late what is marked. */
const NOTICED_WITHIN_MS = 1000;

/** GNOME keeps a copy of whatever is copied. Once it has that, it fetches a text only for programs that paste it. */
export class GnomeClipboard extends MirroredClipboard {
  #copied = deferred<true>();
  #copies = false;

  constructor(needs: ClipboardNeeds) {
    super(needs);
    needs.clipboard.onFetched(async (coming) => {
      if ((await coming)?.isDesktop) this.#copied.resolve(true);
    });
  }

  override async lendText(text: string, before: ClipboardContent): Promise<void> {
    this.#copied = deferred();
    await super.lendText(text, before);
    const limitMs = COPIED_WITHIN_MS[this.#copies ? 'asBefore' : 'perhaps'];
    this.#copies = await answerWithin(this.#copied.promise, limitMs, false);
  }

  /** Native programs learn of it from the desktop. Keys that came before would paste what was marked until then, or nothing. */
  override async lendPrimarySelection(text: string): Promise<void> {
    const noticed = this.shell.untilNoticed('primary', NOTICED_WITHIN_MS);
    await super.lendPrimarySelection(text);
    await noticed;
  }
}
