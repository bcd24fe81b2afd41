/** What opens above a page, and has the keys while the focus is in it. */
export const LAYER = '.kit-dialog, [role="dialog"], [role="menu"], [role="listbox"]';
