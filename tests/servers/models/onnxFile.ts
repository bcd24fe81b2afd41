// Writes the few kinds of record that a small hand-set network needs, in the ONNX file format.

export const FLOAT = 1;
export const INT32 = 6;
export const INT64 = 7;

/** A name stands for a size that varies. */
type Dimension = number | string;

/**
 * Seven bits to a byte, lowest first, with the high bit set on all but the last: 300 becomes 172,
 * 2. A negative number is taken as 64 unsigned bits, so -1 takes ten bytes. A fraction makes
 * `BigInt` throw.
 */
function varint(value: number): Buffer {
  const bytes: number[] = [];
  let rest = BigInt.asUintN(64, BigInt(value));
  for (; rest > 127n; rest >>= 7n) bytes.push(Number(rest & 127n) | 128);
  return Buffer.from([...bytes, Number(rest)]);
}

/**
 * The low three bits of a key tell how the value is written: 0 for a varint here, 2 for a length
 * and that many bytes in `record`.
 */
const number = (field: number, value: number) => Buffer.concat([varint(field << 3), varint(value)]);

function record(field: number, ...parts: Array<Uint8Array | string>): Buffer {
  const content = Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)));
  return Buffer.concat([varint((field << 3) | 2), varint(content.length), content]);
}

/**
 * Inputs and outputs are described alike and differ only in the field of the graph that holds
 * them. An undefined `type` falls back to `FLOAT`.
 */
const port =
  (field: number) =>
  (name: string, dimensions: readonly Dimension[], type: number = FLOAT) => {
    const sizes = dimensions.map((size) =>
      record(1, typeof size === 'string' ? record(2, size) : number(1, size)),
    );
    return record(field, record(1, name), record(2, record(1, number(1, type), record(2, ...sizes))));
  };
export const input = port(11);
export const output = port(12);

export function constant(
  name: string,
  dimensions: readonly number[],
  values: readonly number[],
  type = FLOAT,
): Buffer {
  // Whole numbers of 64 bits for `INT64`, single precision for anything else, so `type` has to be
  // `INT64` or `FLOAT`.
  const { buffer } = type === INT64 ? BigInt64Array.from(values, BigInt) : Float32Array.from(values);
  const sizes = dimensions.map((size) => number(1, size));
  return record(5, ...sizes, number(2, type), record(8, name), record(9, new Uint8Array(buffer)));
}

/** A constant of two dimensions, each value told by its place. */
export const table = (
  name: string,
  rows: number,
  columns: number,
  at: (row: number, column: number) => number,
) =>
  constant(
    name,
    [rows, columns],
    Array.from({ length: rows * columns }, (_, index) => at(Math.floor(index / columns), index % columns)),
  );

/**
 * One node of the graph, with one result. Other steps refer to that result by its name, so names
 * must be unique within a network.
 */
export function step(
  operation: string,
  inputs: readonly string[],
  result: string,
  attributes: Record<string, number | readonly number[]> = {},
): Buffer {
  // Attributes can only be whole numbers or lists of them, and each form has its own field and
  // type.
  const settings = Object.entries(attributes).map(([name, value]) =>
    typeof value === 'number'
      ? record(5, record(1, name), number(3, value), number(20, 2))
      : record(5, record(1, name), ...value.map((one) => number(8, one)), number(20, 7)),
  );
  return record(
    1,
    ...inputs.map((name) => record(1, name)),
    record(2, result),
    record(4, operation),
    ...settings,
  );
}

/**
 * The parts of `graph` carry their own field numbers, so inputs, constants and steps may be mixed.
 * The steps themselves must stand in order, each after those whose results it reads.
 */
export function onnxFile(facts: Record<string, string | number>, graph: readonly Buffer[]): Buffer {
  return Buffer.concat([
    number(1, 8),
    record(7, record(2, 'graph'), ...graph),
    record(8, record(1, ''), number(2, 13)),
    ...Object.entries(facts).map(([key, value]) => record(14, record(1, key), record(2, String(value)))),
  ]);
}
