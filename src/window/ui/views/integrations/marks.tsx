// Signs of our own for what can be connected.
import { CalendarPageIcon, CalendarSourcesIcon } from '../../kit/icons/index.ts';

/**
 * Shares its page icon with the Microsoft mark; only the colour tells them apart.
 */
export const GoogleCalendarMark = () => <CalendarPageIcon size={18} className="text-(--color-speaker-2)" />;

export const MicrosoftCalendarMark = () => (
  <CalendarPageIcon size={18} className="text-(--color-speaker-1)" />
);

export const AppleCalendarMark = () => <CalendarSourcesIcon size={18} className="text-accent" />;

/**
 * Hidden from screen readers, as the title beside it names the row. The black and white are fixed
 * and do not follow the theme.
 */
export const MacWhisperMark = () => (
  <svg aria-hidden="true" viewBox="0 0 24 24" width="22">
    <rect width="24" height="24" rx="6" fill="black" />
    <path
      d="M6 10.5v3M9 8v8M12 6v12M15 8v8M18 10.5v3"
      stroke="white"
      strokeWidth="1.5"
      strokeLinecap="round"
    />
  </svg>
);
