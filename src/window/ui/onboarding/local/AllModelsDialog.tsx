import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SetupJob } from '../../../onboarding/steps.ts';
import type { LocalModelPicker } from '../../../onboarding/useLocalModelChoice.ts';
import { listLocalLlmMakers, SPEECH_MODEL_MAKERS } from '../../../settings/models/modelCatalogs.ts';
import { classNames } from '../../kit/classNames.ts';
import { Dialog, DialogContent, DialogTitle } from '../../kit/dialogs/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { ChoiceChip } from '../frame/pieces.tsx';
import { LocalModelRow } from './LocalModelRow.tsx';

interface AllModelsProps {
  job: SetupJob;
  picker: LocalModelPicker;
}

/** Of a row's empty top. */
const UNSEEN_SLIVER_PX = 12;

function rowsBelowTheFold(list: HTMLElement): number {
  const fold = list.getBoundingClientRect().bottom - UNSEEN_SLIVER_PX;
  return [...list.children].filter((row) => row.getBoundingClientRect().top >= fold).length;
}

function ModelList({ picker, maker }: Pick<AllModelsProps, 'picker'> & { maker: string | null }) {
  const { t } = useTranslation();
  const [count, setCount] = useState(0);
  const measure = useCallback((list: HTMLElement | null) => {
    if (list) setCount(rowsBelowTheFold(list));
  }, []);
  const shown = picker.options.filter((option) => maker === null || option.maker === maker);
  const areSizes = shown.slice(-count).every(({ backend }) => backend === 'whisper');
  const hint = areSizes ? 'onboarding.rehaul.local.scrollMoreWhisper' : 'onboarding.rehaul.local.scrollMore';
  return (
    <div>
      <ul
        ref={measure}
        onScroll={({ currentTarget }) => measure(currentTarget)}
        className={classNames('kit-scroll -mx-4.5 h-98 text-[13px]', count > 0 && 'mask-b-from-90%')}
      >
        {shown.map((option) => (
          <LocalModelRow key={option.id} option={option} picker={picker} />
        ))}
      </ul>
      <p aria-live="polite" className="mt-2 h-4 text-center text-muted-foreground text-xs">
        {count > 0 && t(hint, { count })}
      </p>
    </div>
  );
}

function AllModels({ job, picker }: AllModelsProps) {
  const { t } = useTranslation();
  const [maker, setMaker] = useState<string | null>(null);
  const makers = (job === 'assistant' ? listLocalLlmMakers() : SPEECH_MODEL_MAKERS).filter(({ id }) =>
    picker.options.some((option) => option.maker === id),
  );
  return (
    <>
      <div className="flex flex-wrap gap-1.5">
        <ChoiceChip selected={maker === null} onClick={() => setMaker(null)}>
          {t('onboarding.rehaul.local.all', { count: picker.options.length })}
        </ChoiceChip>
        {makers.map(({ id, name, logo = id }) => (
          <ChoiceChip key={id} selected={maker === id} onClick={() => setMaker(id)}>
            <ProviderLogo id={logo} />
            {name}
          </ChoiceChip>
        ))}
      </div>
      <ModelList key={maker} picker={picker} maker={maker} />
    </>
  );
}

export function AllModelsDialog({
  open,
  onOpenChange,
  ...list
}: AllModelsProps & { open: boolean; onOpenChange(open: boolean): void }) {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent isLong aria-describedby={undefined} className="w-180 max-w-[calc(100vw-48px)]">
        <DialogTitle>
          {t(
            list.job === 'assistant'
              ? 'onboarding.rehaul.local.allAssistant'
              : 'onboarding.rehaul.local.allDictation',
          )}
        </DialogTitle>
        <AllModels {...list} />
      </DialogContent>
    </Dialog>
  );
}
