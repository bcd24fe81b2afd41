import { open } from 'node:fs/promises';

/** Its words stand at the beginning of the file, of which they are the smallest part. */
const READ_BYTES = 2 << 20;
/** The mark of the format and eleven numbers, the last but one of which tells how many filters of what size follow. */
const HEADER_BYTES = 4 + 11 * 4;

/**
 * The words that a speech model writes in one piece. It has read them so often that nobody has to teach it "cook" or
 * "Thursday". What is among them in small letters is an ordinary word, though somebody may be called by it.
 */
function readWords(file: Buffer): ReadonlySet<string> {
  const words = new Set<string>();
  const filters = file.readInt32LE(HEADER_BYTES) * file.readInt32LE(HEADER_BYTES + 4);
  let at = HEADER_BYTES + 8 + filters * 4;
  const count = file.readInt32LE(at);
  at += 4;
  for (let index = 0; index < count; index++) {
    const end = at + 4 + file.readUInt32LE(at);
    const piece = file.toString('utf8', at + 4, end);
    if (/^ \p{L}+$/u.test(piece)) words.add(piece.slice(1));
    at = end;
  }
  return words;
}

const known = new Map<string, Promise<ReadonlySet<string>>>();

async function read(modelPath: string): Promise<ReadonlySet<string>> {
  const file = await open(modelPath);
  try {
    const { buffer } = await file.read(Buffer.alloc(READ_BYTES), 0, READ_BYTES, 0);
    return readWords(buffer);
  } finally {
    await file.close();
  }
}

/** Read once for each model. None for a file of another kind. */
export function knownWordsOf(modelPath: string): Promise<ReadonlySet<string>> {
  const words = known.get(modelPath) ?? read(modelPath).catch(() => new Set<string>());
  known.set(modelPath, words);
  return words;
}
