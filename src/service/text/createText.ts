import type { DictationLifecycle } from '../../shared/windows/dictationLifecycle.ts';
import type { Shell, ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import { createTextInsertion, type TextInsertionNeeds } from './createTextInsertion.ts';
import { LearnedCorrections, type LearnedCorrectionsNeeds } from './learning/learnedCorrections.ts';
import { registerTextChannels } from './textChannels.ts';

interface DictationState {
  readonly lifecycle: DictationLifecycle;
}

interface Windows {
  pill: { readonly window: ShellWindow | null; showDictationPanel(): void };
  input: {
    readonly now: { onboardingDemoKind: unknown; screenLocked: boolean };
    on(event: 'changed', tell: (now: DictationState, before: DictationState) => void): unknown;
  };
}

export interface TextNeeds extends Omit<TextInsertionNeeds, 'isScreenLocked' | 'ownWindows'> {
  shell: TextInsertionNeeds['shell'] & Pick<Shell, 'windows'>;
  hub: Hub;
  database: Pick<DatabaseManager, 'dictionary'>;
  knownWords: LearnedCorrectionsNeeds['knownWords'];
  /** They are built later, as they need the program in front. */
  windows(): Windows;
}

export type Text = ReturnType<typeof createText>;

/** Brings text into other programs, learns from what the user corrects there, and answers the windows for both. */
export function createText({ hub, database, windows, ...needs }: TextNeeds) {
  const text = createTextInsertion({
    ...needs,
    isScreenLocked: () => windows().input.now.screenLocked,
    ownWindows: () => needs.shell.windows,
  });
  const corrections = new LearnedCorrections({
    monitor: text.monitor,
    dictionary: database.dictionary,
    knownWords: needs.knownWords,
    push: hub.push,
    showPill: () => windows().pill.showDictationPanel(),
    logger: needs.logger,
  });
  const line = registerTextChannels(hub, {
    text,
    corrections,
    windows: () => needs.shell.windows,
    isOnboardingDemoActive: () => windows().input.now.onboardingDemoKind !== null,
  });
  return {
    ...text,
    async start(): Promise<void> {
      // Opened while the user speaks, the keyboard costs the text no time
      windows().input.on('changed', ({ lifecycle }, before) => {
        if (lifecycle === 'idle') text.keyboard.rest();
        else if (before.lifecycle === 'idle') void text.keyboard.prepare();
      });
      await text.start();
    },
    async stop(): Promise<void> {
      await line.idle();
      corrections.stop();
      await text.stop();
    },
  };
}
