import { route, type Route } from '#core/shared/route.ts';

export type InsightTask = 'summarize' | 'next_action';
export type Insight =
  | { ok: true; text: string; provider?: string; model?: string; contextStats: { documents: number } }
  | { ok: false; error: string; hint?: string };

/** Sums a record up, or says what to do next about it. Nothing is stored. */
export const summarizeEntity: Route<{ entityType: string; entityId: string; task: InsightTask }, Insight> = route(
  'POST',
  '/api/ai/summarize-entity',
);

/** Adds one note to the record: the transcript of a chat about it. */
export const saveChat: Route<{ entityType: string; entityId: string; text: string; messageCount: number }, { ok: true }> = route(
  'POST',
  '/api/ai/chat-note',
);
