/*
 * Builds icons of objects such as files, calendars and devices through createIcon. The sheet of
 * paper and the calendar are shared drawings, with a small sign added on top where an icon needs
 * one. A sign has to fit the free space of its base, so moving a base means checking the icons
 * built on it.
 */
import { createIcon, SECOND, SOLID } from './createIcon.tsx';

/**
 * A sheet from x 5 to 19 with its upper right corner folded at 13,3 and 19,9. The signs of the
 * file icons stay below the fold, from about y 11 down.
 */
const PAGE = (
  <path d="M13 3H7.5A2.5 2.5 0 0 0 5 5.5v13A2.5 2.5 0 0 0 7.5 21h9a2.5 2.5 0 0 0 2.5-2.5V9zM13 3v6h6" />
);
/**
 * The line at y 10 parts the head from the days. What an icon adds belongs between it and the
 * lower edge at y 20, as the tick from y 12.9 to 16.9 does.
 */
const CALENDAR = (
  <>
    <rect x="4" y="5" width="16" height="15" rx="2.5" />
    <path d="M4 10h16M8.5 3v4M15.5 3v4" />
  </>
);

export const AlignLeftIcon = createIcon('align-left', <path d="M4 6h16M4 10h10M4 14h16M4 18h10" />);
/**
 * Three dots at x 7.5, 12 and 16.5. Each is made of two half circles, since a single arc back to
 * its own start would not be drawn.
 */
export const ApiKeyIcon = createIcon(
  'api-key',
  <>
    <rect x="2.5" y="6.5" width="19" height="11" rx="3" />
    <path
      d="M6 12a1.5 1.5 0 1 1 3 0 1.5 1.5 0 0 1-3 0M10.5 12a1.5 1.5 0 1 1 3 0 1.5 1.5 0 0 1-3 0M15 12a1.5 1.5 0 1 1 3 0 1.5 1.5 0 0 1-3 0"
      {...SOLID}
    />
  </>,
);
export const BoltIcon = createIcon('bolt', <path d="M13.5 3L5 13.5h6L10.5 21 19 10.5h-6z" />);
export const CalendarAvailabilityIcon = createIcon(
  'calendar-availability',
  <>
    {CALENDAR}
    <path d="M9 14.7l2.2 2.2 3.8-4" {...SECOND} />
  </>,
);
/**
 * The shared calendar is the whole drawing here, so it needs no fragment around it.
 */
export const CalendarPageIcon = createIcon('calendar-page', CALENDAR);
/**
 * This calendar is drawn anew and smaller, 14 wide instead of 16, to leave room for the edge of a
 * second one behind it at the lower right.
 */
export const CalendarSourcesIcon = createIcon(
  'calendar-sources',
  <>
    <path d="M5.5 5h9A2.5 2.5 0 0 1 17 7.5v6a2.5 2.5 0 0 1-2.5 2.5h-9A2.5 2.5 0 0 1 3 13.5v-6A2.5 2.5 0 0 1 5.5 5zM3 9.5h14M7 3v3.5M13 3v3.5" />
    <path d="M21 9v8a3 3 0 0 1-3 3H8" {...SECOND} />
  </>,
);
/**
 * Three pins a side, each 3 long, at 8.5, 12 and 15.5. They end on the edges of the body at 6 and
 * 18.
 */
export const ChipIcon = createIcon(
  'chip',
  <>
    <rect x="6" y="6" width="12" height="12" rx="2" />
    <path
      d="M8.5 3v3M12 3v3M15.5 3v3M8.5 18v3M12 18v3M15.5 18v3M3 8.5h3M3 12h3M3 15.5h3M18 8.5h3M18 12h3M18 15.5h3"
      {...SECOND}
    />
  </>,
);
export const CloudIcon = createIcon(
  'cloud',
  <path d="M7 19a4.5 4.5 0 0 1-.7-8.95A6 6 0 0 1 18 11a4 4 0 0 1-.5 8z" />,
);
export const ConsentIcon = createIcon(
  'consent',
  <>
    <circle cx="9" cy="7.5" r="3.5" />
    <path d="M3 20c.4-3.6 2.7-6 6-6s5.6 2.4 6 6" />
    <path d="M15.5 11.5l2 2 3.5-4" {...SECOND} />
  </>,
);
/**
 * The note's head reaches from x 8.8 to 12.6, so the stem at x 12 starts inside it and the two
 * join without a gap.
 */
export const FileAudioIcon = createIcon(
  'file-audio',
  <>
    {PAGE}
    <path d="M12 17v-4.5l2.5 1" {...SECOND} />
    <circle cx="10.7" cy="17" r="1.9" {...SOLID} />
  </>,
);
export const FileEditIcon = createIcon(
  'file-edit',
  <>
    {PAGE}
    <path d="M9 17.5l.5-2.2 3.6-3.6a1.2 1.2 0 0 1 1.7 1.7L11.2 17z" {...SECOND} />
  </>,
);
export const FilePlusIcon = createIcon(
  'file-plus',
  <>
    {PAGE}
    <path d="M12 12v6M9 15h6" {...SECOND} />
  </>,
);
export const FileTextIcon = createIcon(
  'file-text',
  <>
    {PAGE}
    <path d="M9 13h6M9 17h4" {...SECOND} />
  </>,
);
export const FolderIcon = createIcon(
  'folder',
  <path d="M3 7.5A2.5 2.5 0 0 1 5.5 5h3l3 3h7a2.5 2.5 0 0 1 2.5 2.5v6a2.5 2.5 0 0 1-2.5 2.5h-13A2.5 2.5 0 0 1 3 16.5z" />,
);
export const FolderOpenIcon = createIcon(
  'folder-open',
  <>
    <path d="M5 19h12.7a2 2 0 0 0 1.9-1.4L21.5 11H8a2 2 0 0 0-1.9 1.4L4.5 18" />
    <path d="M5 19a2 2 0 0 1-2-2V7.5A2.5 2.5 0 0 1 5.5 5h3l3 3h5A2.5 2.5 0 0 1 19 10.5V11" {...SECOND} />
  </>,
);
export const GlobeIcon = createIcon(
  'globe',
  <>
    <circle cx="12" cy="12" r="9" />
    <path d="M3 12h18M12 3c2.5 2.3 4 5.5 4 9s-1.5 6.7-4 9c-2.5-2.3-4-5.5-4-9s1.5-6.7 4-9z" {...SECOND} />
  </>,
);
/**
 * The shaft starts on the ring: 3.2 to the right and 3.2 up from its centre is a distance of about
 * 4.5, the radius.
 */
