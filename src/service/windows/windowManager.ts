import type { Logger } from '../../shared/logger.ts';
import type { Shell } from '../../shell/index.ts';
import { InputState } from './inputState.ts';
import { PillWindow } from './pill/pillWindow.ts';
import type { Desktop } from './windowConfig.ts';

export interface WindowManagerNeeds {
  shell: Shell;
  desktop: Desktop;
  logger: Logger;
}

/** Owns every window, and the facts that decide whether an input may reach the pill. */
export class WindowManager {
  readonly input = new InputState();
  readonly pill: PillWindow;

  constructor(needs: WindowManagerNeeds) {
    this.pill = new PillWindow({ ...needs, input: this.input });
  }
}
