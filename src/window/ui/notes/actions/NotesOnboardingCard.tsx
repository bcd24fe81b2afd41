import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { actionTexts } from '../../../notes/actions/actionTexts.ts';
import { useNoteActions } from '../../../notes/actions/noteActionsStore.ts';
import { useActionForm } from '../../../notes/actions/useActionForm.ts';
import { canManageSystemAudioInApp } from '../../../permissions/systemAudioAccess.ts';
import { useSystemAudioPermission } from '../../../permissions/useSystemAudioPermission.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import { Button } from '../../kit/controls/index.ts';
import {
  CheckIcon,
  ChevronDownIcon,
  ChipIcon,
  type Icon,
  PlusIcon,
  SparklesIcon,
  SpinnerIcon,
  WaveformIcon,
} from '../../kit/icons/index.ts';
import { lazyPart } from '../../kit/lazyPart.tsx';
import { ListPage } from '../lists/ListPage.tsx';
import { ActionFields, BuiltInTag, SaveActionButton } from './ActionFields.tsx';

const NotesModelChoice = lazyPart(() => import('./NotesModelChoice.tsx'), 'NotesModelChoice');

const BOX = 'rounded-xl border border-border bg-surface-1';
const LINE = 'flex w-full items-center gap-3 px-4 py-3 text-start';
const CREATED_MS = 2000;

const Line = ({ icon: Sign, title, description }: { icon: Icon; title: string; description?: string }) => (
  <>
    <Sign size={16} className="flex-none text-muted-foreground" />
    <span className="grid flex-1">
      <span className="wrap-anywhere font-medium">{title}</span>
      {description && <span className="wrap-anywhere text-muted-foreground text-xs">{description}</span>}
    </span>
  </>
);

const Done = ({ children }: { children: ReactNode }) => (
  <span className="flex items-center gap-1 text-success text-xs">
    <CheckIcon size={13} />
    {children}
  </span>
);

interface SectionProps {
  icon: Icon;
  title: string;
  description: string;
  /** What is said once it is done. */
  done: string | false;
  startsOpen?: boolean;
  children: ReactNode;
}

function Section({ icon, title, description, done, startsOpen = false, children }: SectionProps) {
  const [isOpen, setIsOpen] = useState(startsOpen);
  return (
    <section className={BOX}>
      <button
        type="button"
        aria-expanded={isOpen}
        className={`${LINE} kit-focusable group rounded-xl`}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Line icon={icon} title={title} />
        {done && <Done>{done}</Done>}
        <ChevronDownIcon
          size={14}
          className="text-muted-foreground transition-transform group-aria-expanded:rotate-180"
        />
      </button>
      {isOpen && (
        <div className="flex flex-col gap-3 px-4 pb-4">
          <p className="text-muted-foreground text-xs">{description}</p>
          {children}
        </div>
      )}
    </section>
  );
}

function SystemAudioBox() {
  const { t } = useTranslation();
  const permission = useSystemAudioPermission();
  const [isAsking, setIsAsking] = useState(false);
  if (!canManageSystemAudioInApp(permission)) return null;
  const ask = () => {
    setIsAsking(true);
    void permission.request().finally(() => setIsAsking(false));
  };
  return (
    <div className={`${BOX} ${LINE}`}>
      <Line
        icon={WaveformIcon}
        title={t('notes.onboarding.systemAudio.title')}
        description={t('notes.onboarding.systemAudio.description')}
      />
      {permission.granted ? (
        <Done>{t('notes.onboarding.systemAudio.enabled')}</Done>
      ) : (
        <Button variant="outline" size="sm" disabled={isAsking} onClick={ask}>
          {isAsking && <SpinnerIcon size={13} className="animate-spin" />}
          {t('notes.onboarding.systemAudio.grant')}
        </Button>
      )}
    </div>
  );
}

function OwnActionSection() {
  const { t } = useTranslation();
  const form = useActionForm();
  const [createdId, setCreatedId] = useState<number>();
  useEffect(() => {
    const timer = createdId && setTimeout(setCreatedId, CREATED_MS, undefined);
    return () => clearTimeout(timer);
  }, [createdId]);
  return (
    <Section
      icon={PlusIcon}
      title={t('notes.onboarding.actions.createTitle')}
      description={t('notes.onboarding.actions.createDescription')}
      done={createdId !== undefined && t('notes.onboarding.actions.created')}
    >
      <div className="flex flex-col items-start gap-2">
        <ActionFields form={form} />
        <SaveActionButton form={form} onSave={async () => setCreatedId((await form.save())?.id)}>
          {t('notes.actions.save')}
        </SaveActionButton>
      </div>
    </Section>
  );
}

/** Stands in the notes' place the first time. Nothing on it has to be done. */
export function NotesOnboardingCard({ onComplete }: { onComplete(): void }) {
  const { t } = useTranslation();
  const actions = useNoteActions();
  const hasModel = useJobLanes().summary.warning === null;
  const shown = [
    ...actions.filter(({ is_builtin }) => is_builtin).slice(0, 1),
    ...actions.filter(({ is_builtin }) => !is_builtin),
  ];
  return (
    <div className="flex h-full flex-col">
      <ListPage
        icon={SparklesIcon}
        title={t('notes.onboarding.actions.title')}
        subtitle={t('notes.onboarding.actions.description')}
      >
        <div className="mx-auto flex w-full max-w-xl flex-col gap-2">
          <Section
            icon={ChipIcon}
            title={t('notes.onboarding.llm.title')}
            description={t('notes.onboarding.llm.description')}
            done={hasModel && t('notes.onboarding.llm.configured')}
            startsOpen={!hasModel}
          >
            <NotesModelChoice />
          </Section>
          <SystemAudioBox />
          <h2 className="kit-eyebrow mt-3 px-1">{t('notes.onboarding.actions.builtInLabel')}</h2>
          {shown.map((action) => {
            const { name, description } = actionTexts(action, t);
            return (
              <div key={action.id} className={`${BOX} ${LINE}`}>
                <Line
                  icon={action.is_builtin ? SparklesIcon : CheckIcon}
                  title={name}
                  description={description}
                />
                {action.is_builtin === 1 && <BuiltInTag />}
              </div>
            );
          })}
          <OwnActionSection />
        </div>
      </ListPage>
      <div className="flex flex-none justify-center border-border-subtle border-t p-3">
        <Button className="min-w-48" onClick={onComplete}>
          {t('notes.onboarding.getStarted')}
        </Button>
      </div>
    </div>
  );
}
