/*
 * Edits the knowledge space of a label, with the value held by the caller. It starts as a text
 * input and asks the bridge for the spaces on mount; once at least one arrives, a grouped select
 * takes the input's place. A value that the list does not know is kept as an option of its own,
 * with a warning below.
 */
import { useEffect, useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { KbSpaceHint } from '../../../shared/bridge/labelRecords.ts';
import { MAX_KB_SPACE_LENGTH } from '../../../shared/labels/labelLimits.ts';
import { bridge } from '../../bridge/index.ts';
import { groupSpaces, isKnownSpace, resolveSpaceValue, type SpaceChoice } from '../../labels/kbSpaces.ts';
import { Input, Label } from '../kit/controls/index.ts';

/**
 * `takesFocus` acts on the select only; the text input is not focused from here.
 */
interface LabelSpaceFieldProps {
  value: string;
  onChange(value: string): void;
  takesFocus: boolean;
}

/**
 * An empty group yields `false`, which React draws as nothing, so no heading stands without
 * options.
 */
const SpaceGroup = ({ title, choices }: { title: string; choices: SpaceChoice[] }) =>
  choices.length > 0 && (
    <optgroup label={title}>
      {choices.map(({ value, label }) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </optgroup>
  );

/** A choice among the knowledge base's spaces where it has told them, and free text where it has not. */
export function LabelSpaceField({ value, onChange, takesFocus }: LabelSpaceFieldProps) {
  const { t } = useTranslation();
  const id = useId();
  const select = useRef<HTMLSelectElement>(null);
  const [spaces, setSpaces] = useState<KbSpaceHint[]>([]);
  const hasSpaces = spaces.length > 0;
  // A hint that is not available and a call that fails both leave `spaces` empty, and with it the
  // text input.
  useEffect(() => {
    bridge.getKbSpacesHint().then(
      (hint) => hint.available && setSpaces(hint.spaces),
      () => undefined,
    );
  }, []);
  // `hasSpaces` has to be a dependency: on the first render there is no select to focus, and the
  // ref is filled once the spaces arrive.
  useEffect(() => {
    if (takesFocus && hasSpaces) select.current?.focus();
  }, [takesFocus, hasSpaces]);

  // Without a list nothing counts as unknown, so free text draws no warning. With one, the extra
  // option lets the select show a value that would otherwise match none of its options.
  const isUnknown = hasSpaces && !isKnownSpace(value, spaces);
  const chosen = resolveSpaceValue(value, spaces);
  const { privateSpaces, otherSpaces } = groupSpaces(spaces);
  // Spread into either control, so the label and the help text stay tied to whichever is shown.
  const field = {
    id,
    name: 'kbSpace',
    dir: 'ltr',
    'aria-describedby': `${id}-help`,
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{t('labels.details.space')}</Label>
      {hasSpaces ? (
        <select ref={select} {...field} value={chosen} className="kit-field">
          <option value="">{t('labels.details.spaceNone')}</option>
          {isUnknown && (
            <option value={chosen}>{t('labels.details.spaceNotListed', { space: chosen })}</option>
          )}
          <SpaceGroup title={t('labels.details.spacePrivateGroup')} choices={privateSpaces} />
          <SpaceGroup title={t('labels.details.spaceOtherGroup')} choices={otherSpaces} />
        </select>
      ) : (
        <Input
          {...field}
          value={value}
          maxLength={MAX_KB_SPACE_LENGTH}
          placeholder={t('labels.details.spacePlaceholder')}
        />
      )}
      <div id={`${id}-help`} className="text-muted-foreground text-xs">
        {isUnknown && <p className="text-warning">{t('labels.details.spaceUnknown')}</p>}
        <p>{t('labels.details.spaceHelp')}</p>
      </div>
    </div>
  );
}
