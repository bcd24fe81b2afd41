/** Which way the page reads. The kit's menus and tabs ask for it, because their arrow keys follow it. */
export const pageDirection = (): 'ltr' | 'rtl' => (document.documentElement.dir === 'rtl' ? 'rtl' : 'ltr');
