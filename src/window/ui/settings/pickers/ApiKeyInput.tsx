import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  hostOfSavedKey,
  isSavedKeyPlaceholder,
  keyForAddress,
  SAVED_KEY_PREFIX,
} from '../../../../shared/config/secretSlots.ts';
import { useKeysAreKept } from '../../../settings/useKeysAreKept.ts';
import { classNames } from '../../kit/classNames.ts';
import { withUtm } from '../../kit/externalLinks.ts';
import { CheckIcon, CloseIcon, KeyIcon } from '../../kit/icons/index.ts';
import { ExternalTextLink, WarningText } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { SettingsButton, SettingsCodeInput } from '../shared/index.ts';

export const maskApiKey = (key: string): string =>
  key.length <= 8 || key.trim().startsWith(SAVED_KEY_PREFIX)
    ? '••••••••'
    : `${key.slice(0, 3)}...${key.slice(-4)}`;

const CONTROL = 'input, textarea, button, a';

interface KeyEditorProps {
  label: string;
  initial: string;
  /** Null when nothing is to be written. */
  onEnd(key: string | null): void;
}

function KeyEditor({ label, initial, onEnd }: KeyEditorProps) {
  const { t } = useTranslation();
  const editor = useRef<HTMLDivElement>(null);
  const [typed, setTyped] = useState<string | null>(null);
  // The empty box of a saved key is no wish to remove it
  const commit = () => onEnd(typed?.trim() ?? null);
  const commitFromOutside = useEffectEvent(commit);

  useEffect(() => {
    const box = editor.current?.querySelector('input');
    box?.focus();
    box?.select();
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Node && editor.current?.contains(target))) commitFromOutside();
    };
    // Before the press closes the sheet that the field is in.
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape comes from the box or from either button
    <div
      ref={editor}
      data-keeps-escape
      className="flex gap-1"
      onKeyDown={(event) => event.key === 'Escape' && onEnd(null)}
      // Leaving by Tab saves as a press outside does. Fetching the key from another window leaves the box open.
      onBlur={({ currentTarget, relatedTarget }) =>
        relatedTarget?.matches(CONTROL) && !currentTarget.contains(relatedTarget) && commit()
      }
    >
      <SettingsCodeInput
        aria-label={label}
        placeholder={t('apiKeyInput.placeholder')}
        className="font-mono text-xs"
        value={typed ?? initial}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // Or the same press would open the field again, whose button gets the focus.
          event.preventDefault();
          commit();
        }}
      />
      <SettingsButton square aria-label={t('apiKeyInput.save')} onClick={commit}>
        <CheckIcon size={14} />
      </SettingsButton>
      <SettingsButton
        square
        variant="ghost"
        aria-label={t('apiKeyInput.cancelEdit')}
        onClick={() => onEnd(null)}
      >
        <CloseIcon size={14} />
      </SettingsButton>
    </div>
  );
}

interface ApiKeyInputProps {
  /** Empty, the placeholder of a saved key, or a key that is not saved yet. */
  apiKey: string;
  setApiKey(key: string): void;
  /** Of the server that it is for. A key that was saved for another one shows as none. */
  address?: string;
  ariaLabel?: string;
  helpText?: string;
}

/** A key can be replaced and removed here, but never read back. */
export function ApiKeyInput({ apiKey: given, setApiKey, address, ariaLabel, helpText }: ApiKeyInputProps) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const [isEditing, setEditing] = useState(false);
  const apiKey = address === undefined ? given : keyForAddress(given, address);
  const isKept = useKeysAreKept(isEditing || apiKey !== '');
  const isSaved = isSavedKeyPlaceholder(apiKey);

  function end(key: string | null): void {
    setEditing(false);
    if (key !== null) setApiKey(key);
    requestAnimationFrame(() => {
      if (!document.activeElement?.matches(CONTROL)) button.current?.focus();
    });
  }

  return (
    <div className="flex flex-col gap-1.5">
      {isEditing ? (
        <KeyEditor label={ariaLabel ?? t('apiKeyInput.label')} initial={isSaved ? '' : apiKey} onEnd={end} />
      ) : (
        <button
          ref={button}
          type="button"
          data-missing={!apiKey || undefined}
          className={classNames(
            'kit-field relative flex h-[30px] items-center gap-2 rounded-lg text-muted-foreground text-xs',
            !apiKey && 'border-border-hover border-dashed bg-transparent',
          )}
          onClick={() => setEditing(true)}
        >
          {apiKey && <KeyIcon size={13} />}
          {apiKey ? (
            <bdi dir="ltr" className="font-mono text-foreground">
              {maskApiKey(apiKey)}
            </bdi>
          ) : (
            t('apiKeyInput.placeholder')
          )}
          <span className="sr-only">{apiKey ? t('apiKeyInput.edit') : t('apiKeyInput.add')}</span>
          <span aria-hidden="true" className="ms-auto">
            {apiKey ? t('apiKeyInput.editButton') : t('apiKeyInput.addButton')}
          </span>
        </button>
      )}
      {address && apiKey !== given ? (
        <p className="kit-note">
          <RichTranslation
            text="apiKeyInput.ofOtherServer"
            nodes={{ host: <bdi dir="ltr">{hostOfSavedKey(given)}</bdi> }}
          />
        </p>
      ) : (
        helpText && <p className="kit-note">{helpText}</p>
      )}
      {!isKept && <WarningText>{t('apiKeyInput.notKept')}</WarningText>}
    </div>
  );
}

export function ApiKeyHelpLink({ url }: { url: string }) {
  const { t } = useTranslation();
  return <ExternalTextLink url={withUtm(url, 'api_key')}>{t('reasoning.getApiKey')}</ExternalTextLink>;
}
