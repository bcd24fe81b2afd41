import { memo, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptionItem } from '../../../../shared/bridge/history.ts';
import { formatDurationShort, formatUnits } from '../../../../shared/home/index.ts';
import { countSpokenWords } from '../../../../shared/insights/analytics.ts';
import { bridge } from '../../../bridge/index.ts';
import { storedFailure } from '../../../home/storedFailure.ts';
import { openSettings } from '../../../panel/panelNavigation.ts';
import { sayFailure } from '../../../sayFailure.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { titleOf } from '../../../speech/speechFailures.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { CopyIcon, ErrorIcon, LanguagesIcon, MicrophoneIcon, MoreIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { formatMmSs } from '../../kit/texts/amounts.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { dotted } from './dotted.ts';
import { FEED_ROW, FeedTimeColumn } from './FeedTimeColumn.tsx';
import type { HistoryActions } from './useHistoryActions.ts';

interface Dictation {
  item: TranscriptionItem;
  actions: HistoryActions;
}

const SETTINGS_ERRORS = ['API_KEY_MISSING', 'INVALID_KEY', 'MODEL_NOT_AVAILABLE', 'CUSTOM_ENDPOINT_INVALID'];
const REVEAL_TEXTS = {
  win32: 'controlPanel.history.showInFolderWindows',
  linux: 'controlPanel.history.showInFolderLinux',
  darwin: 'controlPanel.history.showInFolder',
};
/** Only then do they take room from the words before them. */
const ON_HOVER = [
  'absolute end-0 flex flex-none items-center -my-2 opacity-0',
  'focus-within:static focus-within:opacity-100 group-hover/row:static group-hover/row:opacity-100',
  'has-[[data-state=open],[aria-busy=true]]:static has-[[data-state=open],[aria-busy=true]]:opacity-100',
].join(' ');

export const dictationElementId = (id: number): string => `home-item-d-${id}`;

function SpokenText({ item, actions, id, highlighted }: Dictation & { id: string; highlighted: boolean }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { text, raw_text: raw } = item;
  const [showsRaw, setShowsRaw] = useState(false);
  // The words that led here may stand further down
  const [isSought, setIsSought] = useState(highlighted);
  if (highlighted && !isSought) setIsSought(true);
  // As the day's figures count them
  const [words, ms] = [countSpokenWords(raw?.trim() || text), item.audio_duration_ms ?? 0];
  return (
    <>
      <p
        id={id}
        dir="auto"
        className={classNames(
          'wrap-anywhere font-display text-base',
          !showsRaw && !isSought && 'line-clamp-2',
        )}
      >
        {/* A break that was dictated shows nothing */}
        <q>{text.trim() || raw}</q>
      </p>
      <div className="relative mt-1 flex items-center justify-between gap-3 kit-note">
        <p className="truncate">
          {dotted(
            words > 0 && formatUnits('words', words, t, locale),
            ms > 0 && formatDurationShort(ms, t, locale),
          )}
        </p>
        <div className={ON_HOVER}>
          <Button variant="ghost" size="sm" onClick={() => actions.copy(text)}>
            {t('home.list.copy')}
          </Button>
          <Button variant="ghost" size="sm" onClick={() => actions.paste(text)}>
            {t('home.list.pasteAgain')}
          </Button>
          {raw !== null && (
            <>
              <span className="h-4 w-px bg-border" />
              <Button
                variant="ghost"
                size="sm"
                title={t('controlPanel.history.viewRawTranscript')}
                aria-expanded={showsRaw}
                onClick={() => setShowsRaw(!showsRaw)}
              >
                {t('home.list.original')}
              </Button>
            </>
          )}
          <DictationMenu item={item} actions={actions} />
        </div>
      </div>
      {raw !== null && (
        <div
          inert={!showsRaw}
          className="grid transition-[grid-template-rows] duration-200"
          style={{ gridTemplateRows: showsRaw ? '1fr' : '0fr' }}
        >
          <div className="overflow-hidden">
            <div className="mt-2.5 rounded-lg bg-surface-2 px-3 pb-2.5">
              <p className="kit-eyebrow flex items-center justify-between">
                {t('controlPanel.history.rawTranscript')}
                <IconButton
                  label={t('controlPanel.history.copyRawTranscript')}
                  onClick={() => actions.copy(raw)}
                >
                  <CopyIcon size={13} />
                </IconButton>
              </p>
              <p dir="auto" className="wrap-anywhere text-[13px]">
                {raw}
              </p>
              {raw === text && <p className="mt-1 kit-note">{t('controlPanel.history.noAiProcessing')}</p>}
            </div>
          </div>
        </div>
      )}
    </>
  );
}

function SettingsHint({ canRetry }: { canRetry: boolean }) {
  const { t } = useTranslation();
  const settings = (
    <TextLink onClick={() => openSettings('transcription')}>
      {t(canRetry ? 'controlPanel.history.failedCtaSettings' : 'controlPanel.history.failedCtaSettingsOnly')}
    </TextLink>
  );
  return (
    <p>
      {canRetry ? (
        <RichTranslation
          text="controlPanel.history.failedCtaAndRetry"
          nodes={{ settings, retry: t('controlPanel.history.retryTranscription') }}
        />
      ) : (
        settings
      )}
    </p>
  );
}

function Failure({ item, id }: { item: TranscriptionItem; id: string }) {
  const { t } = useTranslation();
  const { error_code, has_audio } = item;
  const failure = storedFailure(item);
  return (
    <div className="wrap-anywhere space-y-1 kit-note">
      <p id={id} className="flex items-center gap-1.5 font-medium text-[13px] text-destructive">
        <ErrorIcon size={14} />
        {t(titleOf({ code: error_code ?? undefined }) ?? 'controlPanel.history.transcriptionFailed')}
      </p>
      {failure && <p dir="auto">{sayFailure(failure, t)}</p>}
      {SETTINGS_ERRORS.includes(error_code ?? '') && <SettingsHint canRetry={has_audio === 1} />}
    </div>
  );
}

function Discarded({ ms, id }: { ms: number; id: string }) {
  const { t } = useTranslation();
  return (
    <p id={id} className="kit-note">
      {ms > 0
        ? t('controlPanel.history.discarded.recordingWithDuration', {
            duration: formatMmSs(Math.round(ms / 1000)),
          })
        : t('controlPanel.history.discarded.recording')}
    </p>
  );
}

function retryText({ status, route_kind }: TranscriptionItem): string {
  if (status === 'discarded') return 'controlPanel.history.discarded.recover';
  return route_kind === 'translation'
    ? 'controlPanel.history.retryTranslationMode'
    : 'controlPanel.history.retryTranscription';
}

function DictationMenu({ item, actions }: Dictation) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const canRetry = item.has_audio === 1;
  const retry = () => {
    setBusy(true);
    void actions.retry(item).finally(() => setBusy(false));
  };
  return (
    <>
      {item.status === 'failed' && canRetry && (
        <Button variant="outline" size="sm" disabled={isBusy} onClick={retry}>
          {t(retryText(item))}
        </Button>
      )}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          {/* Disabled, it would lose the focus to another row */}
          <IconButton label={t('controlPanel.history.moreActions')} aria-busy={isBusy}>
            {isBusy ? <Spinner /> : <MoreIcon size={15} />}
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {item.former_texts && (
            <DropdownMenuItem disabled={isBusy} onSelect={() => actions.restore(item.id)}>
              {t('controlPanel.history.restoreFormer')}
            </DropdownMenuItem>
          )}
          {canRetry && (
            <>
              <DropdownMenuItem disabled={isBusy} onSelect={retry}>
                {t(retryText(item))}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={() => actions.showAudio(item.id)}>
                {t(REVEAL_TEXTS[bridge.getPlatform()])}
              </DropdownMenuItem>
            </>
          )}
          <DropdownMenuItem
            className="kit-row-destructive"
            disabled={isBusy}
            onSelect={() => actions.delete(item.id)}
          >
            {t('controlPanel.history.deleteItem')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  );
}

export const DictationItem = memo(function DictationItem({
  item,
  actions,
  time,
  isNew,
  highlighted,
}: Dictation & { time: string; isNew: boolean; highlighted: boolean }) {
  const { t } = useTranslation();
  const textId = useId();
  // One that failed has left the spoken words
  const isTranslated = item.route_kind === 'translation' && item.text !== item.raw_text;
  const hasText = item.status !== 'failed' && item.status !== 'discarded';
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is a row of a list, not of a form
    <div
      id={dictationElementId(item.id)}
      role="group"
      aria-labelledby={textId}
      className={classNames(
        FEED_ROW,
        'group/row',
        highlighted ? 'bg-surface-3' : item.status === 'failed' && 'bg-destructive/5',
      )}
    >
      {isTranslated && <span className="absolute inset-y-3 start-0 w-0.5 bg-accent" />}
      <FeedTimeColumn
        time={time}
        isNew={isNew}
        icon={isTranslated ? LanguagesIcon : MicrophoneIcon}
        kind={t(isTranslated ? 'home.list.kind.translation' : 'home.list.kind.dictation')}
      />
      <div className="min-w-0 flex-1">
        {hasText ? (
          <SpokenText id={textId} item={item} actions={actions} highlighted={highlighted} />
        ) : (
          // The words flow round it
          <div className="float-end -mt-1.5 ms-3 flex items-center gap-1">
            <DictationMenu item={item} actions={actions} />
          </div>
        )}
        {item.status === 'failed' && <Failure id={textId} item={item} />}
        {item.status === 'discarded' && <Discarded id={textId} ms={item.audio_duration_ms ?? 0} />}
      </div>
    </div>
  );
});
