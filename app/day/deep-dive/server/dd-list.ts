import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { isDone } from '#book/notes/shared/activity.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import { sideAmong } from '#mail/filing/shared/wall.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { deepDiveList, type DeepDiveRow } from '../shared/dd-list.ts';

const names = ['name', 'companyName', 'title', 'label', 'firstName', 'lastName', 'email'] as const;
const times = ['lastActivityAt', 'lastEmailed', 'updatedAt'] as const;

/** Tells how many people a record has: those of an account, or those linked to a record of a type that users made. */
async function peopleCounter({ store }: App, type: Table): Promise<(id: string) => number | undefined> {
  if (type === 'contact') return () => undefined;
  const people = await store.findLiteSoon('contact', ['companyId']);
  const counts = new LargeMap<number>();
  await eachInSteps(people, ({ id, companyId }) => {
    const key = type === 'company' ? String(companyId ?? '') : id;
    counts.set(key, (counts.get(key) ?? 0) + 1);
  });
  return type === 'company' ? (id) => counts.get(id) ?? 0 : (id) => store.getLinked(id).filter((other) => counts.has(other)).length;
}

/** The time of the latest mail with each account, partners among them, or with each person. */
async function latestMail({ use }: App, type: Table): Promise<LargeMap<string>> {
  const latest = new LargeMap<string>();
  if (!isAccount(type) && type !== 'contact') return latest;
  const buckets = await (type === 'contact' ? use(inboxLists).parties() : use(inboxLists).buckets());
  await eachInSteps(buckets, ({ companyId, lastAt }) => latest.set(companyId, lastAt));
  return latest;
}

/** The time of the latest note on each account and person, or of what was last done with them. */
async function latestWork({ store }: App): Promise<LargeMap<string>> {
  const latest = new LargeMap<string>();
  const whom = ['companyId', 'contactId', 'entityId'] as const;
  const touch = (row: { readonly [field: string]: unknown }, at: unknown): void => {
    for (const id of new Set(whom.map((field) => String(row[field] ?? ''))))
      if (id && String(at ?? '') > (latest.get(id) ?? '')) latest.set(id, String(at));
  };
  await eachInSteps(await store.findLiteSoon('note', [...whom, 'date', 'createdAt']), (note) => touch(note, note.date || note.createdAt));
  await eachInSteps(await store.findLiteSoon('activity', [...whom, 'status', 'completedAt', 'date']), (activity) => {
    if (isDone(activity)) touch(activity, activity.completedAt || activity.date);
  });
  return latest;
}

const newestFirst = ({ lastActivityAt: a = '' }: DeepDiveRow, { lastActivityAt: b = '' }: DeepDiveRow): number =>
  a === b ? 0 : a < b ? 1 : -1;

async function rowsOf(app: App, type: Table, mode: string | undefined): Promise<DeepDiveRow[]> {
  const { store, use } = app;
  const sideOf = isSide(mode) ? sideAmong(await use(wall).offWork()) : () => '' as const;
  const [countOf, mailed, worked] = [await peopleCounter(app, type), await latestMail(app, type), await latestWork(app)];
  const rows: DeepDiveRow[] = [];
  await eachInSteps(await store.findLiteSoon(type, [...names, ...times, 'companyId']), (record) => {
    const { id, lastActivityAt, lastEmailed, updatedAt } = record;
    const account = type === 'company' ? id : String(record['companyId'] ?? '');
    if (account && !showsIn(sideOf(account), mode)) return;
    const count = countOf(id);
    const at =
      [mailed.get(id), worked.get(id), lastActivityAt, lastEmailed]
        .map((time) => String(time ?? ''))
        .toSorted()
        .at(-1) || String(updatedAt ?? '');
    rows.push({ id, name: displayName(type, record), ...(count !== undefined && { count }), ...(at && { lastActivityAt: at }) });
  });
  return sortInSteps(rows, (a, b) => newestFirst(a, b) || (b.count ?? 0) - (a.count ?? 0));
}

/** Everything that the list of a built-in type shows. Links move no version, so other types are read each time. */
function versionOf({ store, use }: App, type: Table, mode = ''): string {
  const tables = [type, 'contact', 'email', 'email_send', 'note', 'activity'] as Table[];
  return [...tables.map((table) => store.tableVersion(table)), use(wall).version(), type, mode].join('.');
}

export const answerDeepDiveList: Answered = answer(
  deepDiveList,
  { type: z.string(), mode: z.string().optional() },
  async ({ type, mode }, app, asked) => {
    const isBuiltIn = type === 'company' || type === 'contact';
    if (!isTableName(type) || !(isBuiltIn || app.use(customTypes).all().has(type))) return refuse(404, 'There is no such kind of record.');
    if (!isBuiltIn) return { companies: await rowsOf(app, type, mode) };
    const version = versionOf(app, type, mode);
    const unchanged = listReply(asked, 'companies', version, () => []);
    if (unchanged.status === 304) return unchanged;
    const rows = await rowsOf(app, type, mode);
    return listReply(asked, 'companies', version, () => listOf(rows));
  },
);
