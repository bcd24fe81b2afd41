/*
 * Runs the consent gate against a fake service and checks whether a start gets a card, a plain
 * go-ahead or a refusal. The table varies account, note and preferences with no dialog host
 * registered, while the last test registers one and answers the dialog twice for the same note.
 */
import { expect, it, onTestFinished } from 'vitest';
import type { AccountState } from '../../../shared/bridge/accountRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import {
  isConsentConfirmationPending,
  registerConsentConfirmationHost,
  resolveConsentConfirmation,
  setConsentPrefs,
} from '../../notes/consentHelperStore.ts';
import { ensureMeetingConsent } from './meetingConsentGate.ts';

const team = (consent: string, consentText: string | null = null) => ({
  name: 'Acme',
  policy: { consent, consentText },
});
const stamped = (policy: string | null) => ({
  consent_acknowledged_at: '2026-01-01',
  consent_acknowledged_policy: policy,
});

/**
 * The account is a function, so that each read can answer differently or fail.
 */
function serve(account: () => object, note: object = {}) {
  const service = fakeService({
    accountGetState: () => account() as AccountState,
    getNote: () => note as NoteItem,
  });
  onTestFinished(service.stop);
  return service;
}

// The last column is the card's message if a card comes back, and otherwise the value of proceed.
// Rows that need a confirmation end in false, because no host is there to give it.
it.each<[string, object, object, { enabled?: boolean; meetingContext?: boolean }, string | boolean]>([
  ['a meeting', {}, {}, {}, 'Mine'],
  ['a plain note', {}, {}, { meetingContext: false }, true],
  ['a user who switched the card off', {}, {}, { enabled: false }, true],
  ['a note that was told before', { org: team('remind') }, stamped(null), {}, true],
  ['a team that reminds', { org: team('remind', ' Ours ') }, {}, { enabled: false }, 'Ours'],
  ['a team that requires it', { org: team('required') }, stamped('remind'), { meetingContext: false }, false],
  ['a note that was confirmed', { org: team('required') }, stamped('required'), {}, true],
  ['a team that cannot be read now', { lastConsentOrg: team('required') }, {}, {}, false],
  [
    'a team that has dropped its policy',
    { org: team('off'), lastConsentOrg: team('required') },
    {},
    {},
    'Mine',
  ],
])(
  'decides for %s, where no dialog can show',
  async (_case, account, note, { enabled = true, meetingContext = true }, outcome) => {
    serve(() => account, note);
    setConsentPrefs({ enabled, message: 'Mine' });
    const { proceed, card } = await ensureMeetingConsent({ noteId: 7, meetingContext });
    expect(card?.message ?? proceed).toBe(outcome);
  },
);

it('asks once, stamps the note, and goes on asking when the account cannot be read', async () => {
  // The first read takes the only answer and later ones reject, so the second round asks only
  // because the gate remembers the account of the first.
  const answers = [{ org: team('required') }];
  const service = serve(() => answers.shift() ?? Promise.reject(new Error('Down')));
  onTestFinished(registerConsentConfirmationHost());
  for (const isConfirmed of [true, false]) {
    const first = ensureMeetingConsent({ noteId: 7, meetingContext: true });
    // The dialog must be open before the second call, or that call would not be told that the gate
    // is busy.
    await expect.poll(isConsentConfirmationPending).toBe(true);
    expect(await ensureMeetingConsent({ noteId: 7, meetingContext: true })).toMatchObject({ busy: true });
    resolveConsentConfirmation(isConfirmed);
    expect(await first).toEqual({ proceed: isConfirmed, card: null });
  }
  // The served note stays without a stamp, which is why the second round asks again. Two rounds
  // leave one mark, as the refused one writes nothing.
  expect(service.calls.filter(([name]) => name === 'markNoteConsent')).toEqual([
    ['markNoteConsent', 7, { policy: 'required' }],
  ]);
});
