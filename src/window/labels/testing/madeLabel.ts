/*
 * Builds a complete label for tests from an id and a name, with zero counts and fixed times;
 * `more` is spread last and so overrides any default.
 */
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';

export const madeLabel = (id: number, name: string, more: Partial<LabelItem> = {}): LabelItem => ({
  id,
  name,
  color: 'slate',
  description: null,
  kb_space: null,
  auto_apply: true,
  excluded_features: [],
  created_at: '2024-05-01 10:00:00',
  updated_at: '2024-05-01 10:00:00',
  last_used_at: null,
  applied_count: 0,
  suggested_count: 0,
  unconfirmed_count: 0,
  examples: 0,
  ...more,
});
