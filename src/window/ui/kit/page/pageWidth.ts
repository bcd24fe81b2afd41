/** The class names that give every page of the main window the same column. */
export const PAGE_COLUMN = 'mx-auto w-full max-w-5xl';
export const PAGE_PADDING = 'px-8 pt-11 pb-12 lg:px-14';
