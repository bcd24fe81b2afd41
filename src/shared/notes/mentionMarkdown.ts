// A note keeps a mention as an ordinary link, so that every reader of Markdown shows the person's name.
import { attempt } from '../attempt.ts';

export interface MentionPerson {
  name: string;
  email: string | null;
}

export const MENTION_HREF_PREFIX = 'mention:';

const TASK_WITH_OWNER = /^(\s*[-*]\s*\[[ xX]\]\s+\S.*?\s+[—–-]\s+)(\S.*?)\s*$/;
const BETWEEN_OWNERS = /\s*(?:[,&/]|(?<![\p{L}\p{N}])and(?![\p{L}\p{N}]))\s*/iu;

const labelOf = (name: string) => name.replace(/[[\]\s]+/g, ' ').trim();

export function buildMentionMarkdown({ name, email }: MentionPerson): string {
  const label = labelOf(name);
  const id = encodeURIComponent((email || label).toWellFormed())
    .replaceAll('(', '%28')
    .replaceAll(')', '%29');
  return `[@${label}](${MENTION_HREF_PREFIX}${id})`;
}

/** For readers outside of the application, where such a link leads nowhere. */
export const withoutMentionLinks = (markdown: string): string =>
  markdown.replace(/\[(@[^\]\n]*)\]\(mention:[^)\s]*\)/g, '$1');

/** Null also for a person who was mentioned without an address. */
export function parseMentionEmail(href: string | null | undefined): string | null {
  if (!href?.startsWith(MENTION_HREF_PREFIX)) return null;
  const id = attempt(() => decodeURIComponent(href.slice(MENTION_HREF_PREFIX.length)), '');
  return id.includes('@') ? id : null;
}

/** By full name, and by first name where only one person has it; all in lower case. */
function indexByName(people: readonly MentionPerson[]): Map<string, MentionPerson> {
  const byFullName = new Map<string, MentionPerson>();
  for (const person of people) {
    const name = labelOf(person.name).toLowerCase();
    if (name && !byFullName.has(name)) byFullName.set(name, person);
  }
  const byFirstName = [...byFullName].map(([name, person]) => [name.split(' ')[0] ?? '', person] as const);
  const isUnique = (first: string) => byFirstName.filter(([other]) => other === first).length === 1;
  return new Map([...byFirstName.filter(([first]) => isUnique(first)), ...byFullName]);
}

function tagLine(line: string, known: ReadonlyMap<string, MentionPerson>): string {
  const [, task, ownerText] = TASK_WITH_OWNER.exec(line) ?? [];
  if (!task || !ownerText || line.includes(MENTION_HREF_PREFIX)) return line;
  const owners = ownerText
    .split(BETWEEN_OWNERS)
    .filter(Boolean)
    .map((name) => known.get(name.replace(/^@|[.:]$/g, '').toLowerCase()));
  if (owners.length === 0 || !owners.every((owner) => owner !== undefined)) return line;
  return task + owners.map(buildMentionMarkdown).join(', ');
}

/** Turns the owners of "- [ ] Task — Owner" into mentions: all of a line's, or none. */
export function tagActionItemOwners(markdown: string, people: readonly MentionPerson[]): string {
  const known = indexByName(people);
  return markdown
    .split('\n')
    .map((line) => tagLine(line, known))
    .join('\n');
}
