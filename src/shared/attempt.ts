/** What `look` finds, or `otherwise` where it throws: for facts whose absence is an answer too. */
export function attempt<Value>(look: () => Value, otherwise: Value): Value {
  try {
    return look();
  } catch {
    return otherwise;
  }
}
