import { z } from 'zod';
import { taggedPeople, textOf, type Note } from '#book/notes/shared/note.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { promisedActivityId } from '#book/notes/shared/promise.ts';
import { fieldFormats } from '#book/records/server/door.ts';
import { accountWith, companies, type Account } from '#book/companies/server/door.ts';
import { isJoined } from '#book/companies/shared/joined.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId, tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import {
  mobileLog,
  reassignNote,
  rescanNote,
  settleAction,
  settleConflict,
  type LogRow,
  type MobileAction,
  type MobileLog,
  type OpenConflict,
} from '../shared/log.ts';
import { _mobileProposeNewRecords, followUp, fromPhone, type Place, readPhoneNote, targetOf } from './capture.ts';
import { cut, longestKept } from './edits.ts';
import { _mkCompany, knownPerson } from './resolve.ts';

const noNote: Refused = { ok: false, error: 'That note no longer exists.' };
const capturedAtOf = ({ capturedAt, date, createdAt }: Note): string => capturedAt || date || createdAt || '';

function rowOf({ store }: App, note: Note, actions: MobileAction[]): LogRow {
  const nameOf = (type: string, id: string): string => {
    const record = id && store.get(tableName(type), id);
    return record ? displayName(type, record) : '';
  };
  const { id, entityType = '', entityId = '', companyId = '' } = note;
  const task = store.get('activity', promisedActivityId(note));
  const whenSaid = /follow[ -]?up\s+([^.,;\n]{1,40})/i.exec(textOf(note))?.[1] ?? '';
  const datePhrase = extractDate(whenSaid, new Date(capturedAtOf(note)))?.phrase ?? whenSaid;
  return {
    id,
    text: textOf(note),
    capturedAt: capturedAtOf(note),
    appliedAt: note.appliedAt ?? '',
    aboutText: note.aboutText ?? '',
    unfiled: Boolean(note.mobileUnfiled) || !entityId,
    filedTo: entityId ? { type: entityType, id: entityId, label: nameOf(entityType, entityId) || entityId } : null,
    companyId,
    companyName: accountWith(store, companyId)?.name ?? '',
    parse: note.mobileParse ?? null,
    tags: note.mobileTags ?? [],
    activity: task && { id: task.id, subject: task.subject ?? '', dueDate: task.dueDate ?? '', status: task.status ?? '', datePhrase },
    created: note.mobileCreated ?? null,
    ran: note.mobileRan ?? null,
    actions: actions.map(({ id, kind, preview, status, result = '' }) => ({ id, kind, preview, status, result })),
  };
}

async function readLog(app: App, days: number): Promise<MobileLog> {
  const since = app.now() - days * 86_400_000;
  const recent = (await app.store.find('note', { source: fromPhone })).filter(
    (note) => !note.syncedFromInstall && Date.parse(capturedAtOf(note)) >= since,
  );
  const actions = Map.groupBy(await app.store.find('mobile_action'), ({ noteId }) => noteId);
  const rows: LogRow[] = [];
  await eachInSteps(recent, (note) => rows.push(rowOf(app, note, actions.get(note.id) ?? [])));
  rows.sort((a, b) => Date.parse(b.capturedAt) - Date.parse(a.capturedAt));
  const pendingActions = rows.flatMap((row) => row.actions).filter(({ status }) => status === 'proposed').length;
  return {
    days,
    count: rows.length,
    unfiled: rows.filter(({ unfiled }) => unfiled).length,
    pendingActions,
    rows,
    conflicts: await openConflicts(app),
  };
}

async function openConflicts({ store }: App): Promise<OpenConflict[]> {
  const open = await store.find('mobile_conflict', { resolved: false });
  return open
    .flatMap(({ id, entityType, entityId, conflicts, capturedAt, at }): OpenConflict[] => {
      const record = store.get(tableName(entityType), entityId);
      if (!record) return [];
      // The user decides on what stands here now, which may be newer than the edit.
      const now = conflicts.map((conflict) => ({ ...conflict, mine: cut(record[conflict.field]) }));
      const differing = now.filter(({ mine, theirs }) => mine !== theirs);
      const name = displayName(entityType, record);
      return differing.length ? [{ id, entityType, entityId, conflicts: differing, capturedAt: capturedAt || at, name }] : [];
    })
    .toSorted((a, b) => Date.parse(b.capturedAt) - Date.parse(a.capturedAt));
}

/** The phone's value goes through the reader of typed values, like any other that a user decides on. */
async function settleEdit({ id, take }: { id: string; take: boolean }, { store, use }: App): Promise<{ ok: true } | Refused> {
  const conflict = store.get('mobile_conflict', id);
  if (!conflict || conflict.resolved) return { ok: false, error: 'That edit is no longer open.' };
  if (take) {
    const type = tableName(conflict.entityType);
    const record = store.get(type, conflict.entityId);
    if (!record) return { ok: false, error: 'That record no longer exists.' };
    if (conflict.conflicts.some(({ theirs }) => theirs.length >= longestKept))
      return { ok: false, error: 'Only the beginning of this text was kept. Type it here.' };
    const sent = Object.fromEntries(conflict.conflicts.map(({ field, theirs }) => [field, theirs]));
    const read = use(fieldFormats).readTyped(type, sent, record);
    if (typeof read === 'string') return { ok: false, error: read };
    await store.patch(type, record.id, read);
    if ('company' in read && isJoined(type)) await use(companies).moveToNamed(type, [record.id]);
  }
  await store.patch('mobile_conflict', id, { resolved: true });
  return { ok: true };
}

