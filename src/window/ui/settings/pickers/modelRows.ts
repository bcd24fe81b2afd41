import { getRemoteProviderIcon } from '../../kit/providers/providerIcons.ts';
import type { ModelOption } from './modelCards.tsx';

export type ModelRow =
  /** Without a name it heads the models of no publisher, or the selected one. */
  | { kind: 'header'; group: { name: string } | 'selected' | 'other'; count: number }
  | { kind: 'option'; model: ModelOption };

/** An id such as "meta-llama/llama-4" names its publisher first. */
function splitPublisher({ value }: ModelOption): { publisher: string; rest: string } {
  const slash = value.indexOf('/');
  if (slash <= 0) return { publisher: '', rest: '' };
  return { publisher: value.slice(0, slash).replace(/^~/, '').toLowerCase(), rest: value.slice(slash + 1) };
}

function optionRow(model: ModelOption, isInGroup: boolean): ModelRow {
  const { publisher, rest } = splitPublisher(model);
  if (!publisher) return { kind: 'option', model };
  return {
    kind: 'option',
    model: { ...model, ...getRemoteProviderIcon(publisher, rest), label: (isInGroup && rest) || model.label },
  };
}

export function matchesModel({ value, label, description = '' }: ModelOption, search: string): boolean {
  const query = search.trim().toLowerCase();
  return [value, label, description].some((text) => text.toLowerCase().includes(query));
}

/** The selected model first, whatever is searched for; then the matches by publisher. */
export function buildModelRows(
  models: readonly ModelOption[],
  selectedModel: string,
  search: string,
): ModelRow[] {
  const selected = models.find(({ value }) => value === selectedModel);
  const groups = new Map<string, ModelOption[]>();
  for (const model of models.filter((other) => other !== selected && matchesModel(other, search))) {
    const { publisher } = splitPublisher(model);
    groups.set(publisher, [...(groups.get(publisher) ?? []), model]);
  }
  const grouped = [...groups]
    .sort(([one], [other]) => Number(one === '') - Number(other === '') || one.localeCompare(other))
    .flatMap(([name, members]): ModelRow[] => [
      { kind: 'header', group: name ? { name } : 'other', count: members.length },
      ...members
        .sort((one, other) => one.label.localeCompare(other.label))
        .map((model) => optionRow(model, true)),
    ]);
  return selected
    ? [{ kind: 'header', group: 'selected', count: 1 }, optionRow(selected, false), ...grouped]
    : grouped;
}

/** Passes over headers and stays at either end. From no row (-1), upwards starts at the bottom. */
export function nextOptionRow(rows: readonly ModelRow[], active: number, direction: 'down' | 'up'): number {
  const next =
    direction === 'down'
      ? rows.findIndex(({ kind }, index) => kind === 'option' && index > active)
      : rows.findLastIndex(({ kind }, index) => kind === 'option' && (active < 0 || index < active));
  return next < 0 ? active : next;
}
