const CHUNK_SIZE = 5;
const CHUNK_OVERLAP = 2;
const CHUNK_LENGTH = 1500;

interface Message {
  role: string;
  content: string;
}

/** The texts that stand for a chat: overlapping runs of its messages, each under the title. */
export function chunkConversation(title: string, messages: readonly Message[]): string[] {
  const lines = messages
    .filter(({ role }) => role !== 'system')
    .map(({ role, content }) => `${role}: ${content}`);
  const textOf = (run: string[]) => [title, ...run].join('\n').slice(0, CHUNK_LENGTH);
  if (lines.length <= CHUNK_SIZE) return lines.length > 0 ? [textOf(lines)] : [];
  const chunks: string[] = [];
  for (let start = 0; start < lines.length - 1; start += CHUNK_SIZE - CHUNK_OVERLAP) {
    chunks.push(textOf(lines.slice(start, start + CHUNK_SIZE)));
  }
  return chunks;
}
