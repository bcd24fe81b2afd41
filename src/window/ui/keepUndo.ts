/**
 * React writes each new value of a text area into its children as well. After that the browser takes back single letters,
 * not all that was typed in one go.
 */
export function keepUndo(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLTextAreaElement)) return;
    const sameAsValue = { get: () => target.value, set: () => undefined, configurable: true };
    Object.defineProperty(target, 'defaultValue', sameAsValue);
  });
}
