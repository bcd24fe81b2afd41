// Small choices of the user that stores keep in the page's storage. Where that fails, they last for this run.

export function readPreference(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function readFlag(key: string, fallback = false): boolean {
  const stored = readPreference(key);
  return stored === null ? fallback : stored === 'true';
}

export function writePreference(key: string, value: string | number | boolean): void {
  try {
    localStorage.setItem(key, String(value));
  } catch (error) {
    console.error(`Could not store ${key}`, error);
  }
}

export function removePreference(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch (error) {
    console.error(`Could not remove ${key}`, error);
  }
}
