/** What each file imports. Paths count from `src`. */
export type ImportGraph = ReadonlyMap<string, readonly string[]>;

/** The folders of the service from the ground to the roof. Each may import those before it. */
const SERVICE_FLOORS = [
  'core',
  'storage',
  'text',
  'windows',
  'hotkeys',
  'tray',
  'updates',
  'providers',
  'speech',
  'llm',
  'reasoning',
  'calendar',
  'speakers',
  'meetings',
  'transcripts',
  'insights',
  'labels',
  'account',
  'sync',
  'io',
  'main',
];

/** What each side may load beside its own files. */
const SIDES: Record<string, readonly string[]> = {
  shared: [],
  locales: ['shared'],
  shell: ['shared'],
  engines: ['shared'],
  cli: ['shared'],
  service: ['shared', 'locales', 'shell'],
  window: ['shared', 'locales'],
};

/** The pages' own roof: it picks a view and shows it. */
const PAGE_ROOF = ['window/pill.ts', 'window/main.tsx', 'window/view.ts'];

function whyRefusedInService(from: string, to: string): string | null {
  const [own, other] = [from, to].map((file) => SERVICE_FLOORS.indexOf(file.split('/')[1] ?? ''));
  if (own === -1) return 'its folder is on no floor of the service';
  return Number(other) > Number(own) ? 'that runs upwards' : null;
}

function whyRefusedInWindow(from: string, to: string): string | null {
  if (!to.startsWith('window/ui/') || to.startsWith('window/ui/kit/')) return null;
  if (from.startsWith('window/ui/kit/')) return 'the kit imports no view';
  return from.startsWith('window/ui/') || PAGE_ROOF.includes(from) ? null : 'logic imports no view';
}

export function whyRefused(from: string, to: string): string | null {
  const [side = '', otherSide = ''] = [from, to].map((file) => file.split('/')[0]);
  if (to.includes('/testing/') || otherSide === '..') return 'only tests may use that';
  if (side !== otherSide) {
    if (!SIDES[side]?.includes(otherSide)) return `${side} does not load ${otherSide}`;
    const passesTheInterface = otherSide === 'shell' && to !== 'shell/index.ts';
    return passesTheInterface && !from.startsWith('service/main/') ? 'the shell has one interface' : null;
  }
  if (side === 'service') return whyRefusedInService(from, to);
  return side === 'window' ? whyRefusedInWindow(from, to) : null;
}

/** One way round for each import that leads back to a file on the path to it. */
export function findCircles(graph: ImportGraph): string[][] {
  const circles: string[][] = [];
  const done = new Set<string>();
  const visit = (file: string, path: readonly string[]) => {
    if (path.includes(file)) circles.push([...path.slice(path.indexOf(file)), file]);
    else if (!done.has(file)) {
      for (const target of new Set(graph.get(file))) visit(target, [...path, file]);
      done.add(file);
    }
  };
  for (const file of graph.keys()) visit(file, []);
  return circles;
}
