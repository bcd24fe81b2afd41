import { anthropicRoute } from './chatAnthropic.ts';
import { chatCompletionsRoute } from './chatCompletions.ts';
import { geminiRoute } from './chatGemini.ts';
import { responsesRoute } from './chatResponses.ts';
import type { ModelReply, Route } from './routes.ts';

export const usualReply = (): ModelReply => ({ text: 'Grüße from the model 😀' });

/** The four formats in which language models are asked. Each refuses what its provider would. */
export const chatRoutes: readonly Route[] = [
  responsesRoute,
  chatCompletionsRoute,
  anthropicRoute,
  geminiRoute,
];
