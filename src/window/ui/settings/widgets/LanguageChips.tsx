import { useTranslation } from 'react-i18next';
import { CloseIcon, PlusIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { LanguageSelector } from './LanguageSelector.tsx';
import { DETECT_LANGUAGE, spokenLanguageName } from './languageOptions.ts';

interface LanguageChipsProps {
  codes: readonly string[];
  most?: number;
  disabled?: boolean;
  /** Of several languages, the one that counts now. Without `onPick` they all do. */
  active?: string;
  onPick?(code: string): void;
  onAdd(code: string): void;
  onRemove(code: string): void;
}

/** A few spoken languages. The last one stays. */
export function LanguageChips({
  codes,
  most = Number.POSITIVE_INFINITY,
  disabled = false,
  active,
  onPick,
  onAdd,
  onRemove,
}: LanguageChipsProps) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-wrap justify-end gap-1.5">
      {codes.map((code) => (
        <span key={code} className="group relative flex">
          {onPick ? (
            <button
              type="button"
              lang={code}
              disabled={disabled}
              aria-pressed={code === active}
              className="settings-chip settings-focus"
              onClick={() => onPick(code)}
            >
              {spokenLanguageName(code)}
            </button>
          ) : (
            <span lang={code} className="settings-chip">
              {spokenLanguageName(code)}
            </span>
          )}
          {codes.length > 1 && !disabled && (
            <button
              type="button"
              aria-label={t('dictationTranslation.removeTarget', { language: spokenLanguageName(code) })}
              className="settings-focus absolute -end-1 -top-1.5 grid size-4 place-items-center rounded-full bg-foreground text-background opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
              onClick={onFirstClick(() => onRemove(code))}
            >
              <CloseIcon size={10} strokeWidth={3} />
            </button>
          )}
        </span>
      ))}
      {!disabled && codes.length < most && (
        <LanguageSelector
          variant="chip"
          icon={PlusIcon}
          placeholder={t('settingsView.dictation.addLanguage')}
          ariaLabel={t('dictationTranslation.addTarget')}
          without={[DETECT_LANGUAGE, ...codes]}
          value=""
          onChange={onAdd}
        />
      )}
    </div>
  );
}
