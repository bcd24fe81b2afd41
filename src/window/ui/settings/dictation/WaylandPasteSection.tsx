/*
 * Shows what a Wayland session on Linux needs before the app can paste, and how to set it up.
 * `WaylandPasteSection` waits for the system's status and for the typing access, then shows one of
 * three views: a permission row, a NixOS snippet or a checklist with guides. The views only
 * display that status; after following a guide the user asks for a recheck, which loads it again
 * and redraws the marks.
 */
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { YdotoolStatus } from '../../../../shared/bridge/textInsertion.ts';
import { bridge } from '../../../bridge/index.ts';
import { useTypingAccess } from '../../../permissions/useTypingAccess.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { Card, CardRow } from '../../kit/cards/index.ts';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import {
  BookIcon,
  CheckIcon,
  CopyIcon,
  KeyboardIcon,
  StatusFailedIcon,
  StatusOkIcon,
} from '../../kit/icons/index.ts';
import { Footnote, TextLink } from '../../kit/texts/index.ts';
import {
  PermissionRow,
  PreformattedText,
  SettingsButton,
  SettingsPageSection,
  SettingsSheet,
} from '../shared/index.ts';
import { buildWaylandChecklist, type GuideStep, type WaylandRequirement } from './waylandChecklist.ts';

/**
 * Shown and copied exactly as it stands, so `<you>` is for the user to replace with his own
 * account name.
 */
const NIXOS_YDOTOOL_SNIPPET = `programs.ydotool.enable = true;
hardware.uinput.enable  = true;
users.users.<you>.extraGroups = [ "ydotool" "uinput" ];`;

/**
 * Commands read from left to right in every language, hence the fixed direction. A click into the
 * text selects all of it, as another way to copy than the button.
 */
