/** Where the pill rests on its display: the user's choice in the settings. */
export type PillStartPosition = 'bottom-right' | 'bottom-left' | 'center';

/** The side of its display on which a pill sits; its animations start there. */
export type HorizontalDirection = 'left' | 'right';
