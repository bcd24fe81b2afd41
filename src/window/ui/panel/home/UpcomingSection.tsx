/*
 * Lists the coming calendar events by day and links each one to its note if there is one. Events
 * come from the calendar hook, are grouped against the given now and get translated headings,
 * while the notes come from the page's digest. Around the list stand the states without events: no
 * calendar connected, still loading, and connected but empty. The last of these may first ask for
 * the system audio permission.
 */
import { useTranslation } from 'react-i18next';
import type { HomeNote } from '../../../../shared/bridge/home.ts';
import { bridge } from '../../../bridge/index.ts';
import { useUpcomingEvents } from '../../../calendar/useUpcomingEvents.ts';
import { groupUpcomingByDay, upcomingDayHeading } from '../../../home/upcomingDays.ts';
import { openNote, showView } from '../../../panel/panelNavigation.ts';
import { canManageSystemAudioInApp } from '../../../permissions/systemAudioAccess.ts';
import { useSystemAudioPermission } from '../../../permissions/useSystemAudioPermission.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { CalendarPageIcon } from '../../kit/icons/index.ts';
import { EmptyStateCard, Spinner } from '../../kit/page/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { UpcomingEventRow } from './UpcomingEventRow.tsx';

const showCalendars = () => showView('integrations');

/**
 * The empty state has two forms. The permission request comes first, but only if access is missing
 * and the app can do something about it; otherwise the user is told that nothing is coming up and
 * is pointed to the calendar connections.
 */
function NoEvents() {
  const { t } = useTranslation();
  const systemAudio = useSystemAudioPermission();
  return !systemAudio.granted && canManageSystemAudioInApp(systemAudio) ? (
    <EmptyStateCard icon={CalendarPageIcon} description={t('upcoming.systemAudioRequired')}>
      <Button variant="outline" size="sm" onClick={systemAudio.request}>
        {t('upcoming.openSettings')}
      </Button>
    </EmptyStateCard>
  ) : (
    <EmptyStateCard
      icon={CalendarPageIcon}
      title={t('upcoming.noUpcomingEvents')}
      description={t('upcoming.moreCalendarsHint')}
    >
      <TextLink onClick={showCalendars}>{t('upcoming.connectHere')}</TextLink>
    </EmptyStateCard>
  );
}

export function UpcomingSection({ now, notes }: { now: Date; notes: readonly HomeNote[] }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { events, isLoading, isConnected } = useUpcomingEvents();
  // The key serves twice: the heading is worked out from it, and it identifies the day in the
  // list. The spread adds the title and detail that the markup reads beside the day's own items. A
  // day may have no items, and then gets a line of text under its heading; so an empty days list,
  // not an empty day, is what brings up NoEvents.
  const days = groupUpcomingByDay(events, now).map((day) => ({
    ...day,
    ...upcomingDayHeading(day.key, now, t, locale),
  }));
  // On macOS the link in the heading opens the system's calendar app. Elsewhere it leads to the
  // integrations view, and its label changes with it.
  const hasCalendarApp = bridge.getPlatform() === 'darwin';
  // Returns a function only if a note belongs to the event. The undefined it gives otherwise is
  // meaningful: it tells the row to offer joining and not opening.
  const noteOpener = (eventId: string) => {
    // Searches from the end, so if several notes belong to one event the last in the list wins.
    // The page puts today's notes before the others, so a match among the others is preferred.
    const note = notes.findLast(({ calendarEventId }) => calendarEventId === eventId);
    return note && (() => openNote(note.id, note.folderId, note.spaceId));
  };
  return (
    <section className="space-y-3">
      <div className="flex min-h-[34px] items-center justify-between">
        <h2 className="kit-eyebrow">{t('upcoming.title')}</h2>
        {isConnected && (
          <TextLink onClick={hasCalendarApp ? () => bridge.openCalendarApp() : showCalendars}>
            {t(hasCalendarApp ? 'home.upcoming.openCalendar' : 'upcoming.manageCalendars')}
          </TextLink>
        )}
      </div>
      {!isConnected && (
        <EmptyStateCard
          icon={CalendarPageIcon}
          title={t('upcoming.connectCalendar')}
          description={t('upcoming.connectCalendarDescription')}
          className="min-h-72"
        >
          <Button variant="outline" size="sm" onClick={showCalendars}>
            {t('upcoming.connectCalendarButton')}
          </Button>
        </EmptyStateCard>
      )}
      {isLoading && (
        <div className="page-card grid h-24 place-items-center">
          <Spinner />
        </div>
      )}
      {isConnected && !isLoading && days.length === 0 && <NoEvents />}
      {days.length > 0 && (
        <div className="page-card divide-y divide-border-subtle overflow-clip">
          {days.map(({ key, title, detail, items }) => (
            <div key={key} className="py-2">
              <h3 className="px-4 py-1 font-medium text-[13px]">
                {title} <span className="ms-1 font-normal kit-note">{detail}</span>
              </h3>
              {items.length === 0 && <p className="px-4 py-1 kit-note">{t('upcoming.noEventsToday')}</p>}
              <ul>
                {items.map((event) => (
                  <UpcomingEventRow
                    key={event.id}
                    event={event}
                    now={now}
                    onOpenNote={noteOpener(event.id)}
                  />
                ))}
              </ul>
            </div>
          ))}
        </div>
      )}
    </section>
  );
}
