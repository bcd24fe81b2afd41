import { create } from 'zustand';
import { DEFAULT_LABEL_FILTERS, type LabelViewFilters } from './labelFilters.ts';

export type LabelTab = 'labeled' | 'suggested' | 'actions';

interface LabelViewChoices {
  tab: LabelTab;
  filters: LabelViewFilters;
}

const FRESH: LabelViewChoices = { tab: 'labeled', filters: DEFAULT_LABEL_FILTERS };

/** By label, for as long as the window lives: a note that was opened from a page leads back to it as it was. */
const useLabelViewMemory = create<Partial<Record<number, LabelViewChoices>>>()(() => ({}));

export function useLabelViewChoices(labelId: number) {
  const choices = useLabelViewMemory((memory) => memory[labelId] ?? FRESH);
  const remember = (change: (now: LabelViewChoices) => Partial<LabelViewChoices>) =>
    useLabelViewMemory.setState(({ [labelId]: now = FRESH }) => ({ [labelId]: { ...now, ...change(now) } }));
  return {
    ...choices,
    showTab: (tab: LabelTab) => remember(() => ({ tab })),
    changeFilters: (patch: Partial<LabelViewFilters>) =>
      remember(({ filters }) => ({ filters: { ...filters, ...patch } })),
  };
}
