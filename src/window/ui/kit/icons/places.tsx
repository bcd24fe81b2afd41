/*
 * Builds more icon components through createIcon, with the same field and the same rule for names
 * as the other drawings. SECOND marks the shapes for the second colour, SOLID fills small dots and
 * takes their outline away, and BLUNT keeps line ends flat when the corners are square.
 */
import { BLUNT, createIcon, SECOND, SOLID } from './createIcon.tsx';

/**
 * An arc from 3,20 over 9,14 to 15,20. The head above it ends at y 11, so at the usual line width
 * of 2 one unit stays clear between them.
 */
const SHOULDERS = 'M3 20c.4-3.6 2.7-6 6-6s5.6 2.4 6 6';

/**
 * The bars stand on y 20. Square ends would push each one out by half the line width, which is 1
 * unit at a width of 2; BLUNT prevents that.
 */
export const BarChartIcon = createIcon('bar-chart', <path d="M5 20v-6M12 20V4M19 20V9" {...BLUNT} />);
export const BookIcon = createIcon(
  'book',
  <>
    <path d="M12 7c-1.7-1.7-4.5-2.5-9-2.5V18c4.5 0 7.3.8 9 2.5 1.7-1.7 4.5-2.5 9-2.5V4.5c-4.5 0-7.3.8-9 2.5z" />
    <path d="M12 7v13.5" {...SECOND} />
  </>,
);
export const BugIcon = createIcon(
  'bug',
  <>
    <path d="M8 9.5h8v6a4 4 0 0 1-8 0zM9 9.5V8a3 3 0 0 1 6 0v1.5" />
    <path d="M8 13H3.5M16 13h4.5M8 9.5L4.5 7M16 9.5L19.5 7M8.5 17l-4 3M15.5 17l4 3" {...SECOND} />
  </>,
);
export const ChatIcon = createIcon(
  'chat',
  <path d="M12 4c5.2 0 9 3.3 9 7.5S17.2 19 12 19c-1.1 0-2.2-.2-3.2-.5L4 20.5l1.2-4A7 7 0 0 1 3 11.5C3 7.3 6.8 4 12 4z" />,
);
export const GearIcon = createIcon(
  'gear',
  <>
    <path d="M10.2 5.2l.3-2.6h3l.3 2.6a7 7 0 0 1 1.7.7l2.1-1.6 2.1 2.1-1.6 2.1a7 7 0 0 1 .7 1.7l2.6.3v3l-2.6.3a7 7 0 0 1-.7 1.7l1.6 2.1-2.1 2.1-2.1-1.6a7 7 0 0 1-1.7.7l-.3 2.6h-3l-.3-2.6a7 7 0 0 1-1.7-.7l-2.1 1.6-2.1-2.1 1.6-2.1a7 7 0 0 1-.7-1.7l-2.6-.3v-3l2.6-.3a7 7 0 0 1 .7-1.7L4.3 6.4l2.1-2.1 2.1 1.6a7 7 0 0 1 1.7-.7z" />
    <circle cx="12" cy="12" r="2.5" {...SECOND} />
  </>,
);
/**
 * The corner radius of 3.5 is half the height of 7, which makes the ends of both switches half
 * circles. The knobs sit at 6.5,7.5 and 17.5,17.5, one to the left and one to the right, and each
 * takes two arcs, because an arc that ends where it starts draws nothing.
 */
export const GeneralSettingsIcon = createIcon(
  'general-settings',
  <>
    <rect x="3" y="4" width="18" height="7" rx="3.5" />
    <rect x="3" y="14" width="18" height="7" rx="3.5" />
    <path
      d="M5 7.5a1.5 1.5 0 1 1 3 0 1.5 1.5 0 0 1-3 0M16 17.5a1.5 1.5 0 1 1 3 0 1.5 1.5 0 0 1-3 0"
      {...SOLID}
    />
  </>,
);
/**
 * The dot is SOLID: with the group's outline, its radius of 1.25 would grow to 2.25 and nearly
 * close the gap under the hook.
 */
export const HelpIcon = createIcon(
  'help',
  <>
    <circle cx="12" cy="12" r="9" />
    <path d="M9.5 9.5a2.5 2.5 0 1 1 3.8 2.1c-.8.5-1.3 1-1.3 1.9" />
    <circle cx="12" cy="16.8" r="1.25" {...SOLID} />
  </>,
);
export const HomeIcon = createIcon(
  'home',
  <>
    <path d="M4 10.5L12 4l8 6.5v7a2.5 2.5 0 0 1-2.5 2.5h-11A2.5 2.5 0 0 1 4 17.5z" />
    <path d="M9.5 20v-6h5v6" {...SECOND} />
  </>,
);
/**
 * The pins end at y 8 on the plug's top edge, and the cable starts at y 17, its lowest point: 8 +
 * 3 + 6.
 */
export const IntegrationsIcon = createIcon(
  'integrations',
  <>
    <path d="M6 8h12v3a6 6 0 0 1-12 0z" />
    <path d="M9 3v5M15 3v5M12 17v4" {...SECOND} />
  </>,
);
export const NotebookIcon = createIcon(
  'notebook',
  <>
    <rect x="5" y="3" width="15" height="18" rx="2.5" />
    <path d="M15 3v18M3 8h4M3 12h4M3 16h4" {...SECOND} />
  </>,
);
export const PrivacyIcon = createIcon(
  'privacy',
  <path d="M12 3L5 5.5V11c0 4.5 2.7 8 7 10 4.3-2 7-5.5 7-10V5.5z" />,
);
export const UserIcon = createIcon(
  'user',
  <>
    <circle cx="12" cy="8" r="4" />
    <path d="M4.5 20.5c.5-4.1 3.3-6.5 7.5-6.5s7 2.4 7.5 6.5" {...SECOND} />
  </>,
);
/**
 * Only the right-hand side of the second person is drawn, so that no line runs through the first.
 */
export const UsersIcon = createIcon(
  'users',
  <>
    <circle cx="9" cy="7.5" r="3.5" />
    <path d={SHOULDERS} />
    <path d="M15.5 4.3a3.5 3.5 0 0 1 0 6.4M18 14.6c1.7.9 2.8 2.8 3 5.4" {...SECOND} />
  </>,
);
export const WrenchIcon = createIcon(
  'wrench',
  <path d="M20.7 7.4a5.6 5.6 0 0 1-7.6 6.2l-6 6a1.9 1.9 0 0 1-2.7-2.7l6-6a5.6 5.6 0 0 1 6.2-7.6l-3.2 3.2.6 3.5 3.5.6z" />,
);
