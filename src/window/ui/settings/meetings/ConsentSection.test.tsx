import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { setConsentPrefs, useConsentHelperStore } from '../../../notes/consentHelperStore.ts';
import { showSettings } from '../testing/showSettings.tsx';

it("shows a team's consent message in place of the user's own, which it keeps", async () => {
  const own = { enabled: false, message: 'I am taking notes.' };
  setConsentPrefs(own);
  const { press } = showSettings('meetings', {
    answers: {
      accountGetState: () => ({
        available: true,
        apiBaseUrl: 'https://api.example.org',
        signedIn: false,
        user: null,
        org: null,
        lastConsentOrg: { id: 'a', name: 'Acme', policy: { consent: 'required', consentText: 'We record.' } },
        lastRefreshAt: null,
        lastRefreshError: null,
      }),
    },
  });
  const message = await screen.findByDisplayValue<HTMLTextAreaElement>('We record.');
  await press(/Show a consent message/, 'switch');
  screen.getByRole('switch', { name: /Show a consent message/, checked: true });
  screen.getByText('Acme asks you to confirm before each recording.');
  expect(message.disabled).toBe(true);
  expect(useConsentHelperStore.getState().prefs).toMatchObject(own);
});
