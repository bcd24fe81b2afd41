/** How many more than the kernel X11 counts. */
export const X11_OFFSET = 8;

/** By which the kernel tells keys apart. */
const KEY_CODES: Record<string, number> = {
  Escape: 1,
  q: 16,
  w: 17,
  Return: 28,
  ctrl: 29,
  a: 30,
  s: 31,
  shift: 42,
  z: 44,
  x: 45,
  v: 47,
  space: 57,
  F8: 66,
  Home: 102,
};

/** Of a key or a chord in xdotool's names. */
export function keyCodesOf(name: string): number[] {
  return name.split('+').map((key) => {
    const code = KEY_CODES[key];
    if (code === undefined) throw new Error(`No code for the key ${key}`);
    return code;
  });
}
