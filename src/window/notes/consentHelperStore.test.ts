import { afterEach, expect, test, vi } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import * as consent from './consentHelperStore.ts';

const service = fakeService({
  writeClipboard: () => ({ success: true }),
  markNoteConsent: () => ({ success: true }),
});
afterEach(() => void service.calls.splice(0));

const stamps = () => service.calls.filter(([member]) => member === 'markNoteConsent');
const card = { noteId: 7, message: 'We record', policy: 'remind' } as const;

test('a copied card stamps its note, unless it was dismissed meanwhile', async () => {
  consent.showConsentCard({ ...card, autoCopy: false });
  const copying = consent.copyConsentMessage();
  consent.dismissConsentCard();
  expect([await copying, stamps(), consent.useConsentHelperStore.getState().card]).toEqual([true, [], null]);

  consent.showConsentCard({ ...card, autoCopy: true });
  await vi.waitUntil(() => stamps().length > 0);
  consent.endConsentCardForRecording(8);
  expect(stamps()).toEqual([['markNoteConsent', 7, { policy: 'remind' }]]);
  expect(consent.useConsentHelperStore.getState().card?.status).toBe('copied');
});

test('a confirmation is declined where nobody can ask, while another waits, and when its host goes', async () => {
  const ask = () => consent.requestConsentConfirmation({ noteId: 7, message: '', orgName: null });
  expect(await ask()).toBe(false);
  const release = consent.registerConsentConfirmationHost();
  const [first, second] = [ask(), ask()];
  consent.resolveConsentConfirmation(true);
  const third = ask();
  release();
  expect(await Promise.all([first, second, third])).toEqual([true, false, false]);
});
