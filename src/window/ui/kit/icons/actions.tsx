/*
 * Builds icon components from SVG shapes as the module loads: createIcon takes a name and a
 * drawing, and puts the drawing on a field of 24 by 24. Shapes spread with SECOND only get a mark
 * for the second colour; their lines stay the same. The name has to be the export's own without
 * its Icon, in kebab case, since icons.test.tsx compares the two.
 */
import { createIcon, SECOND } from './createIcon.tsx';

/**
 * An open tray with its rim at y 15 and its floor at y 20, shared by the download and upload
 * icons. Both arrows run along x 12, its middle, and reach down to y 15 at most.
 */
const TRAY = 'M4 15v2.5A2.5 2.5 0 0 0 6.5 20h11a2.5 2.5 0 0 0 2.5-2.5V15';

/**
 * The box begins at y 9, just where the lid ends: 4 + 5.
 */
export const ArchiveBoxIcon = createIcon(
  'archive-box',
  <>
    <rect x="3" y="4" width="18" height="5" rx="1.5" />
    <path d="M5 9v8.5A2.5 2.5 0 0 0 7.5 20h9a2.5 2.5 0 0 0 2.5-2.5V9M10 13h4" />
  </>,
);
/**
 * The board's outline stops at 9,21 and at 20,9. That leaves the lower right corner open for the
 * pencil, which would otherwise cross it.
 */
export const ClipboardIcon = createIcon(
  'clipboard',
  <>
    <rect x="8" y="3" width="8" height="4" rx="1.5" />
    <path d="M8 5H6.5A2.5 2.5 0 0 0 4 7.5v11A2.5 2.5 0 0 0 6.5 21H9M16 5h1.5A2.5 2.5 0 0 1 20 7.5V9" />
    <path d="M8 12.5l1.8 1.8 3.2-3.8" />
    <path d="M13 21l.6-2.7 5.4-5.4a1.5 1.5 0 0 1 2.1 2.1l-5.4 5.4z" />
  </>,
);
/**
 * The sheet is open from 12,4 to 20,12, where the pen lies over its corner.
 */
export const ComposeIcon = createIcon(
  'compose',
  <>
    <path d="M12 4H6.5A2.5 2.5 0 0 0 4 6.5v11A2.5 2.5 0 0 0 6.5 20h11a2.5 2.5 0 0 0 2.5-2.5V12" {...SECOND} />
    <path d="M9 15l.8-3.4 8.1-8.1a1.84 1.84 0 0 1 2.6 2.6l-8.1 8.1z" />
  </>,
);
export const CustomizeIcon = createIcon(
  'customize',
  <>
    <path d="M3 8h8M17 8h4M3 16h4M13 16h8" {...SECOND} />
    <circle cx="14" cy="8" r="3" />
    <circle cx="10" cy="16" r="3" />
  </>,
);
/**
 * The two halves of the link are one shape, turned by 180 degrees about 12,12: the start at 11,6.5
 * becomes 13,17.5. A change to one half needs its mirror in the other.
 */
export const DisconnectIcon = createIcon(
  'disconnect',
  <>
    <path d="M11 6.5l1.8-1.7a4.5 4.5 0 0 1 6.4 6.4L17.5 13M13 17.5l-1.8 1.7a4.5 4.5 0 0 1-6.4-6.4L6.5 11" />
    <path d="M8 3v2M3 8h2M16 21v-2M21 16h-2" {...SECOND} />
  </>,
);
export const DownloadTrayIcon = createIcon(
  'download-tray',
  <>
    <path d="M12 3v11M7.5 9.5L12 14l4.5-4.5" />
    <path d={TRAY} {...SECOND} />
  </>,
);
export const EnterIcon = createIcon(
  'enter',
  <>
    <path d="M9 9l-5 5 5 5" />
    <path d="M4 14h11a5 5 0 0 0 5-5V4" {...SECOND} />
  </>,
);
export const FindIcon = createIcon(
  'find',
  <>
    <circle cx="11" cy="11" r="7" />
    <path d="M16 16l5 5" {...SECOND} />
  </>,
);
export const LinkIcon = createIcon(
  'link',
  <path d="M10 14a4.5 4.5 0 0 0 6.4 0l2.8-2.8a4.5 4.5 0 0 0-6.4-6.4L11.5 6.1M14 10a4.5 4.5 0 0 0-6.4 0l-2.8 2.8a4.5 4.5 0 0 0 6.4 6.4l1.3-1.3" />,
);
export const PencilIcon = createIcon(
  'pencil',
  <>
    <path d="M4 20l1-4.5L16.2 4.3a2.47 2.47 0 0 1 3.5 3.5L8.5 19z" />
    <path d="M13.5 7l3.5 3.5" {...SECOND} />
  </>,
);
export const PlayIcon = createIcon('play', <path d="M7 4.5v15L19.5 12z" />);
export const PreviewIcon = createIcon(
  'preview',
  <>
    <path d="M2.5 12C4.5 8 7.8 5.5 12 5.5s7.5 2.5 9.5 6.5c-2 4-5.3 6.5-9.5 6.5S4.5 16 2.5 12z" />
    <circle cx="12" cy="12" r="3" {...SECOND} />
  </>,
);
/**
 * The arrows are a half turn of each other too: the corner of one head is at 20,8.5, that of the
 * other at 4,15.5.
 */
export const RefreshArrowsIcon = createIcon(
  'refresh-arrows',
  <path d="M4.1 11A8 8 0 0 1 19.2 8.5M20 3.5v5h-5M19.9 13A8 8 0 0 1 4.8 15.5M4 20.5v-5h5" />,
);
export const SidebarIcon = createIcon(
  'sidebar',
  <>
    <rect x="3" y="4" width="18" height="16" rx="3" />
    <path d="M9 4v16" {...SECOND} />
  </>,
);
export const TestTubeIcon = createIcon(
  'test-tube',
  <>
    <path d="M8 3v14a4 4 0 0 0 8 0V3M6 3h12" />
    <path d="M8 9h3.5M8 14h3.5" {...SECOND} />
  </>,
);
export const TrashIcon = createIcon(
  'trash',
  <>
    <path d="M5.5 7l.8 11.2A2 2 0 0 0 8.3 20h7.4a2 2 0 0 0 2-1.8L18.5 7" />
    <path d="M3.5 7h17M9 7V5a1.5 1.5 0 0 1 1.5-1.5h3A1.5 1.5 0 0 1 15 5v2" {...SECOND} />
  </>,
);
/**
 * The box's rim breaks off at x 8 and x 16, so that the arrow's shaft at x 12 goes through the
 * gap.
 */
export const UnarchiveIcon = createIcon(
  'unarchive',
  <>
    <path d="M12 15V3M8 7l4-4 4 4" />
    <path
      d="M8 10H5.5A1.5 1.5 0 0 0 4 11.5v6A2.5 2.5 0 0 0 6.5 20h11a2.5 2.5 0 0 0 2.5-2.5v-6a1.5 1.5 0 0 0-1.5-1.5H16"
      {...SECOND}
    />
  </>,
);
export const UploadIcon = createIcon(
  'upload',
  <>
    <path d="M12 15V4M7.5 8.5L12 4l4.5 4.5" />
    <path d={TRAY} {...SECOND} />
  </>,
);
