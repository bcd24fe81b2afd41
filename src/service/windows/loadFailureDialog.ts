import type { Translate } from '../../shared/translate.ts';
import type { Dialogs } from '../../shell/index.ts';

interface LoadFailure {
  windowName: string;
  code: number;
  text: string;
  url: string;
}

/** One dialog a run: when the page is missing, no window can load it. */
export class LoadFailureDialog {
  readonly #dialogs: Pick<Dialogs, 'message'>;
  readonly #translate: Translate;
  #shown = false;

  constructor(dialogs: Pick<Dialogs, 'message'>, translate: Translate) {
    this.#dialogs = dialogs;
    this.#translate = translate;
  }

  showLoadFailureDialog({ windowName, code, text, url }: LoadFailure): void {
    if (this.#shown) return;
    this.#shown = true;
    const say = (key: string, values?: Record<string, string>) =>
      this.#translate(`dialog.loadFailure.${key}`, values);
    const detail = [
      say('detail.window', { windowName }),
      say('detail.error', { errorCode: String(code), errorDescription: text }),
      ...(url ? [say('detail.url', { url })] : []),
      say('detail.hint'),
    ].join('\n');
    void this.#dialogs.message({ kind: 'error', title: say('title'), message: say('message'), detail });
  }
}
