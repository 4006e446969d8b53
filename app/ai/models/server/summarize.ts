import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { withoutMarks } from '../shared/own-words.ts';
import { aiReady, noAiYet } from '../shared/ready.ts';
import { saveChat, summarizeEntity, type InsightTask } from '../shared/summarize.ts';
import { ai, providers, recordContext } from './door.ts';

const role = 'You brief a seller on one of their records. Use only what is given below. Write plain text, without Markdown.';
const prompts: Record<InsightTask, string> = {
  summarize: 'Sum up where things stand: who they are, what they want, what is open and what is at risk. At most 150 words.',
  next_action: 'Name the one thing to do next, with whom, and why. Then the sentence to open with. At most 80 words.',
};
const most = { documents: 4, chars: 3000 };

async function documentsOf({ store }: App, entityId: string): Promise<string[]> {
  const filed = await store.find('document', { entityId });
  return filed
    .filter(({ extractedText }) => extractedText?.trim())
    .toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''))
    .slice(0, most.documents)
    .map(({ filename, extractedText = '' }) => `=== DOCUMENT: ${filename} ===\n${extractedText.slice(0, most.chars)}`);
}

export const answerSummarize: Answered = answer(
  summarizeEntity,
  { entityType: z.string(), entityId: z.string().min(1), task: z.enum(['summarize', 'next_action']) },
  async ({ entityType, entityId, task }, app) => {
    const config = app.loadConfig();
    if (!aiReady(config)) return { ok: false, error: noAiYet.error, hint: 'Set one up in Settings → Integrations.' };
    const facts = await app.use(recordContext)(entityType, entityId);
    if (!facts) return refuse(404, 'That record is not on file any more.');
    const documents = await documentsOf(app, entityId);
    const system = [role, facts, ...documents].join('\n\n');
    const said = await app.use(ai)._aiGen({ task: 'analyze', system, prompt: prompts[task], maxTokens: 700, entityType, entityId });
    if (!said.ok) return { ok: false, error: said.error };
    const { provider, model } = app.use(providers).destination({ task: 'analyze', chars: system.length });
    return { ok: true, text: withoutMarks(said.text), provider, model, contextStats: { documents: documents.length } };
  },
);

export const answerSaveChat: Answered = answer(
  saveChat,
  { entityType: z.string(), entityId: z.string(), text: z.string().min(1), messageCount: z.int() },
  async ({ entityType, entityId, ...chat }, app) => {
    if (!isTableName(entityType) || !app.store.get(entityType, entityId)) return refuse(404, 'That record is not on file any more.');
    const note = await app
      .use(notes)
      .addNoteToEntity(entityType, entityId, { ...chat, kind: 'ai_chat', date: new Date(app.now()).toISOString() });
    return note ? { ok: true } : refuse(500, 'The note could not be written.');
  },
);
