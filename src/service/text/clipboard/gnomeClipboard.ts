import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import type { ClipboardContent } from '../../../shell/index.ts';
import { MirroredClipboard } from './mirroredClipboard.ts';
import type { ClipboardNeeds } from './shellClipboard.ts';

const COPIED_WITHIN_MS = 1000;

/** GNOME keeps a copy of whatever is copied. Once it has that, it fetches a text only for programs that paste it. */
export class GnomeClipboard extends MirroredClipboard {
  #copied = deferred<void>();

  constructor(needs: ClipboardNeeds) {
    super(needs);
    needs.clipboard.onFetched(async (coming) => {
      if ((await coming)?.isDesktop) this.#copied.resolve();
    });
  }

  override async lendText(text: string, before: ClipboardContent): Promise<void> {
    this.#copied = deferred();
    await super.lendText(text, before);
    await answerWithin(this.#copied.promise, COPIED_WITHIN_MS, undefined);
  }
}
