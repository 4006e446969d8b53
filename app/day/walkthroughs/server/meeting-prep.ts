import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { findWhoWith, keepPrep, type PrepToKeep } from '../shared/meeting-prep.ts';

/** What a meeting can be with. */
const types = new Set(['company', 'contact', 'opportunity', 'lead', 'partner']);
const most = { title: 160, prep: 6000, hits: 12 };
const day = 86_400_000;

async function keepNote(app: App, { type, id }: PrepToKeep, title: string, prep: string): Promise<Part> {
  const text = `Meeting prep — ${title}\n\n${prep.slice(0, most.prep)}`;
  try {
    const known = await app.store.find('note', { entityId: id });
    if (known.some((note) => textOf(note) === text)) return { ok: null, text: 'The prep is a note on the record already.' };
    const note = await app.use(notes).addNoteToEntity(type, id, { text, kind: 'text', source: 'meeting_prep' });
    return note ? { ok: true, text: 'The prep is a note on the record.' } : { ok: false, text: 'The note did not save.' };
  } catch (error) {
    return { ok: false, text: `The note did not save: ${reasonOf(error)}` };
  }
}

async function addTask({ store, now }: App, { type, id, when = '', meetingId }: PrepToKeep, title: string): Promise<Part> {
  const start = instantOf(when);
  const dueDate = localDay(new Date(Number.isNaN(start) ? now() : Math.max(now(), start - day)));
  const [taskId, at, subject] = [newId('Act-'), new Date(now()).toISOString(), `Prep: ${title}`];
  const known = (await store.find('activity', { entityId: id, subject })).find((task) => !isOver(task));
  if (known) return { ok: null, text: `A task "${subject}" is there already, due ${nearDay(known.dueDate)}.` };
  try {
    await store.put('activity', {
      id: taskId,
      cardId: `Card-${taskId}`,
      activityType: 'task',
      subject,
      dueDate,
      status: 'open',
      date: at,
      createdAt: at,
      entityType: type,
      entityId: id,
      source: 'meeting_prep',
      ...(meetingId && { sourceMeetingId: meetingId }),
      ...(type === 'contact' && { contactId: id }),
      ...(type === 'company' && { companyId: id }),
    });
    return { ok: true, text: `A task "${subject}" is due ${nearDay(dueDate)}.` };
  } catch (error) {
    return { ok: false, text: `The task was not made: ${reasonOf(error)}` };
  }
}

const text = z.string().optional();

export const meetingPrepRoutes: Answered[] = [
  answer(findWhoWith, { q: z.string().default('') }, async ({ q }, app) => {
    const found = await app.api(recordSearch, { q, mode: 'work' });
    if (!found.ok) return found;
    const hits = found.results
      .filter(({ entityType, otherSide }) => types.has(entityType) && !otherSide)
      .map(({ entityType, id, name, company = '', companyName = '' }) => ({ type: entityType, id, name, company: company || companyName }));
    return { ok: true, hits: hits.slice(0, most.hits) };
  }),
  answer(
    keepPrep,
    {
      type: z.string().default(''),
      id: z.string().default(''),
      title: text,
      prep: text,
      task: z.boolean().optional(),
      when: text,
      meetingId: text,
    },
    async (sent, app) => {
      if (!sent.type || !sent.id) return refuse(400, 'Pick who the meeting is with first.');
      const title = (sent.title?.trim() || 'Meeting').slice(0, most.title);
      const prep = sent.prep?.trim();
      const parts: Part[] = [];
      if (prep) parts.push(await keepNote(app, sent, title, prep));
      if (sent.task) parts.push(await addTask(app, sent, title));
      return { ok: true, parts: parts.length ? parts : [{ ok: null, text: 'Nothing to save — the prep is on screen.' }] };
    },
  ),
];
