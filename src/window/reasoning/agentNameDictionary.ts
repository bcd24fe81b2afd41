/** A change, never a whole list: a list would wipe out words that another window has just added. */
export function agentNameDictionaryChanges(dictionary: readonly string[], newName: string, oldName: string) {
  const keyOf = (word: string) => word.trim().toLowerCase();
  const stored = (name: string) => dictionary.find((word) => keyOf(name) && keyOf(word) === keyOf(name));
  const storedOld = keyOf(oldName) === keyOf(newName) ? undefined : stored(oldName);
  return {
    add: newName.trim() && !stored(newName) ? [newName.trim()] : [],
    remove: storedOld ? [storedOld] : [],
  };
}
