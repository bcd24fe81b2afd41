import type { Page } from 'playwright-core';
import type { Bridge } from '../../src/shared/bridge/index.ts';
import type { Orvane } from '../desktop/orvane.ts';

/** One face of the application. It begins on a control panel that has just loaded, in the lived-in home. */
export interface Scene {
  name: string;
  /** Of the control panel, where the usual 1200 by 800 is not what is to be seen. */
  size?: [width: number, height: number];
  /** Entries of the windows' storage for this scene alone. */
  storage?: Record<string, string>;
  /** What the service is to answer to these requests, for what the lived-in home cannot hold. */
  answers?: Partial<Record<keyof Bridge, unknown>>;
  /** Settles when there is something to see. Answers the page to take, if it is not the control panel. */
  show(panel: Page, orvane: Orvane): Promise<unknown>;
}

/** Chooses a view in the sidebar, also in one that is put away. */
export const goTo = (panel: Page, view: string) =>
  panel.locator('.panel-sidebar button', { hasText: view }).dispatchEvent('click');
