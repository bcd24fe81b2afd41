/**
 * Tells whether an event's target is editable content, a textarea or an input of whatever type.
 */
export const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
