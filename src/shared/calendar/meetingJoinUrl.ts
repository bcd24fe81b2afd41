import type { CalendarEvent } from '../bridge/calendarRecords.ts';
import { fieldsOf, parseJson, recordsOf, textOf } from '../looseJson.ts';

const isWebAddress = (link: string) => URL.canParse(link) && /^https?:$/.test(new URL(link).protocol);

/** Anybody can send an invitation, so a link that would open a file or another program is none. */
export function getMeetingJoinUrl(
  event: Pick<CalendarEvent, 'hangout_link' | 'conference_data'>,
): string | null {
  const videoLinks = recordsOf(fieldsOf(parseJson(event.conference_data ?? '')).entryPoints)
    .filter(({ entryPointType }) => entryPointType === 'video')
    .map(({ uri }) => uri);
  return [event.hangout_link, ...videoLinks].map((link) => textOf(link).trim()).find(isWebAddress) ?? null;
}

const MEETING_URL_RULES: ReadonlyArray<{ host: RegExp; path: RegExp }> = [
  { host: /(^|\.)zoom\.us$/, path: /^\/(j|w|my)\/[^/]/i },
  { host: /^meet\.google\.com$/, path: /^\/[^/]/ },
  { host: /^teams\.microsoft\.com$/, path: /^\/(l\/meetup-join|meet)\/[^/]/i },
  { host: /^teams\.live\.com$/, path: /^\/meet\/[^/]/i },
  { host: /(^|\.)webex\.com$/, path: /^\/[^/]/ },
  { host: /^chime\.aws$/, path: /^\/[^/]/ },
];

/** A link ends with none of the marks of the sentence around it. */
const LINK_IN_TEXT = /https?:\/\/[^\s<>"']*[^\s<>"'),.;:!?]/gi;

function isMeetingUrl(link: string): boolean {
  if (!URL.canParse(link)) return false;
  const { hostname, pathname } = new URL(link);
  return MEETING_URL_RULES.some(({ host, path }) => host.test(hostname) && path.test(pathname));
}

/** The first link to a known meeting service in an event's free texts. */
export const extractMeetingUrl = (candidates: readonly unknown[]): string | null =>
  candidates.flatMap((text) => textOf(text).match(LINK_IN_TEXT) ?? []).find(isMeetingUrl) ?? null;