export const KeyIcon = createIcon(
  'key',
  <>
    <circle cx="8" cy="16" r="4.5" />
    <path d="M11.2 12.8L20 4M16 8l3 3" {...SECOND} />
  </>,
);
/**
 * The upper keys are lines of no length, which show only through their round or square ends. With
 * BLUNT they would vanish when the corners are square.
 */
export const KeyboardIcon = createIcon(
  'keyboard',
  <>
    <rect x="2" y="5" width="20" height="14" rx="2.5" />
    <path d="M6 9.5h0M10 9.5h0M14 9.5h0M18 9.5h0M8 14.5h8" {...SECOND} />
  </>,
);
/**
 * Only the top layer is a whole diamond. The two below show just their front edges, each 4.5
 * further down.
 */
export const KnowledgeSpaceIcon = createIcon(
  'knowledge-space',
  <>
    <path d="M12 3l9 4.5-9 4.5-9-4.5z" />
    <path d="M3 12l9 4.5 9-4.5M3 16.5L12 21l9-4.5" {...SECOND} />
  </>,
);
export const LanguagesIcon = createIcon(
  'languages',
  <>
    <path d="M11.5 21l4.5-10 4.5 10M13 17.8h6" />
    <path d="M2.5 6h11M8 3v3M4 15c3.5-1.7 6-4.8 6.8-9M5 9.5c1 2 2.6 3.6 4.7 4.7" {...SECOND} />
  </>,
);
export const LaptopIcon = createIcon(
  'laptop',
  <>
    <rect x="5" y="5" width="14" height="10" rx="2" />
    <path d="M2.5 19h19" {...SECOND} />
  </>,
);
export const LockIcon = createIcon(
  'lock',
  <>
    <rect x="5" y="11" width="14" height="10" rx="2.5" />
    <path d="M8 11V7a4 4 0 0 1 8 0v4" {...SECOND} />
  </>,
);
export const MailIcon = createIcon(
  'mail',
  <>
    <rect x="3" y="5" width="18" height="14" rx="2.5" />
    <path d="M4 8l8 5.5L20 8" {...SECOND} />
  </>,
);
/**
 * The holder is a half circle of radius 7 from y 11.5, so its lowest point is 18.5, where the
 * stand begins.
 */
export const MicrophoneIcon = createIcon(
  'microphone',
  <>
    <rect x="9" y="3" width="6" height="11" rx="3" />
    <path d="M5 11.5a7 7 0 0 0 14 0M12 18.5V21M9 21h6" {...SECOND} />
  </>,
);
export const MonitorIcon = createIcon(
  'monitor',
  <>
    <rect x="3" y="4" width="18" height="12" rx="2.5" />
    <path d="M12 16v4M8 20h8" {...SECOND} />
  </>,
);
/**
 * The lights are again lines of no length, at y 7 and y 17, halfway up each box: 3.5 + 3.5 and
 * 13.5 + 3.5.
 */
export const ServerIcon = createIcon(
  'server',
  <>
    <rect x="4" y="3.5" width="16" height="7" rx="2" />
    <rect x="4" y="13.5" width="16" height="7" rx="2" />
    <path d="M8 7h0M8 17h0" {...SECOND} />
  </>,
);
export const TerminalIcon = createIcon(
  'terminal',
  <>
    <rect x="3" y="4" width="18" height="16" rx="3" />
    <path d="M7.5 9l3 3-3 3M13 15h3.5" {...SECOND} />
  </>,
);
/**
 * The camera's front starts at x 15.5, the right edge of the body: 2.5 + 13.
 */
export const VideoIcon = createIcon(
  'video',
  <>
    <rect x="2.5" y="6" width="13" height="12" rx="2.5" />
    <path d="M15.5 10.5l6-3.5v10l-6-3.5" />
    <circle cx="6.5" cy="10" r="1.25" {...SOLID} />
  </>,
);
/**
 * The bars differ in length, but all have their middle at y 12: the longest runs from 3.5 to 20.5.
 */
export const WaveformIcon = createIcon('waveform', <path d="M4 10v4M8 6v12M12 9v6M16 3.5v17M20 9.5v5" />);
export const TagIcon = createIcon(
  'tag',
  <>
    <path d="M3.5 5.5a2 2 0 0 1 2-2h6l8.4 8.4a2 2 0 0 1 0 2.8l-5.2 5.2a2 2 0 0 1-2.8 0l-8.4-8.4z" />
    <path d="M8.2 8.2h.1" {...SECOND} />
  </>,
);
