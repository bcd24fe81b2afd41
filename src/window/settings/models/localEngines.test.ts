/*
 * Holds back the service's answers to check that views share one question and that a late, older
 * answer cannot replace a newer one.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { useLocalEngines } from './localEngines.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';

const engine = (id: string) => ({ id }) as ReprocessEngine;

test('views that appear together ask once, and an answer from before a change is dropped', async () => {
  // Keeps the resolver of each question, so the test decides which is answered first.
  const answers: Array<(engines: ReprocessEngine[]) => void> = [];
  const service = fakeService({
    listReprocessEngines: () => new Promise((answer) => answers.push(answer)),
    listDiarizationEngines: () => [],
  });
  onTestFinished(service.stop);
  const { result } = renderHook(() => [useLocalEngines(), useLocalEngines()]);
  await act(async () => undefined);
  // The second view finds the first one's question still open and does not ask again.
  expect(answers).toHaveLength(1);

  await act(async () => void dispatchEvent(new Event(LOCAL_MODELS_CHANGED_EVENT)));
  // The second question is answered first. The older answer then finds that it is no longer the
  // newest and leaves the store alone.
  await act(async () => answers[1]?.([engine('new')]));
  await act(async () => answers[0]?.([engine('old')]));
  expect(result.current.map(({ engines }) => engines)).toEqual([[engine('new')], [engine('new')]]);
});
