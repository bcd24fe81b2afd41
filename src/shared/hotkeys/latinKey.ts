interface Press {
  readonly key: string;
  readonly code?: string;
  readonly shiftKey?: boolean;
}

/**
 * The key by which a shortcut knows it. A layout like the Arabic or the Russian one has no Latin letters: there it is what
 * an English keyboard has in the same place. The shell's pages get this function as its source, and nothing around it.
 */
export function latinKey({ key, code = '', shiftKey = false }: Press): string {
  const isLatin = key < '\u0250';
  if (isLatin || !/^(Key.|Comma)$/.test(code)) return key;
  if (code === 'Comma') return ',';
  const letter = code.slice(-1);
  return shiftKey ? letter : letter.toLowerCase();
}
