import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import { BUILTIN_ACTIONS, FOLLOW_UP_EMAIL_KEY } from '../../../shared/storage/builtinActions.ts';
import type { Translate } from '../../../shared/translate.ts';

type StoredTexts = Pick<ActionItem, 'name' | 'description' | 'translation_key'>;

/** A built-in action speaks the user's language, but for what he has written himself. */
export function actionTexts({ translation_key: key, ...stored }: StoredTexts, t: Translate) {
  const builtIn = BUILTIN_ACTIONS.find(({ translationKey }) => translationKey === key);
  const text = (part: 'name' | 'description') =>
    stored[part] === builtIn?.[part] ? t(`${key}.${part}`) : stored[part];
  const name = text('name');
  const callToAction = stored.name === builtIn?.name ? t(`${key}.cta`, { defaultValue: name }) : name;
  return { name, callToAction, description: text('description') };
}

/** The one that was run last leads. */
export function orderForPicker(actions: readonly ActionItem[], lastId: number | null): ActionItem[] {
  const lead =
    actions.find(({ id }) => id === lastId) ??
    actions.find(({ translation_key }) => translation_key === FOLLOW_UP_EMAIL_KEY);
  return lead ? [lead, ...actions.filter((action) => action !== lead)] : [...actions];
}
