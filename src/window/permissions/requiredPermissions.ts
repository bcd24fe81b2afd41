/** Holds "true" once the user has gone on without allowing the application to type into others. */
export const ACCESSIBILITY_SKIPPED_KEY = 'accessibilitySkipped';

/** Accessibility is not among them: without it the text waits on the clipboard. */
export const areRequiredPermissionsMet = (micPermissionGranted: boolean): boolean => micPermissionGranted;

export const isAccessibilitySkipped = (): boolean =>
  localStorage.getItem(ACCESSIBILITY_SKIPPED_KEY) === 'true';
