import type { Logger } from '../../shared/logger.ts';
import type { Translate } from '../../shared/translate.ts';
import type { Shell } from '../../shell/index.ts';
import type { Push } from '../main/hub.ts';
import { InputState } from './inputState.ts';
import { LoadFailureDialog } from './loadFailureDialog.ts';
import type { DictationTarget } from './pill/pillPlacement.ts';
import { PillWindow } from './pill/pillWindow.ts';
import type { Desktop } from './windowConfig.ts';

export interface WindowManagerNeeds {
  shell: Pick<Shell, 'open' | 'displays' | 'dialogs'>;
  desktop: Desktop;
  target: DictationTarget;
  push: Push;
  translate: Translate;
  logger: Logger;
}

/** Owns every window, and the facts that decide whether an input may reach the pill. */
export class WindowManager {
  readonly input = new InputState();
  readonly pill: PillWindow;

  constructor(needs: WindowManagerNeeds) {
    const loadFailureDialog = new LoadFailureDialog(needs.shell.dialogs, needs.translate);
    this.pill = new PillWindow({ ...needs, input: this.input, loadFailureDialog });
  }
}
