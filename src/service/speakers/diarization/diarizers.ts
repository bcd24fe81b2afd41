/*
 * Holds what differs between the two diarizer programs: the open one's arguments, how each one's
 * output is read, and the log texts. Both parsers give the same shape of turn and leave out
 * entries that do not fit, so the manager can treat the programs alike.
 */
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { fieldsOf, listOf, parseJson } from '../../../shared/looseJson.ts';
import type { DiarizationModels } from './diarizationModels.ts';

/** How one diarizer program answers, and what the log says of its run. */
export interface Diarizer {
  /**
   * Gets the whole standard output, and only of a run that exited with code 0.
   */
  parse(output: string): DiarizationSegment[];
  says: Record<'starting' | 'timedOut' | 'failed' | 'notStarted' | 'complete', string>;
}

interface OpenDiarizerRun {
  wavPath: string;
  /** -1 lets the diarizer count. */
  numSpeakers?: number | undefined;
  threshold?: number | undefined;
}

/**
 * An undefined threshold is left out, so the program uses its own, while 0 is passed on.
 */
export const openDiarizerArgs = (
  models: Pick<DiarizationModels, 'pathOf'>,
  { wavPath, numSpeakers = -1, threshold }: OpenDiarizerRun,
): string[] => [
  `--segmentation.pyannote-model=${models.pathOf('segmentation')}`,
  `--embedding.model=${models.pathOf('embedding')}`,
  `--clustering.num-clusters=${numSpeakers}`,
  ...(threshold === undefined ? [] : [`--clustering.cluster-threshold=${threshold}`]),
  '--min-duration-on=0.2',
  '--min-duration-off=0.5',
  wavPath,
];

/**
 * Anchored at both ends, so a line with anything before or after the turn is no match.
 */
const TURN_LINE = /^(\d+(?:\.\d+)?)\s+--\s+(\d+(?:\.\d+)?)\s+(speaker_\d+)$/;

export const OPEN_DIARIZER: Diarizer = {
  parse: (output) =>
    output.split('\n').flatMap((line) => {
      // Without a match the empty list leaves `speaker` undefined, and the line yields nothing.
      const [, start, end, speaker] = TURN_LINE.exec(line.trim()) ?? [];
      return speaker ? [{ start: Number(start), end: Number(end), speaker }] : [];
    }),
  says: {
    starting: 'Starting diarization',
    timedOut: 'Diarization timed out',
    failed: 'Diarization process exited with error',
    notStarted: 'Diarization process error',
    complete: 'Diarization complete',
  },
};

export const MACOS_DIARIZER: Diarizer = {
  parse(output) {
    // Only the last line is read as JSON, so the program may print messages before it.
    const lastLine = output.trim().split('\n').at(-1) ?? '';
    return listOf(fieldsOf(parseJson(lastLine)).segments).flatMap((segment) => {
      // `Object` turns null into an empty object, which can be taken apart without throwing.
      const { start, end, speaker } = Object(segment);
      // `Number.isFinite` does not convert, so a time given as text is refused. A turn from 1 to 1
      // has no length and is dropped too.
      const isTurn = Number.isFinite(start) && Number.isFinite(end) && end > start;
      return isTurn && typeof speaker === 'string' && /^speaker_\d+$/.test(speaker)
        ? [{ start, end, speaker }]
        : [];
    });
  },
  says: {
    starting: 'Starting FluidAudio diarization',
    timedOut: 'FluidAudio diarization timed out',
    failed: 'FluidAudio diarization failed',
    notStarted: 'FluidAudio diarization process error',
    complete: 'FluidAudio diarization complete',
  },
};
