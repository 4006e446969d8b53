import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { mentionsOf, taggedPeople, type Mention, type Note } from '../shared/note.ts';
import { relateNote, type Related, type Relation } from '../shared/note-routes.ts';
import { loggedActivityId, promisedActivityId } from '../shared/promise.ts';
import { gone } from './edit-note.ts';
import { _noteMentionsToOpp } from './follow-note.ts';

const mention = z.object({ id: z.string().min(1), type: z.string().optional(), label: z.string().optional() }) as z.ZodType<Mention>;

/** The task that was made of a note, and the call that it tells of, stay with its people and its deal. */
async function follow({ store }: App, note: Note): Promise<number> {
  const [contactIds, { opportunityId }] = [taggedPeople(note), note];
  let moved = 0;
  for (const id of [promisedActivityId(note), loggedActivityId(note)]) {
    const made = store.get('activity', id);
    if (!made || (made.opportunityId === opportunityId && String(made.contactIds ?? []) === String(contactIds))) continue;
    await store.patch('activity', id, { contactIds, opportunityId } as object);
    moved += 1;
  }
  return moved;
}

async function relate(app: App, { id, mentions, opportunityId }: Relation): Promise<Related | null> {
  const { store } = app;
  const note = store.get('note', id);
  if (!note) return null;
  const others = mentionsOf(note).filter(({ type = 'contact' }) => type !== 'contact') as Mention[];
  const deal = opportunityId ? store.get('opportunity', opportunityId) : null;
  const related = await store.patch('note', id, {
    mentions: [...mentions, ...others],
    taggedContacts: undefined,
    opportunityId: deal?.id,
    opportunityName: deal ? deal.name || deal.title || deal.id : undefined,
  } as Partial<Note>);
  if (!related) return null;
  return { ok: true, note: related, backfilled: await follow(app, related), joinedDeal: (await _noteMentionsToOpp(app, related)).linked };
}

export const answerRelateNote: Answered = answer(
  relateNote,
  { id: z.string(), mentions: z.array(mention), opportunityId: z.string() },
  async (sent, app) => (await relate(app, sent)) ?? refuse(404, gone),
);
