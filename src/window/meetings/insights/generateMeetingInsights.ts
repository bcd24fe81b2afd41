import type { MeetingInsights } from '../../../shared/bridge/noteRecords.ts';
import { orvaneContextFor } from '../../../shared/reasoning/orvaneCloud.ts';
import { bridge } from '../../bridge/index.ts';
import { resolveNoteModel } from '../../reasoning/noteActions/generateTitle.ts';
import { getSettings, type SettingsFields } from '../../settings/index.ts';
import { buildInsightsPrompt, type InsightTurn, languageName } from './insightsPrompt.ts';
import { parseInsightsResponse } from './insightsReply.ts';

export interface InsightsRequest {
  noteId: number;
  noteTitle: string;
  turns: readonly InsightTurn[];
  nameOf(speakerKey: string): string;
  /** Of the transcript that the turns are made from. */
  hash: string;
}

const INSIGHTS_MAX_TOKENS = 2000;

export function noteFormattingReady(settings: SettingsFields): boolean {
  const { model, lacksEndpoint } = resolveNoteModel(settings);
  return Boolean(model) && !lacksEndpoint;
}

/** Null without a model, without words, and for a reply that is no use. */
export async function generateMeetingInsights(request: InsightsRequest): Promise<MeetingInsights | null> {
  const settings = getSettings();
  const turns = request.turns.filter(({ text }) => text.trim());
  if (!noteFormattingReady(settings) || turns.length === 0) return null;
  const { selection, model, config } = resolveNoteModel(settings);
  const { system, user } = buildInsightsPrompt(turns, request.nameOf, {
    meetingTitle: request.noteTitle,
    language: languageName(settings.uiLanguage),
  });
  const { reasoningService } = await import('../../reasoning/reasoning.ts');
  const reply = await reasoningService.processText(user, model, null, {
    ...config,
    systemPrompt: system,
    temperature: 0.2,
    maxTokens: INSIGHTS_MAX_TOKENS,
    orvane: await orvaneContextFor(selection, request.noteId, 'summary', bridge.getNote),
  });
  const found = parseInsightsResponse(reply, turns);
  return found && { ...found, transcriptHash: request.hash, generatedAt: new Date().toISOString() };
}
