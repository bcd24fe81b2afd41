/*
 * Describes the pictures of the first run, one for each step and some with a part filled in. A
 * scene does not click its way to a step: it stores a session that names the step, and the page
 * resumes there when the studio reloads it. The acts then fill in fields, or publish a demo event,
 * on top of that. The first two steps are also drawn as on other systems, with the answers that
 * `on` adds.
 */
import type { Page } from 'playwright-core';
import type { OnboardingSession } from '../../src/window/onboarding/session.ts';
import type { Scene } from './scene.ts';
import { on } from './settingsScenes.ts';

const press = (panel: Page, name: string | RegExp) => panel.getByRole('button', { name }).first().click();

/** The first run, resumed on one of its steps. */
function firstRun(
  name: string,
  session: Partial<OnboardingSession>,
  act: Scene['show'] = async () => undefined,
): Scene {
  // Every step but the first has `permissions` behind it: `setup-choice` gets `['permissions']`,
  // while `permissions` itself gets an empty history. The session is spread last below, so a scene
  // can replace these defaults, as `byok` does with `local`.
  const history = session.currentStepId === 'permissions' ? [] : ['permissions'];
  return {
    name: `first-run-${name}`,
    storage: {
      onboardingCompleted: 'false',
      // Else the first run would choose holding, for all later scenes too
      activationMode: 'tap',
      onboardingSessionV2: JSON.stringify({ version: 2, history, setupMode: 'local', ...session }),
    },
    async show(panel, orvane) {
      // The heading shows that the step is drawn, so an act can start.
      await panel.getByRole('heading', { level: 1 }).waitFor();
      await act(panel, orvane);
    },
  };
}

export const ONBOARDING_SCENES: Scene[] = [
  firstRun('permissions', { currentStepId: 'permissions' }),
  firstRun('shortcut', { currentStepId: 'dictation-hotkey' }),
  firstRun('setup', { currentStepId: 'setup-choice' }),
  firstRun('speech-model', { currentStepId: 'local-dictation' }),
  firstRun('all-models', { currentStepId: 'local-dictation' }, (panel) => press(panel, /^Show all/)),
  firstRun('assistant-model', { currentStepId: 'local-assistant' }),
  firstRun('provider', { currentStepId: 'byok-dictation', setupMode: 'byok' }, async (panel) => {
    await panel.getByRole('combobox', { name: 'Provider' }).click();
    await panel.getByRole('option', { name: 'Groq' }).click();
    await panel.getByLabel('API key').fill('test-key-groq-b2a618');
    // Takes the focus out of the key field before the picture.
    await panel.getByRole('heading', { level: 1 }).focus();
  }),
  firstRun(
    'server',
    { currentStepId: 'byok-assistant', setupMode: 'byok', selfHostedRequested: true },
    async (panel) => {
      // Nothing normally listens on this port, so the test of the connection fails and brings the
      // alert that the scene waits for.
      await panel.getByLabel('Server address').fill('http://127.0.0.1:1');
      // Without `exact`, any label that contains the word would match too.
      await panel.getByLabel('Model', { exact: true }).fill('my-model');
      await press(panel, 'Test connection');
      await panel.getByRole('alert').waitFor();
    },
  ),
  firstRun('try-it', { currentStepId: 'dictation-demo' }, async (panel, { bridge }) => {
    const event = { kind: 'dictation', status: 'success', text: 'Shall we have lunch on Friday?' } as const;
    // The event is offered again every 50 ms until the bridge answers that it was taken, since the
    // step may not be ready for it at once.
    while (!(await bridge.publishOnboardingDemoEvent(event))) await panel.waitForTimeout(50);
  }),
  firstRun('finish', { currentStepId: 'finish' }),
  ...(['mac', 'windows'] as const).flatMap((system) => [
    on(system, firstRun('permissions', { currentStepId: 'permissions' })),
    on(system, firstRun('shortcut', { currentStepId: 'dictation-hotkey' })),
  ]),
];