function CommandBlock({ text }: { text: string }) {
  const { t } = useTranslation();
  const { copied, copy } = useCopyFeedback(text);
  return (
    <div dir="ltr" className="flex items-start gap-1.5">
      <PreformattedText text={text} className="min-w-0 flex-1 select-all! py-1.5!" />
      <SettingsButton
        square
        variant="ghost"
        aria-label={t('settingsPage.general.waylandPaste.copy')}
        onClick={copy}
      >
        {copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
      </SettingsButton>
    </div>
  );
}

/**
 * The icon stands alone, so its label is what tells a screen reader whether the item is present or
 * missing.
 */
function StatusMark({ ok }: { ok: boolean }) {
  const { t } = useTranslation();
  return ok ? (
    <StatusOkIcon
      size={16}
      role="img"
      aria-label={t('settingsPage.general.waylandPaste.present')}
      className="flex-none text-success"
    />
  ) : (
    <StatusFailedIcon
      size={16}
      role="img"
      aria-label={t('settingsPage.general.waylandPaste.missing')}
      className="flex-none text-destructive"
    />
  );
}

/** NixOS is configured by declaration, so commands that install something would not last there. */
function NixosPasteSetup({ status }: { status: YdotoolStatus }) {
  const { t } = useTranslation();
  // The keys are drawn as they are, in this order, and so are not translated.
  const detected = {
    wtype: status.hasWtype,
    ydotool: status.hasYdotool,
    '/dev/uinput': status.hasUinput,
    ydotoold: status.daemonRunning,
  };
  return (
    <Card className="flex flex-col gap-3 p-4">
      <p>{t('settingsPage.general.waylandPaste.nixos.intro')}</p>
      <div className="kit-note flex flex-wrap items-center gap-x-4 gap-y-1">
        {t('settingsPage.general.waylandPaste.nixos.detected')}
        {Object.entries(detected).map(([name, ok]) => (
          <code key={name} dir="ltr" className="flex items-center gap-1.5 text-foreground">
            <StatusMark ok={ok} />
            {name}
          </code>
        ))}
      </div>
      <div>
        <p className="font-medium">{t('settingsPage.general.waylandPaste.nixos.manualTitle')}</p>
        <p className="kit-note">{t('settingsPage.general.waylandPaste.nixos.manualDesc')}</p>
      </div>
      <CommandBlock text={NIXOS_YDOTOOL_SNIPPET} />
      <p className="kit-note">{t('settingsPage.general.waylandPaste.nixos.rebuildNote')}</p>
    </Card>
  );
}

/**
 * Numbers the steps from 1. Titles serve as keys and must differ within a guide; a command without
 * a label is keyed by its own text.
 */
const Guide = ({ steps }: { steps: readonly GuideStep[] }) => (
  <ol className="flex flex-col gap-5">
    {steps.map(({ title, desc, commands }, index) => (
      <li key={title} className="flex gap-3">
        <span className="grid size-5 flex-none place-items-center rounded-full bg-surface-3 font-medium text-[11px]">
          {index + 1}
        </span>
        <div className="flex min-w-0 flex-1 flex-col gap-1.5">
          <p className="font-medium">{title}</p>
          {desc && <p className="kit-note">{desc}</p>}
          {commands?.map(({ label, cmd }) => (
            <Fragment key={label ?? cmd}>
              {label && <bdi className="kit-note">{label}</bdi>}
              <CommandBlock text={cmd} />
            </Fragment>
          ))}
        </div>
      </li>
    ))}
  </ol>
);

/**
 * Lists the requirements with their state, and opens a guide for one that isn't met.
 */
function Checklist({ status }: { status: YdotoolStatus }) {
  const { t } = useTranslation();
  // Holds the requirement whose guide is open; null means that the sheet is closed.
  const [guided, setGuided] = useState<WaylandRequirement | null>(null);
  const checklist = buildWaylandChecklist(status, t);
  // A missing optional item doesn't count against readiness: with `ok` false and `required` false
  // the list can still be ready, while one missing required item is enough to show the rows.
  const isReady = checklist.every(({ ok, required }) => ok || !required);

  // Once everything required is there, these rows give way to a single line, so a missing optional
  // item is no longer listed either.
  const rows = checklist.map((item) => (
    <CardRow
      key={item.label}
      lead={<StatusMark ok={item.ok} />}
      title={<bdi>{item.label}</bdi>}
      description={
        <>
          {item.desc}
          {item.note && <span className="block text-warning">{item.note}</span>}
        </>
      }
    >
      {!item.ok && (
        <SettingsButton onClick={() => setGuided(item)}>
          <BookIcon size={14} />
          {t('settingsPage.general.waylandPaste.guide.open')}
        </SettingsButton>
      )}
    </CardRow>
  ));

  // The sheet stays mounted while closed, so its title and steps need fallbacks for when `guided`
  // is null.
  return (
    <>
      <Card>
        {isReady ? (
          <CardRow lead={<StatusMark ok />} title={t('settingsPage.general.waylandPaste.allGoodDesc')} />
        ) : (
          rows
        )}
      </Card>
      <Footnote>{t('settingsPage.general.waylandPaste.description')}</Footnote>
      <SettingsSheet
        open={guided !== null}
        onOpenChange={() => setGuided(null)}
        title={guided?.label ?? ''}
        description={guided?.desc}
      >
        <Guide steps={guided?.steps ?? []} />
      </SettingsSheet>
    </>
  );
}

/** Null outside a Wayland session. */
function useYdotoolStatus() {
  const { answer, reload: refresh } = useServiceAnswer(bridge.getYdotoolStatus);
  // Also null until the first answer arrives, so callers can't tell waiting from another kind of
  // session.
  return { status: answer?.isLinux && answer.isWayland ? answer : null, refresh };
}

/** For a desktop that asks its user, who may have said no. */
function TypingPermission({ typing }: { typing: ReturnType<typeof useTypingAccess> }) {
  const { t } = useTranslation();
  // `explanation` is a translation key, not finished text.
  const { isGranted, explanation, request } = typing;
  return (
    <Card>
      <PermissionRow
        icon={KeyboardIcon}
        title={t('typingPermission.title')}
        description={t(explanation)}
        granted={isGranted}
        onRequest={request}
      />
    </Card>
  );
}

/** Only in a Wayland session. It reads the system's state and never runs the commands that it shows. */
export function WaylandPasteSection() {
  const { t } = useTranslation();
  const { status, refresh } = useYdotoolStatus();
  const typing = useTypingAccess();
  // Waits for both answers, or the checklist could appear first and then be swapped for the
  // permission row.
  if (!status || !typing.isKnown) return null;
  const recheck = <TextLink onClick={refresh}>{t('settingsPage.general.waylandPaste.recheck')}</TextLink>;
  // A desktop that asks for permission comes first, even on NixOS, and then the tools aren't
  // listed. The recheck link is dropped in that case too, since it reloads only the status of the
  // tools.
  return (
    <SettingsPageSection
      id="wayland-paste"
      label={t('settingsView.dictation.wayland.title')}
      meta={!typing.askedBy && recheck}
    >
      {typing.askedBy ? (
        <TypingPermission typing={typing} />
      ) : status.isNixOS ? (
        <NixosPasteSetup status={status} />
      ) : (
        <Checklist status={status} />
      )}
    </SettingsPageSection>
  );
}