/** Gives whether a follow-up moved along. */
async function fileUnder(app: App, note: Note, { type, id }: Place): Promise<boolean> {
  const place = { entityType: type, entityId: id, companyId: type === 'company' ? id : undefined, contactId: undefined };
  const filed = await app.store.patch('note', note.id, {
    ...place,
    contactName: undefined,
    contactEmail: undefined,
    mobileUnfiled: undefined,
  });
  const moved = await app.store.patch('activity', promisedActivityId(note), place);
  if (filed && !note.entityId) await followUp(app, filed);
  return moved !== null;
}

/** "Added Ann Lee to Harbor Foods Inc." ends with one point. */
const sentence = (words: string): string => `${words.replace(/\.$/, '')}.`;

/** On the account where the note is now, which may have been filed since. */
async function addDeal(
  { store }: App,
  noteId: string,
  { name, amount, ...deal }: NonNullable<MobileAction['args']['deal']>,
  origin: object,
): Promise<string> {
  const companyId = store.get('note', noteId)?.companyId;
  const found = accountWith(store, companyId);
  // A partner's deal has a customer of its own.
  const account = found && { companyId, ...(found.type === 'company' && { company: found.name }) };
  await store.put('opportunity', { id: newId('Opp-', 8), name, ...(amount !== null && { amount }), ...deal, ...account, ...origin });
  return sentence(`Added the deal ${name}${phrase(' to ', found?.name)}`);
}

/** Whoever the note ties to no firm is of the account where it is now. */
function homeOf({ store }: App, { args, noteId }: MobileAction): Account | undefined {
  const note = store.get('note', noteId);
  const named = note?.mobileParse?.newPerson;
  return named && named.name === args.record?.name && !named.companyName ? accountWith(store, note?.companyId) : undefined;
}

/** The note tells how they were met, so it stands on their page too. */
async function tagIn({ store }: App, noteId: string, { id, label }: { id: string; label: string }): Promise<void> {
  const note = store.get('note', noteId);
  if (!note || note.entityId === id || taggedPeople(note).includes(id)) return;
  await store.patch('note', noteId, { mentions: [...(note.mentions ?? []), { type: 'contact', id, label }] });
}

async function run(app: App, action: MobileAction): Promise<string> {
  const { args, noteId } = action;
  const origin = { source: 'mobile_note', sourceNoteId: noteId, createdByDevice: 'mobile' };
  if (args.deal) return addDeal(app, noteId, args.deal, origin);
  const home = homeOf(app, action);
  const companyId = home?.id || args.record?.companyId || (await _mkCompany(app, args.companyName || args.name || '', origin));
  const person = args.record && { ...args.record, ...(home && { company: home.name }) };
  // Another note, or the user, may have brought them in since.
  const known = person && (await knownPerson(app, person.name, companyId));
  const personId = known ?? newId('Cont-', 8);
  if (person && !known) await app.store.put('contact', { id: personId, ...person, companyId, ...origin });
  const note = app.store.get('note', noteId);
  if (note?.mobileUnfiled) await fileUnder(app, note, companyId ? { type: 'company', id: companyId } : { type: 'contact', id: personId });
  if (person) await tagIn(app, noteId, { id: personId, label: person.name });
  if (known) return `${person?.name} is on file already.`;
  return sentence(person ? `Added ${person.name}${phrase(' to ', person.company)}` : `Added the account ${args.name}`);
}

async function settle(
  { id, do: choice }: { id: string; do: 'run' | 'dismiss' },
  app: App,
): Promise<{ ok: true; result: string } | Refused> {
  const { store } = app;
  const action = store.get('mobile_action', id);
  if (action?.status !== 'proposed') return { ok: false, error: 'That proposal is no longer open.' };
  // Closed before it runs: a second press must not add the person twice.
  await store.patch('mobile_action', id, { status: choice === 'run' ? 'done' : 'dismissed' });
  if (choice === 'dismiss') return { ok: true, result: action.preview };
  try {
    const result = await run(app, action);
    await store.patch('mobile_action', id, { result });
    await store.patch('note', action.noteId, { mobileRan: [...(store.get('note', action.noteId)?.mobileRan ?? []), result] });
    return { ok: true, result };
  } catch (error) {
    await store.patch('mobile_action', id, { status: 'proposed' });
    throw error;
  }
}

export const answerLog: Answered[] = [
  answer(mobileLog, { days: z.coerce.number().min(1).optional() }, async ({ days = 60 }, app) => ({
    ok: true,
    ...(await readLog(app, days)),
  })),
  answer(rescanNote, { noteId: z.string() }, async ({ noteId }, app) => {
    const note = app.store.get('note', noteId);
    if (!note) return noNote;
    const parse = await readPhoneNote(app, textOf(note));
    const read = (await app.store.patch('note', noteId, { mobileParse: parse })) ?? note;
    // Whom it is about may have come into the book since.
    const target = read.mobileUnfiled && (await targetOf(app, { about: read.aboutText }, parse));
    if (target) await fileUnder(app, read, target);
    return { ok: true, parse, proposed: await _mobileProposeNewRecords(app, app.store.get('note', noteId) ?? read, parse) };
  }),
  answer(settleConflict, { id: z.string(), take: z.boolean() }, settleEdit),
  answer(settleAction, { id: z.string(), do: z.enum(['run', 'dismiss']) }, settle, { anyOrigin: true }),
  answer(
    reassignNote,
    { noteId: z.string(), entityType: z.literal('company'), entityId: z.string() },
    async ({ noteId, entityId }, app) => {
      const note = app.store.get('note', noteId);
      if (!note) return noNote;
      if (!accountWith(app.store, entityId)) return { ok: false, error: 'That account no longer exists.' };
      return { ok: true, movedActivity: await fileUnder(app, note, { type: 'company', id: entityId }) };
    },
  ),
];
