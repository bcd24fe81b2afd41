import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { FOLLOW_UP_EMAIL_KEY } from '../../../shared/storage/builtinActions.ts';
import type { Translate } from '../../../shared/translate.ts';

/** A built-in action speaks the user's language, whatever is stored. */
export function actionTexts({ translation_key: key, ...stored }: ActionItem, t: Translate) {
  const text = (part: string, defaultValue: string) =>
    key ? t(`${key}.${part}`, { defaultValue }) : defaultValue;
  const name = text('name', stored.name);
  return { name, callToAction: text('cta', name), description: text('description', stored.description) };
}

/** The one that was run last leads. */
export function orderForPicker(actions: readonly ActionItem[], lastId: number | null): ActionItem[] {
  const lead =
    actions.find(({ id }) => id === lastId) ??
    actions.find(({ translation_key }) => translation_key === FOLLOW_UP_EMAIL_KEY);
  return lead ? [lead, ...actions.filter((action) => action !== lead)] : [...actions];
}
