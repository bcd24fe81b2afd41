/*
 * Walks the key/value section at the start of a GGUF file and keeps the few facts that size the
 * memory of a context. readGgufMetadataFromFile lends an open file to readGgufMetadata as a
 * function that reads at an offset, and a cursor moves through the entries with it. The cursor's
 * position is shared by the read functions, so they must consume fields in file order, and
 * unwanted values are passed over by moving it. A parse error anywhere ends as null.
 */
import { closeSync, openSync, readSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';

/**
 * The bytes "GGUF" read as a little-endian 32-bit number: 0x47, 0x47, 0x55, 0x46.
 */
const GGUF_MAGIC = 0x46554747;
/** The first version had shorter lengths. */
const MIN_SUPPORTED_VERSION = 2;
const MAX_SUPPORTED_VERSION = 3;
const READ_CHUNK_BYTES = 1 << 20;
// A real header has about 10 MiB. The limits keep a corrupt file from steering the reader.
const MAX_METADATA_BYTES = 64 << 20;
const MAX_KV_COUNT = 4096;
/**
 * A longer numeric array is skipped even under a wanted key, so its value stays undefined.
 */
const MAX_CAPTURED_ARRAY_LENGTH = 1024;

const TYPE = {
  UINT8: 0,
  INT8: 1,
  UINT16: 2,
  INT16: 3,
  UINT32: 4,
  INT32: 5,
  FLOAT32: 6,
  BOOL: 7,
  STRING: 8,
  ARRAY: 9,
  UINT64: 10,
  INT64: 11,
  FLOAT64: 12,
};
/**
 * STRING and ARRAY have no fixed width and no entry here. readNumbers therefore throws on an array
 * of arrays, which makes the whole header unreadable.
 */
const NUMBERS: Readonly<Record<number, readonly [width: number, read: (bytes: Buffer) => number | bigint]>> =
  {
    [TYPE.UINT8]: [1, (bytes) => bytes.readUInt8()],
    [TYPE.INT8]: [1, (bytes) => bytes.readInt8()],
    [TYPE.UINT16]: [2, (bytes) => bytes.readUInt16LE()],
    [TYPE.INT16]: [2, (bytes) => bytes.readInt16LE()],
    [TYPE.UINT32]: [4, (bytes) => bytes.readUInt32LE()],
    [TYPE.INT32]: [4, (bytes) => bytes.readInt32LE()],
    [TYPE.FLOAT32]: [4, (bytes) => bytes.readFloatLE()],
    [TYPE.BOOL]: [1, (bytes) => bytes.readUInt8()],
    [TYPE.UINT64]: [8, (bytes) => bytes.readBigUInt64LE()],
    [TYPE.INT64]: [8, (bytes) => bytes.readBigInt64LE()],
    [TYPE.FLOAT64]: [8, (bytes) => bytes.readDoubleLE()],
  };

const ARCHITECTURE = 'general.architecture';
const SUFFIXES = {
  blockCount: '.block_count',
  contextLength: '.context_length',
  embeddingLength: '.embedding_length',
  headCount: '.attention.head_count',
  headCountKv: '.attention.head_count_kv',
  keyLength: '.attention.key_length',
  valueLength: '.attention.value_length',
};

/** What decides how much memory a token of context costs. */
export interface GgufMetadata {
  architecture: string;
  blockCount?: number | undefined;
  contextLength?: number | undefined;
  embeddingLength?: number | undefined;
  headCount?: number | undefined;
  /** Some models have one for each layer. */
  headCountKv?: number | number[] | undefined;
  keyLength?: number | undefined;
  valueLength?: number | undefined;
  hasRecurrentState: boolean;
}

/** Answers fewer bytes at the end of the file. */
type ReadBytes = (offset: number, length: number) => Buffer;
type Value = string | number | number[] | undefined;

class HeaderCursor {
  readonly #read: ReadBytes;
  #position = 0;
  #chunk: Buffer = Buffer.alloc(0);
  #chunkStart = 0;

  constructor(read: ReadBytes) {
    this.#read = read;
  }

  /**
   * Serves small reads from one buffered chunk. A value that crosses the chunk's end causes a new
   * read from the value's own start, so the slice is in one piece: 8 bytes at 1,048,572 end past a
   * first chunk of 1,048,576, and the next chunk starts at 1,048,572. The position only grows, so
   * a value never starts before the chunk.
   */
  take(length: number): Buffer {
    const start = this.#position;
    this.skip(length);
    if (this.#position > this.#chunkStart + this.#chunk.length) {
      this.#chunk = this.#read(start, Math.max(length, READ_CHUNK_BYTES));
      this.#chunkStart = start;
      if (this.#chunk.length < length) throw new Error('unexpected end of gguf header');
    }
    return this.#chunk.subarray(start - this.#chunkStart, this.#position - this.#chunkStart);
  }

  /**
   * Moves without reading. take comes through here before it reads, so a corrupt length hits the
   * limit before a buffer of that size is asked for. The undefined it returns stands for a value
   * that was not kept.
   */
  skip(length: number): undefined {
    this.#position += length;
    if (this.#position > MAX_METADATA_BYTES) throw new Error('gguf metadata section is implausibly large');
  }

  uint32(): number {
    return this.take(4).readUInt32LE();
  }

  count(): number {
    const count = Number(this.take(8).readBigUInt64LE());
    // Beyond 2^53 - 1 a number no longer holds each integer exactly, and positions added from it
    // would drift.
    if (!Number.isSafeInteger(count)) throw new Error('gguf count is implausibly large');
    return count;
  }

  text(): string {
    return this.take(this.count()).toString();
  }
}

function readNumbers(cursor: HeaderCursor, type: number, count: number, keep: boolean): number[] | undefined {
  const format = NUMBERS[type];
  if (!format) throw new Error(`unsupported gguf value type ${type}`);
  const [width, read] = format;
  return keep
    ? Array.from({ length: count }, () => Number(read(cursor.take(width))))
    : cursor.skip(count * width);
}

function readValue(cursor: HeaderCursor, keep: boolean): Value {
  const type = cursor.uint32();
  // The inner call consumes the 8-byte length first, then the outer one skips the text itself.
  if (type === TYPE.STRING) return keep ? cursor.text() : cursor.skip(cursor.count());
  if (type !== TYPE.ARRAY) return readNumbers(cursor, type, 1, keep)?.[0];
  const itemType = cursor.uint32();
  const count = cursor.count();
  if (itemType !== TYPE.STRING)
    return readNumbers(cursor, itemType, count, keep && count <= MAX_CAPTURED_ARRAY_LENGTH);
  // Strings differ in length, so a vocabulary has to be walked item by item, where numbers are
  // skipped in one step.
  for (let item = 0; item < count; item++) cursor.skip(cursor.count());
  return undefined;
}

function readEntries(cursor: HeaderCursor): Map<string, Value> {
  if (cursor.uint32() !== GGUF_MAGIC) throw new Error('not gguf');
  const version = cursor.uint32();
  if (version < MIN_SUPPORTED_VERSION || version > MAX_SUPPORTED_VERSION) throw new Error('unsupported gguf');
  // The number of tensors comes before the number of entries. It is not used, but its 8 bytes must
  // be consumed.
  cursor.count();
  const count = cursor.count();
  if (count > MAX_KV_COUNT) throw new Error('gguf has implausibly many entries');
  const entries = new Map<string, Value>();
  for (let entry = 0; entry < count; entry++) {
    const key = cursor.text();
    // The architecture may be named after the keys that carry it as a prefix, so here only the
    // ending is matched. readGgufMetadata looks up the full key later.
    const keep = key === ARCHITECTURE || Object.values(SUFFIXES).some((suffix) => key.endsWith(suffix));
    // Skipped keys are stored too, with undefined, because the search for recurrent state goes by
    // key names. A repeated key whose value was skipped keeps its earlier value.
    entries.set(key, readValue(cursor, keep) ?? entries.get(key));
  }
  return entries;
}

/** Null for whatever cannot be read. That never means that the model is cheap. */
export function readGgufMetadata(read: ReadBytes): GgufMetadata | null {
  const entries = attempt(() => readEntries(new HeaderCursor(read)), null);
  const architecture = entries?.get(ARCHITECTURE);
  if (!entries || typeof architecture !== 'string' || !architecture) return null;
  const numberOf = (suffix: string) => {
    const value = entries.get(architecture + suffix);
    return typeof value === 'number' ? value : undefined;
  };
  // numberOf answers undefined for an array, so counts given for each layer are fetched apart and
  // then laid over that undefined.
  const perLayer = entries.get(architecture + SUFFIXES.headCountKv);
  return {
    architecture,
    ...Object.fromEntries(Object.entries(SUFFIXES).map(([field, suffix]) => [field, numberOf(suffix)])),
    ...(Array.isArray(perLayer) && { headCountKv: perLayer }),
    hasRecurrentState: [...entries.keys()].some((key) => key.includes('.ssm.')),
  };
}

export function readGgufMetadataFromFile(path: string): GgufMetadata | null {
  const file = attempt(() => openSync(path, 'r'), null);
  if (file === null) return null;
  // The buffer is not zeroed, so it is cut to the bytes really read. Near the end of the file that
  // is fewer than asked, and the cursor throws only if its value does not fit.
  const metadata = readGgufMetadata((offset, length) => {
    const bytes = Buffer.allocUnsafe(length);
    return bytes.subarray(0, readSync(file, bytes, 0, length, offset));
  });
  // Reached after a failed read as well, since readGgufMetadata turns that into null.
  attempt(() => closeSync(file), undefined);
  return metadata;
}
