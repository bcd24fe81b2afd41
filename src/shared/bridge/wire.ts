// Windows and the service exchange texts. Plain JSON loses bytes, `undefined` in lists and non-finite numbers,
// so these travel as texts that begin with a mark.

/** Each side's own fast base64. */
export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

interface Wire {
  toText(value: unknown): string;
  fromText(text: string): unknown;
}

const mark = '\u007f';
const bytesMark = `${mark}b`;
const numberMark = `${mark}n`;
const textMark = `${mark}t`;
const nothingMark = `${mark}u`;

function bytesOf(value: object): Uint8Array | null {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null;
}

export function createWire(base64: Base64): Wire {
  function mapEntries(record: Record<string, unknown>): Record<string, unknown> {
    let copy: Record<string, unknown> | null = null;
    for (const key of Object.keys(record)) {
      const value = record[key];
      if (value === undefined) continue;
      const packed = pack(value);
      if (packed === value) continue;
      copy ??= { ...record };
      copy[key] = packed;
    }
    return copy ?? record;
  }

  function pack(value: unknown): unknown {
    if (typeof value === 'string') return value.startsWith(mark) ? textMark + value : value;
    if (typeof value === 'number') return Number.isFinite(value) ? value : numberMark + value;
    if (value === undefined) return nothingMark;
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(pack);
    const bytes = bytesOf(value);
    if (bytes) return bytesMark + base64.encode(bytes);
    return 'toJSON' in value ? value : mapEntries(value as Record<string, unknown>);
  }

  function unpackText(text: string): unknown {
    if (!text.startsWith(mark)) return text;
    const rest = text.slice(bytesMark.length);
    switch (text.slice(0, bytesMark.length)) {
      case bytesMark:
        return base64.decode(rest);
      case numberMark:
        return Number(rest);
      case nothingMark:
        return undefined;
      default:
        return rest;
    }
  }

  function unpack(value: unknown): unknown {
    if (typeof value === 'string') return unpackText(value);
    if (typeof value !== 'object' || value === null) return value;
    const container = value as Record<string, unknown>;
    for (const key of Object.keys(container)) container[key] = unpack(container[key]);
    return container;
  }

  return {
    toText: (value) => JSON.stringify(pack(value)),
    fromText(text) {
      const value: unknown = JSON.parse(text);
      return text.includes(mark) ? unpack(value) : value;
    },
  };
}
