import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { CONSENT_MESSAGE_MAX } from '../../../../shared/meetings/consentCard.ts';
import { useAccountState } from '../../../account/accountStore.ts';
import {
  accountConsentPolicy,
  effectiveConsent,
  type OrgConsentPolicy,
} from '../../../meetings/recording/meetingConsent.ts';
import { setConsentPrefs, useConsentHelperStore } from '../../../notes/consentHelperStore.ts';
import { CardBlock, CardRow } from '../../kit/cards/index.ts';
import { Footnote, TextLink } from '../../kit/texts/index.ts';
import { SettingsCardSection, SettingsToggleRow } from '../shared/index.ts';

function consentSetByText({ mode, orgName }: OrgConsentPolicy, t: TFunction): string | null {
  if (mode === 'off') return null;
  return orgName ? t('consent.settings.setBy', { orgName }) : t('consent.settings.setByTeam');
}

/** What the people in a call are told. A team's policy locks the card and its message. */
export function ConsentSection() {
  const { t } = useTranslation();
  const account = useAccountState();
  const prefs = useConsentHelperStore((state) => state.prefs);
  const policy = accountConsentPolicy(account);
  const defaultMessage = t('consent.defaultMessage');
  const { helperOn, locked, required, message } = effectiveConsent({ prefs, policy, defaultMessage });
  const setBy = consentSetByText(policy, t);
  const name =
    (account.signedIn && account.user?.name?.trim().split(/\s+/)[0]) ||
    t('settingsView.meetings.consent.you');

  return (
    <SettingsCardSection id="consent" label={t('settingsView.meetings.consent.title')}>
      <SettingsToggleRow
        id="consent-show"
        title={t('settingsView.meetings.consent.show')}
        description={setBy ?? t('consent.settings.showDescription')}
        locked={locked}
        checked={helperOn}
        onChange={(enabled) => setConsentPrefs({ enabled })}
      />
      <SettingsToggleRow
        id="consent-copy"
        disabled={!helperOn}
        title={t('settingsView.meetings.consent.autoCopy')}
        description={
          helperOn
            ? t('consent.settings.autoCopyDescription')
            : t('settingsView.meetings.consent.autoCopyNeedsHelper')
        }
        checked={prefs.autoCopy}
        onChange={(autoCopy) => setConsentPrefs({ autoCopy })}
      />
      <CardRow
        id="consent-message"
        title={t('settingsView.meetings.consent.message')}
        description={setBy ?? t('settingsView.meetings.consent.messageDescription')}
      >
        {!locked && prefs.message.trim() && (
          <TextLink onClick={() => setConsentPrefs({ message: '' })}>
            {t('settingsView.meetings.consent.reset')}
          </TextLink>
        )}
      </CardRow>
      <CardBlock className="border-t-0 pt-0.5">
        <label className="flex cursor-text flex-col gap-1.5 rounded-[10px] border border-border bg-background px-3.5 py-3 focus-within:border-(--kit-focus)">
          <span className="kit-note flex justify-between gap-3 text-[11px]">
            <span>{t('settingsView.meetings.consent.who', { name })}</span>
            <span>{locked ? setBy : t('settingsView.meetings.consent.editable')}</span>
          </span>
          <textarea
            dir="auto"
            rows={2}
            maxLength={CONSENT_MESSAGE_MAX}
            disabled={locked}
            aria-label={t('consent.settings.message')}
            placeholder={defaultMessage}
            className="field-sizing-content min-h-10 resize-none outline-none placeholder:text-muted-foreground"
            value={locked ? message : prefs.message}
            onChange={(event) => setConsentPrefs({ message: event.target.value })}
          />
        </label>
        {required && (
          <Footnote className="mt-2.5">
            {policy.orgName
              ? t('consent.settings.requiredNoteOrg', { orgName: policy.orgName })
              : t('consent.settings.requiredNote')}
          </Footnote>
        )}
      </CardBlock>
    </SettingsCardSection>
  );
}
