import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { notes } from '#book/notes/server/door.ts';
import { runPrompt, type PromptRun } from '../shared/run-prompt.ts';
import { assistant, recordContext } from './door.ts';
import { signedByUser } from './generate.ts';

const sent = z.object({
  entityType: z.string().optional(),
  entityId: z.string().optional(),
  promptName: z.string(),
  userPrompt: z.string().trim().min(1),
  webSearch: z.boolean().optional(),
  saveAsNote: z.boolean().optional(),
  noteLabel: z.string().optional(),
  latestOnly: z.boolean().optional(),
  maxTokens: z.int().positive().optional(),
  toOthers: z.boolean().optional(),
}) as z.ZodType<PromptRun>;

/** What an analysis may take when nobody asks for another size: two pages. */
const usualSize = 900;
const brokeOff = '\n\n*The answer breaks off here, for it grew too long.*';

/** Keeps an answer where people find it again: on the record it is about. */
async function keep(
  app: App,
  { entityType = '', entityId = '', promptName, noteLabel, latestOnly }: PromptRun,
  text: string,
): Promise<boolean> {
  const label = noteLabel || promptName;
  const earlier = latestOnly ? await app.store.find('note', { entityId, promptName: label }) : [];
  const note = await app.use(notes).addNoteToEntity(entityType, entityId, { kind: 'ai_summary', promptName: label, text });
  if (note) for (const old of earlier) if (old.entityType === entityType) await app.store.remove('note', old.id, { actor: 'system' });
  return note !== null;
}

export const answerRunPrompt: Answered = answer(runPrompt, sent, async (run, app) => {
  const { entityType = '', entityId = '', userPrompt, webSearch = false, maxTokens, toOthers } = run;
  const context = entityId ? await app.use(recordContext)(entityType, entityId, toOthers ? 'toOthers' : undefined) : '';
  // A short answer is one that the user will send as their own.
  const task = maxTokens || !entityId ? 'draft' : 'analyze';
  const said = await app.use(assistant).answer({
    text: userPrompt,
    history: [],
    context,
    task,
    webSearch,
    ...(toOthers && { toOthers }),
    entityType,
    entityId,
    maxTokens: maxTokens ?? usualSize,
  });
  if (!said.ok) return { ok: false, error: said.error };
  // Many a saved prompt asks for a mail.
  const text = signedByUser(app.loadConfig(), said.text);
  if (run.saveAsNote && entityId && !(await keep(app, run, text + (said.cut ? brokeOff : ''))))
    return { ok: false, error: 'The answer could not be kept on the record.' };
  const webSearchUsed = said.searched === true;
  const searchUnavailable = webSearch && !webSearchUsed && !said.canSearch;
  return { ok: true, text, ...(said.cut && { cut: true }), webSearchUsed, searchUnavailable };
});
