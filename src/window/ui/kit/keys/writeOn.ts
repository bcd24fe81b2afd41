/** Gives a field the focus at the end of its text. By itself a browser begins before it. */
export function writeOn(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}
