// A colleague erased somebody on request. Their record has gone from this install too, but not the mail and the notes that its user keeps
// alone, and these are found only by what stood on the record.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { type AddedAgain, erasedOnRequest } from '../shared/privacy.ts';
import { isTraceOfShared } from './areas.ts';
import { identityOf, isPersonTable, leftTable, people } from './people.ts';
import { _privacy } from './person.ts';

/** What the colleague's erase takes away here comes record by record. */
const untilAllCame = 60_000;

export async function keepFindable(app: App, { action, table, record, actor, reason }: Write): Promise<void> {
  if (action !== 'delete' || actor !== 'sync' || reason !== erasedOnRequest || !isPersonTable(table)) return;
  const at = new Date(app.now()).toISOString();
  await app.store.put(leftTable, { ...identityOf(record), id: record.id, was: table, at }, { actor: 'privacy' });
  app.broadcast({ type: 'person_erased', was: table, id: record.id });
  app.after('what is left of a person whom a colleague erased', untilAllCame, () => settleLeft(app));
}

/** What the app wrote about somebody by itself, and mail that was called off before it left, is nothing for its user to decide on. */
async function clearOwnTraces({ store }: App, id: string): Promise<void> {
  const notes = (await store.findAny('note', { entityId: [id], contactId: [id] })).filter(({ system }) => system);
  const calledOff = await store.find('scheduled_email', { contactId: id, status: 'cancelled' });
  const how = { actor: 'privacy', reason: erasedOnRequest };
  for (const note of notes) await store.remove('note', note.id, how);
  for (const mail of calledOff) await store.remove('scheduled_email', mail.id, how);
}

/** Traces of records that were shared go by themselves. Whatever else is left is the user's to erase, who is told at each start. */
export async function settleLeft(app: App): Promise<void> {
  const privacy = app.use(_privacy);
  for (const { id, was, isTold } of app.store.getAll(leftTable)) {
    if (!app.store.get(was, id)) await clearOwnTraces(app, id);
    const report = await privacy.report({ id });
    if (!('areas' in report)) continue;
    if (report.own) await app.store.remove(leftTable, id, { actor: 'privacy' });
    else if (report.areas.every(isTraceOfShared)) await privacy.erase({ id }, { ref: 'Erased by a colleague' });
    else if (isTold || (await app.store.patch(leftTable, id, { isTold: true }, { actor: 'privacy' })))
      app.broadcast({ type: 'person_erased', was, id, isLeft: true });
  }
}

export async function leftPeople(app: App): Promise<AddedAgain[]> {
  const further = await app.use(people).further();
  return further.flatMap(({ type, id, name, emails: [email = ''] }) => {
    const row = app.store.get(leftTable, id);
    return row?.isTold ? { type, id, name, email, erasedAt: localDayOf(row.at) } : [];
  });
}
