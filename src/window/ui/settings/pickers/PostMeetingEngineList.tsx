/*
 * Lists the engines that can go over a recording after a meeting and lets the user pick one.
 * Clicking a row only moves the local selection; the stored engine changes through list.choose,
 * which the footer's button calls. Until the engines are known there is just a pending or failed
 * state with Cancel. Row, badge and button all compare against the same current id, so they agree
 * on what is in use.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { DEFAULT_POST_MEETING_ENGINE_ID, useSettingsStore } from '../../../settings/index.ts';
import {
  engineLabel,
  engineLogoId,
  isEngineDownloadable,
  isEngineLeftOut,
  lacksSpeechModel,
  postMeetingEngineStatus,
} from '../../../settings/jobs/postMeetingEngines.ts';
import { sizeOrFallback } from '../../../settings/models/modelSizes.ts';
import { usePostMeetingEngines } from '../../../settings/models/usePostMeetingEngines.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { SettingsButton } from '../shared/index.ts';
import {
  EngineDownloadControl,
  EnginesPending,
  InUseBadge,
  PickerOptionRow,
  PickerOptions,
} from './localModelRows.tsx';
import {
  doneAction,
  type PickerAction,
  type PickerExits,
  PickerFooter,
  pickModelAction,
} from './PickerFooter.tsx';

export function PostMeetingEngineList({ onClose, onOpenLibrary }: PickerExits) {
  const { t } = useTranslation();
  const { postMeetingEngineId } = useSettingsStore();
  const list = usePostMeetingEngines();
  // Uses || so that an empty stored id falls back to the default as well, not only a missing one.
  const currentId = postMeetingEngineId || DEFAULT_POST_MEETING_ENGINE_ID;
  const [selectedId, select] = useState(currentId);
  const { engines } = list;

  // The order decides: no selection asks for a model, the current engine gives "Done" even if it
  // is not downloaded, and only then does the download state matter. No action here sets
  // staysOpen, so the footer closes the sheet right after applying.
  function actionFor(engine: ReprocessEngine | undefined): PickerAction {
    if (!engine) return pickModelAction(t);
    if (engine.id === currentId) return doneAction(t);
    const use = () => list.choose(engine);
    if (engine.downloaded)
      return { label: t('settingsView.picker.use', { model: engineLabel(engine.id, engines) }), apply: use };
    // For an engine that cannot be downloaded apply becomes false, which disables the button but
    // keeps its label.
    return { label: t('settingsView.picker.downloadAndUse'), apply: isEngineDownloadable(engine) && use };
  }

  // Must stay below the hooks above, which React needs to run in the same order on each render.
  if (!engines) {
    return (
      <>
        <EnginesPending loadFailed={list.loadFailed} />
        <PickerFooter onClose={onClose} />
      </>
    );
  }

  // The current engine keeps its row even when it would be left out; otherwise the initial
  // selection would point at nothing visible.
  const offered = engines.filter((engine) => engine.id === currentId || !isEngineLeftOut(engine));
  const status = (engine: ReprocessEngine) => {
    const text = postMeetingEngineStatus(engine, t);
    return lacksSpeechModel(engine) ? <span className="text-warning">{text}</span> : text;
  };

  // A missing speech model comes first, also for the engine in use, because the library is where
  // that is solved. A current engine that is not downloaded gets the download control instead of
  // the badge.
  function trailingFor(engine: ReprocessEngine): ReactNode {
    if (lacksSpeechModel(engine))
      return <SettingsButton onClick={onOpenLibrary}>{t('settingsView.picker.getModels')}</SettingsButton>;
    if (engine.id === currentId && engine.downloaded) return <InUseBadge />;
    // Starting a download from the row also selects it, so the footer speaks of the same engine.
    return <EngineDownloadControl engine={engine} engines={list} onStart={() => select(engine.id)} />;
  }

  // A row is disabled only if its engine is unavailable, cannot be downloaded and is not the
  // current one. The footer searches the offered rows alone, so a selected engine that drops out
  // of them turns the button into "Pick a model".
  return (
    <>
      <PickerOptions>
        {offered.map((engine) => (
          <PickerOptionRow
            key={engine.id}
            logo={engineLogoId(engine)}
            name={engineLabel(engine.id, engines)}
            size={sizeOrFallback(engine.downloadBytes)}
            selected={engine.id === selectedId}
            disabled={
              engine.id !== currentId &&
              engine.unavailableReason !== undefined &&
              !isEngineDownloadable(engine)
            }
            onSelect={() => select(engine.id)}
            trailing={trailingFor(engine)}
          >
            {status(engine)}
          </PickerOptionRow>
        ))}
      </PickerOptions>
      <PickerFooter
        primary={actionFor(offered.find(({ id }) => id === selectedId))}
        onClose={onClose}
        left={<TextLink onClick={onOpenLibrary}>{t('settingsView.picker.openLibrary')}</TextLink>}
      />
    </>
  );
}
