import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { quickNote } from '../shared/note-routes.ts';
import { notes } from './door.ts';

/** The account that is named; people and homes may have none, and are a note's home themselves. */
function homeOf({ use }: App, id: string): { type: string; id: string; name: string } | null {
  const found = use(anyRecords).find([id]).get(id);
  return use(notes).homeOf(id) ?? (found ? { type: found.type, id, name: displayName(found.type, found.record) } : null);
}

const word = z.string().optional();
const sent = {
  companyId: z.string(),
  text: z.string().trim().min(1),
  kind: word,
  date: word,
  scope: word,
  isTranscript: z.boolean().optional(),
  source: word,
  docId: word,
};

export const answerQuickNote: Answered = answer(
  quickNote,
  sent,
  async ({ companyId, text, kind, date, scope, isTranscript, ...origin }, app) => {
    const { use } = app;
    const home = homeOf(app, companyId);
    if (!home) return refuse(404, 'That account is not on file any more.');
    const day = date && readDay(date);
    if (date && !day) return refuse(400, whyUnread('date', date));
    const note = await use(notes).addNoteToEntity(home.type, home.id, {
      ...origin,
      text,
      kind: kind || 'intel',
      // At noon it is the same day wherever it is read.
      ...(day && { date: new Date(`${day}T12:00`).toISOString() }),
      ...((scope === 'internal' || scope === 'external') && { scopeOverride: scope }),
      ...(isTranscript && { isTranscript }),
    });
    return note ? { ok: true, id: note.id, name: home.name, entityType: home.type } : refuse(500, 'The note could not be saved.');
  },
);
