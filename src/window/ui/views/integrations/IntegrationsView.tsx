/*
 * Lays out the page of integrations: calendars first, then the MacWhisper import on a Mac, then
 * the command line card, and a callout while no Google account is connected. What is connected is
 * read from the settings store, so the count and the callout follow changes made in the rows. The
 * calendar rows share one check, `mayConnect`, which settles the system audio permission and opens
 * a dialog when it is refused.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { CALENDAR_PROVIDERS } from '../../../calendar/useCalendarAccounts.ts';
import { isMac } from '../../../machine.ts';
import { useSystemAudioPermission } from '../../../permissions/useSystemAudioPermission.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { Card } from '../../kit/cards/index.ts';
import { ConfirmDialog } from '../../kit/dialogs/index.ts';
import { InfoIcon } from '../../kit/icons/index.ts';
import { Callout, PageHeader, SectionHeading } from '../../kit/page/index.ts';
import { ViewColumn } from '../ViewColumn.tsx';
import { AccountCalendarRow } from './AccountCalendarRow.tsx';
import { AppleCalendarRow } from './AppleCalendarRow.tsx';
import { CommandLineCard } from './CommandLineCard.tsx';
import { MacWhisperPanel } from './MacWhisperPanel.tsx';
import { GoogleCalendarMark, MicrosoftCalendarMark } from './marks.tsx';

/**
 * The card hides itself when its children render nothing, as a panel may do that returns null; the
 * heading stays in that case.
 */
const Section = ({ title, meta, children }: { title: string; meta?: string; children: ReactNode }) => (
  <section className="flex flex-col gap-2.5">
    <SectionHeading meta={meta && <span className="text-muted-foreground">{meta}</span>} className="px-0.5">
      {title}
    </SectionHeading>
    <Card divided className="empty:hidden">
      {children}
    </Card>
  </section>
);

/**
 * Holds the permission check for all its rows, so that one dialog serves whichever of them was
 * refused.
 */
function Calendars() {
  const { t } = useTranslation();
  const systemAudio = useSystemAudioPermission();
  const [isAskingForAudio, setAskingForAudio] = useState(false);
  // Counts kinds of calendar, not accounts. Two Google accounts, no Microsoft account and a
  // connected Apple calendar on a Mac give [2, 0, true], of which two are truthy, so the count is
  // 2. Off a Mac the Apple flag is ignored even if it is set, which keeps the count within the
  // total of 2 shown beside it.
  const connected = useSettingsStore(
    ({ gcalAccounts, mcalAccounts, appleCalendarConnected }) =>
      [gcalAccounts.length, mcalAccounts.length, isMac() && appleCalendarConnected].filter(Boolean).length,
  );

  /** A calendar is of no use while the meetings in it cannot be heard. */
  async function mayConnect(): Promise<boolean> {
    // The order matters: the permission is requested only in native mode and only when it is not
    // granted yet. In the other cases the answer is true without asking the user.
    const isAllowed = systemAudio.mode !== 'native' || systemAudio.granted || (await systemAudio.request());
    // Set on both outcomes, so a later successful attempt also closes a dialog left open by an
    // earlier refusal.
    setAskingForAudio(!isAllowed);
    return isAllowed;
  }

  return (
    <Section
      title={t('integrations.sections.calendar')}
      meta={t('integrations.connectedCount', { connected, total: isMac() ? 3 : 2 })}
    >
      <AccountCalendarRow
        provider={CALENDAR_PROVIDERS.google}
        icon={<GoogleCalendarMark />}
        mayConnect={mayConnect}
      />
      <AccountCalendarRow
        provider={CALENDAR_PROVIDERS.microsoft}
        icon={<MicrosoftCalendarMark />}
        mayConnect={mayConnect}
      />
      {isMac() && <AppleCalendarRow mayConnect={mayConnect} />}
      <ConfirmDialog
        open={isAskingForAudio}
        onOpenChange={setAskingForAudio}
        title={t('integrations.systemAudio.title')}
        description={t('integrations.systemAudio.description')}
        confirmText={t('integrations.openSettings')}
        onConfirm={systemAudio.openSettings}
      />
    </Section>
  );
}

export function IntegrationsView() {
  const { t } = useTranslation();
  // Reduced to a boolean because the callout depends only on there being an account, not on how
  // many.
  const hasGoogle = useSettingsStore(({ gcalAccounts }) => gcalAccounts.length > 0);
  return (
    <ViewColumn>
      <PageHeader title={t('integrations.title')} description={t('integrations.lede')} />
      <Calendars />
      {isMac() && (
        <Section title={t('integrations.sections.import')}>
          <MacWhisperPanel />
        </Section>
      )}
      <Section title={t('integrations.sections.commandLine')}>
        <CommandLineCard />
      </Section>
      {!hasGoogle && (
        <Callout icon={InfoIcon} title={t('integrations.notABot.title')}>
          {t('integrations.notABot.description')}
        </Callout>
      )}
    </ViewColumn>
  );
}
