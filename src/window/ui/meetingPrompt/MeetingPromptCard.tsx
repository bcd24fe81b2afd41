import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { AppLogoMark } from '../kit/brand/AppLogoMark.tsx';
import { Button } from '../kit/controls/Button.tsx';
import { CloseIcon } from '../kit/icons/index.ts';
import './meetingPrompt.css';

interface MeetingPromptCardProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: string;
  body: string;
  actionLabel: string;
  onAction(): void;
  onDismiss(): void;
}

export function MeetingPromptCard({
  title,
  body,
  actionLabel,
  onAction,
  onDismiss,
  ...others
}: MeetingPromptCardProps) {
  const { t } = useTranslation();
  return (
    <section className="meeting-prompt" aria-label={title} {...others}>
      <AppLogoMark className="size-9 shrink-0" />
      <div className="min-w-0 flex-1">
        <h1 className="w-fit max-w-full truncate font-semibold text-[13px] leading-[18px]" dir="auto">
          {title}
        </h1>
        <p className="line-clamp-3 text-[12px] text-muted-foreground leading-[15px]">{body}</p>
      </div>
      <Button size="sm" onClick={onAction}>
        {actionLabel}
      </Button>
      <button
        type="button"
        className="meeting-prompt-close"
        aria-label={t('common.close')}
        onClick={onDismiss}
      >
        <CloseIcon size={11} />
      </button>
    </section>
  );
}
