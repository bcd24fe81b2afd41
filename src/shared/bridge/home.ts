import type { IpcResult } from '../ipcResult.ts';
import type { CalendarEvent } from './calendarRecords.ts';
import { request, signal } from './member.ts';

/** Where a dictation was transcribed. */
export type AnalyticsMode = 'local' | 'byok' | 'self_hosted' | 'unknown';

/** One dictation's counter. It never leaves this machine. */
export interface AnalyticsEventInput {
  /** The dictation's `client_transcription_id`; a second report updates the first. */
  eventId: string;
  wordCount: number;
  occurredAt: string;
  localDate: string;
  spokenDurationMs?: number | null;
  mode: AnalyticsMode;
  provider?: string | null;
  model?: string | null;
}

export interface AnalyticsDailyBucket {
  date: string;
  words: number;
  dictations: number;
  spokenDurationMs: number;
}

export interface AnalyticsSummary {
  totalWords: number;
  totalDictations: number;
  totalSpokenDurationMs: number;
  averageWpm: number | null;
  currentStreakDays: number;
  longestStreakDays: number;
  wpmCoveragePercent: number;
  daily: AnalyticsDailyBucket[];
}

export interface HomeDigestRequest {
  /** 0 is Sunday. */
  weekStartsOn?: number;
  notesLimit?: number;
}

export interface HomeDay {
  date: string;
  words: number;
  /** Counted dictations. */
  orvanes: number;
  spokenMs: number;
  /** The words of the dictations whose spoken time is known. */
  coveredWords: number;
  meetings: number;
  recordings: number;
  meetingMs: number;
}

export interface HomeTick {
  /** Null when the dictation was deleted: it still counts, but cannot be opened. */
  id: number | null;
  at: string;
  words: number;
  preview: string;
}

export interface HomeNote {
  id: number;
  title: string;
  noteType: 'meeting' | 'personal';
  createdAt: string | null;
  startedAt: string | null;
  durationMs: number;
  participantCount: number;
  attendees: Array<{ name: string | null; email: string | null }>;
  preview: string | null;
  previewSource: 'summary' | 'transcript' | null;
  chapters: number;
  actions: number;
  openActions: number;
  calendarEventId: string | null;
  folderId: number | null;
  spaceId: number | null;
}

export interface HomeDigest {
  generatedAt: string;
  today: string;
  weekStartsOn: number;
  /** The seven of this week. */
  days: HomeDay[];
  /** Today's dictations, oldest first. */
  ticks: HomeTick[];
  notes: HomeNote[];
  hasMoreNotes: boolean;
  todayNotes: HomeNote[];
  events: CalendarEvent[];
  hasAnyActivity: boolean;
}

export type InsightsRange = 'week' | 'month' | 'year';

export interface InsightsDigestRequest {
  range?: InsightsRange;
  weekStartsOn?: number;
}

interface MeetingShare {
  count: number;
  /** The user's part of the talking, from 0 to 1; null without such meetings. */
  youShare: number | null;
}

export interface InsightsDigest {
  range: InsightsRange;
  start: string;
  end: string;
  you: { words: number; seconds: number };
  dictation: { words: number; orvanes: number; spokenMs: number; coveredWords: number };
  days: Array<{ date: string; youWords: number; dictationWords: number }>;
  /** Talk seconds by weekday, Monday first, and hour. */
  rhythm: number[][];
  fillers: Array<{ phrase: string; count: number }>;
  people: Array<{ name: string | null; email: string | null; meetings: number; seconds: number }>;
  /** Names that the dictionary should learn. */
  newWords: Array<{ word: string; count: number; notes: number }>;
  /** Names that were misheard. */
  corrections: Array<{ heard: string; name: string; count: number }>;
  meetings: { count: number; seconds: number; oneOnOne: MeetingShare; group: MeetingShare };
}

export const homeMembers = {
  recordAnalyticsEvent: request<
    (event: AnalyticsEventInput) => { success: boolean; eventId?: string; ignored?: boolean }
  >({ channel: 'analytics-record-event' }),
  getAnalyticsSummary: request<() => AnalyticsSummary>({ channel: 'analytics-get-summary' }),
  onAnalyticsChanged: signal(),
  getHomeDigest: request<(options?: HomeDigestRequest) => HomeDigest>({ channel: 'home-get-digest' }),
  getInsightsDigest: request<(options?: InsightsDigestRequest) => InsightsDigest>({
    channel: 'insights-get-digest',
  }),
  openCalendarApp: request<() => IpcResult & { app?: 'fantastical' | 'calendar' }>({
    channel: 'home-open-calendar-app',
  }),
};
