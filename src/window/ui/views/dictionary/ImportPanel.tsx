import { useTranslation } from 'react-i18next';
import { formatCount } from '../../../../shared/home/index.ts';
import {
  DICTIONARY_IMPORT_MAX_TERMS,
  type DictionaryImportPlan,
} from '../../../../shared/storage/dictionaryImport.ts';
import { IMPORT_REASON_KEYS } from '../../../dictionary/dictionaryWords.ts';
import type { DictionaryPage } from '../../../dictionary/useDictionaryPage.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Card } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, Textarea } from '../../kit/controls/index.ts';

const IMPORT_INVALID_PREVIEW_LINES = 5;

function ImportPreview({ plan: { terms, duplicates, invalid, overLimit } }: { plan: DictionaryImportPlan }) {
  const { t } = useTranslation();
  const max = formatCount(DICTIONARY_IMPORT_MAX_TERMS, useUiLocale());
  const faults = invalid
    .slice(0, IMPORT_INVALID_PREVIEW_LINES)
    .map(({ line, reason }) =>
      t('dictionary.importInvalidLine', { line, reason: t(IMPORT_REASON_KEYS[reason]) }),
    );
  return (
    <div role="status" className="kit-note grid gap-0.5 px-1">
      <p className={classNames(terms.length > 0 && 'font-medium text-success')}>
        {t('dictionary.wordsReady', { count: terms.length })}
      </p>
      {duplicates.length > 0 && <p>{t('dictionary.importDuplicates', { count: duplicates.length })}</p>}
      {overLimit > 0 && <p className="text-warning">{t('dictionary.importOverLimit', { max })}</p>}
      {invalid.length > 0 && (
        <>
          <p className="text-warning">{t('dictionary.importInvalid', { count: invalid.length })}</p>
          <p className="whitespace-pre-line ps-3">{faults.join('\n')}</p>
        </>
      )}
    </div>
  );
}

interface ImportPanelProps {
  importing: DictionaryPage['importing'];
  onClosed(): void;
}

export function ImportPanel({ importing, onClosed }: ImportPanelProps) {
  const { t } = useTranslation();
  const endWith = (action: () => void) => () => {
    action();
    onClosed();
  };
  return (
    <Card className="flex flex-col gap-2.5 p-3">
      <Textarea
        autoFocus
        dir="auto"
        rows={4}
        spellCheck={false}
        aria-label={t('dictionary.importWords')}
        placeholder={t('dictionary.importPlaceholder')}
        value={importing.text}
        onChange={({ target }) => importing.setText(target.value)}
      />
      {importing.text.trim() && <ImportPreview plan={importing.plan} />}
      <div className="flex flex-wrap items-center justify-end gap-2">
        <p className="kit-note me-auto px-1">{t('dictionary.separateWithCommas')}</p>
        <Button size="sm" variant="outline" onClick={importing.chooseFile}>
          {t('dictionary.importChooseFile')}
        </Button>
        <Button size="sm" variant="ghost" onClick={endWith(importing.close)}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={importing.plan.terms.length === 0} onClick={endWith(importing.run)}>
          {t('dictionary.import')}
        </Button>
      </div>
    </Card>
  );
}
