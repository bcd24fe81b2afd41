import { useRef, useState } from 'react';

interface Form<Value> {
  serialize(value: Value): string;
  deserialize(stored: string): Value;
}

function load<Value>(key: string, fallback: Value, { serialize, deserialize }: Form<Value>): Value {
  try {
    const stored = localStorage.getItem(key);
    if (stored !== null) return deserialize(stored);
    localStorage.setItem(key, serialize(fallback));
  } catch (error) {
    console.error(`Could not read ${key}`, error);
  }
  return fallback;
}

/** A view's own small preference, kept in one entry. Other views and windows see a change when they are made anew. */
export function useLocalStorage<Value>(key: string, fallback: Value, options: Partial<Form<Value>> = {}) {
  const form: Form<Value> = { serialize: JSON.stringify, deserialize: JSON.parse, ...options };
  const [value, show] = useState(() => load(key, fallback, form));
  const latest = useRef(value);

  /** The value changes only once the storage has taken it. */
  function change(next: Value, store: () => void): void {
    try {
      store();
      latest.current = next;
      show(() => next);
    } catch (error) {
      console.error(`Could not store ${key}`, error);
    }
  }
  const set = (given: Value | ((current: Value) => Value)) => {
    const next = given instanceof Function ? given(latest.current) : given;
    change(next, () => localStorage.setItem(key, form.serialize(next)));
  };
  const remove = () => change(fallback, () => localStorage.removeItem(key));
  return [value, set, remove] as const;
}
