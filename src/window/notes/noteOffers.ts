interface SummaryFacts {
  isRecording: boolean;
  hasTranscriptSegments: boolean;
  hasSummary: boolean;
  canEdit: boolean;
  isProcessingAction: boolean;
}

export const shouldOfferSummary = (note: SummaryFacts): boolean =>
  note.hasTranscriptSegments &&
  note.canEdit &&
  !note.isRecording &&
  !note.hasSummary &&
  !note.isProcessingAction;

interface AskFacts {
  text: string;
  hideInput?: boolean;
  askDisabled?: boolean;
  suggestions: readonly unknown[];
}

export const showAskSuggestions = ({ text, hideInput, askDisabled, suggestions }: AskFacts): boolean =>
  !text.trim() && !hideInput && !askDisabled && suggestions.length > 0;
