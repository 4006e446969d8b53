// What happened on this install that the organization is told of: work-side events alone.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { tableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { hasOptedOut, isOptedOut } from '#book/contacts/shared/contact-status.ts';
import { callStart, type Transcript } from '#book/memory/shared/transcript.ts';
import { activityTime, isAmongUs, recapOf } from '#book/notes/shared/activity.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { noteTime } from '#book/notes/shared/note-when.ts';
import { afterReview } from '#book/records/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import type { SendDescription } from '#outreach/tracking/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { keptHere, type EntryAbout, type EntryKind, type JournalEntry } from '../../shared/journal.ts';
import { leftOrganization } from '../../shared/record-sync.ts';
import { _rsCompanyOf, _tsCompanyFor, companySides, isKept, nameOfAccount } from '../accounts.ts';
import { newsFor } from '../records/audience.ts';
import { isOwnTask } from '../records/types.ts';
import { _tsStopDualWrite } from './stops.ts';

export interface Journal {
  /** Who writes; without an install id nothing is journalled. */
  _tsIdentGet(): { installId: string; email: string };
  /** Appends one entry; never fails its caller. `about` is the record that it may be withdrawn for. */
  _tsJournalAdd(kind: EntryKind, entityRef: EntryAbout, payload: object, companyId: string, about?: string): Promise<void>;
  /** Notes something for the user's own figures alone: it says only what kind of thing was done, and never leaves. */
  countHere(kind: EntryKind, companyId: string, about: string): Promise<void>;
}
export const journal: Service<Journal> = service('this install’s journal');

/** Numbers count from here in seconds, so that an install restored from a backup never gives one of them again. */
const firstSecond = Date.UTC(2025, 0, 1) / 1000;

export function eidOf(installId: string, seq: number): string {
  return `${installId}:${String(seq).padStart(6, '0')}`;
}

export function makeJournal(app: App): Journal {
  const { store } = app;
  let last: number | undefined;

  function _tsSeqNext(): number {
    store.ensureTable('journal');
    last ??= store.rawAll<{ seq: number | null }>(`SELECT data ->> '$.seq' AS seq FROM journal ORDER BY rowid DESC LIMIT 1`)[0]?.seq ?? 0;
    return (last = Math.max(last + 1, Math.floor(app.now() / 1000) - firstSecond));
  }
  function _tsIdentGet(): { installId: string; email: string } {
    const { installId = '', userEmail, gmailEmail } = app.loadConfig();
    return { installId, email: (userEmail || gmailEmail || '').trim().toLowerCase() };
  }
  async function add(entry: Pick<JournalEntry, 'kind' | 'entityRef' | 'payload' | 'companyId' | 'about' | 'pushedAt'>): Promise<void> {
    try {
      const { installId, email: authorEmail } = _tsIdentGet();
      if (!installId) return;
      const seq = _tsSeqNext();
      const eid = eidOf(installId, seq);
      await store.put('journal', { id: eid, eid, seq, installId, authorEmail, t: app.now(), side: 'work', ...entry });
    } catch (error) {
      app.log(`[teamsync] an event is not in the journal: ${reasonOf(error)}`);
    }
  }
  return {
    _tsIdentGet,
    _tsJournalAdd: (kind, entityRef, payload, companyId, about) =>
      add({ kind, entityRef, payload: { ...payload }, companyId, ...(about && { about }), pushedAt: '' }),
    countHere: (kind, companyId, about) => add({ kind, entityRef: {}, payload: {}, companyId, about, pushedAt: keptHere }),
  };
}

const told = new Set(['contact', 'lead', 'opportunity', 'note', 'activity'].map(tableName) as string[]);

/** Whether the user keeps a record to themself, or what it is about; a call is about its meeting. */
export function isKeptOff(app: App, id: string | undefined): boolean {
  const call = id ? app.store.get('transcript', id) : null;
  if (call) return isKeptOff(app, call.activityId);
  return [...told].some((table) => {
    const record = id ? (app.store.get(tableName(table), id) as AnyRecord | null) : null;
    return record && isKept(app, table, record);
  });
}

/** Whether the organization may hear of an account: it is known to be work, and not kept to oneself. */
function isTold(app: App, companyId: string): boolean {
  if (!companyId || app.use(companySides)._tsSideOfCompany(companyId) !== 'work') return false;
  const account = accountWith(app.store, companyId);
  return Boolean(account && !account.record.teamSyncOff && newsFor(app, account));
}

const longestRecap = 1200;
const cut = (text: unknown, most: number): string => String(text ?? '').slice(0, most);
const cutAll = (list: unknown, items: number, each: number): string[] =>
  (Array.isArray(list) ? list : []).slice(0, items).map((item) => cut(typeof item === 'object' ? textIn(item) : item, each));
const textIn = (item: unknown): unknown => {
  const { text, title, name } = Object(item) as { text?: unknown; title?: unknown; name?: unknown };
  return text ?? title ?? name;
};

export async function _tsJournalEmailOut(app: App, info: SendDescription): Promise<void> {
  const recipients = [info.to].flat().filter(Boolean);
  const email = String(recipients[0] ?? '')
    .trim()
    .toLowerCase();
  const companyId = email && _tsCompanyFor(app, info.contactId, info.entityType, info.entityId);
  if (!companyId || !isTold(app, companyId) || [info.contactId, info.entityId].some((id) => isKeptOff(app, id))) return;
  if (info.accountEmail && app.use(companySides).isPrivateSend({ accountEmail: info.accountEmail })) return;
  const { subject, via, sequenceId = '', sequenceName, stepNum = null } = info;
  const payload = {
    subject: cut(subject, 200),
    via,
    sequenceId,
    sequenceName: cut(sequenceName, 120),
    stepNum,
    recipients: recipients.length,
  };
  const about = { type: 'contact', email, name: '', company: nameOfAccount(app, companyId) };
  await app.use(journal)._tsJournalAdd('email_out', about, payload, companyId);
}

export async function _tsJournalCall(app: App, call: Transcript): Promise<void> {
  const record: AnyRecord = { ...call };
  const companyId = call.companyId || _tsCompanyFor(app, record['contactId'], record['entityType'], record['entityId']);
  if (!isTold(app, companyId) || isKeptOff(app, call.id) || isAmongUs(app.store.get('activity', call.activityId ?? '') ?? {})) return;
  if ((await app.store.find('journal', { about: call.id })).some(({ kind }) => kind === 'call_summary')) return;
  const payload = {
    summary: cut(call.summary, longestRecap),
    durationMs: Number(call.durationMs) || 0,
    participants: cutAll(call.participants, 12, 80).filter(Boolean),
    nextSteps: cutAll(call.next_steps, 6, 200),
    objections: cutAll(call.objections, 6, 200),
    transcriptId: call.id,
    hasAudio: Boolean(record['audioPath'] || record['audio'] || record['file']),
    at: callStart(call),
  };
  const about = { type: 'company', email: '', name: cut(call.title || 'Call', 140), company: nameOfAccount(app, companyId) };
  await app.use(journal)._tsJournalAdd('call_summary', about, payload, companyId, call.id);
}

interface Told {
  kind: EntryKind;
  name?: string;
  email?: string;
  payload: object;
}

/** So much of a note is told. */
export const longestBody = 4000;
const evaluation = ['aiEvaluation', 'aiHighlights', 'aiNextSteps', 'aiCustomerActions', 'aiOpenPricing'] as const;

/** A meeting may be written down hours later, and is told of at its own time. */
function noteEntry({ store }: App, note: Note): Told {
  const { transcriptId, isTranscript } = note;
  const meeting = store.get('activity', note.activityId ?? '');
  // What the own side said among itself is no talk with a customer.
  const noteType = (!meeting || !isAmongUs(meeting)) && note.noteType ? note.noteType : '';
  const title = note.title || meeting?.subject || '';
  const read = Object.fromEntries(evaluation.flatMap((field) => (note[field] ? [[field, note[field]]] : [])));
  const at = /^(?:meeting|call)$/i.test(noteType) && { at: meeting ? activityTime(meeting) : noteTime(note) };
  // Of a call its summary crosses, and not every word that was said.
  return {
    kind: 'note',
    payload: { title, noteType, body: isTranscript ? '' : cut(textOf(note), longestBody), transcriptId, ...at, ...read },
  };
}

function personEntries(record: AnyRecord, previous: AnyRecord | undefined, table: string): Told[] {
  const { email = '', title = '', jobTitle = title, phone = '', mobile = '', status } = record as Record<string, string | undefined>;
  const who = { name: displayName(table, record), email };
  // Somebody may say "no" whose mail had come back before.
  const isNewNo = hasOptedOut(record) && !hasOptedOut(previous ?? {});
  const isNewStop = isNewNo || (_doNotContact(record) && !_doNotContact(previous));
  const stop = isNewNo ? isOptedOut(status) : _doNotContact({ status });
  const isBooked = record['callBooked'] === 'yes' && previous?.['callBooked'] !== 'yes';
  const isConverted = table === 'lead' && record['converted'] && !previous?.['converted'];
  return [
    ...(previous || table !== 'contact' ? [] : [{ kind: 'contact_new' as const, ...who, payload: { title: jobTitle, phone, mobile } }]),
    ...(previous || table !== 'lead' ? [] : [{ kind: 'lead_new' as const, ...who, payload: { source: record['source'] } }]),
    ...(isConverted ? [{ kind: 'lead_converted' as const, ...who, payload: { source: record['source'] } }] : []),
    ...(isBooked ? [{ kind: 'call_booked' as const, ...who, payload: {} }] : []),
    ...(isNewStop ? [{ kind: 'stop_signal' as const, ...who, payload: { status: stop ? status : 'opt-out' } }] : []),
  ];
}

function dealEntries(deal: AnyRecord, previous?: AnyRecord): Told[] {
  const { stage = '', amount } = deal as { stage?: string; amount?: unknown };
  const name = displayName('opportunity', deal);
  // Under another name it is the same deal.
  const oppId = deal.id;
  if (!previous) return [{ kind: 'opp_new', name, payload: { stage, amount, oppId } }];
  const from = String(previous['stage'] ?? '');
  return from === stage ? [] : [{ kind: 'stage_change', name, payload: { from, to: stage, amount, oppId } }];
}

function eventsOf(app: App, { table, record, previous }: Write): Told[] {
  if (table === 'contact' || table === 'lead') return personEntries(record, previous, table);
  if (table === 'opportunity') return dealEntries(record, previous);
  // What the reader of a page left there, or a visitor sent, is no work of the user's.
  if (record['readerName'] || record['sentBy']) return [];
  if (table === 'note') return previous || record['system'] || record['imported'] ? [] : [noteEntry(app, record)];
  if (table !== 'activity' || isOwnTask(table, record) || (previous && !isOwnTask(table, previous))) return [];
  if (isAmongUs(record)) return [];
  const { type = '', subject = '', title = subject, outcome = '' } = record as Record<string, string | undefined>;
  const activityType = String(record['activityType'] || type);
  const isTalk = /call/i.test(activityType) || _isMeetingType(activityType);
  const said = isTalk ? cut(recapOf(record), longestRecap) : outcome;
  return [
    {
      kind: 'activity',
      name: subject || title,
      payload: { activityType, subject: subject || title, outcome: said, at: activityTime(record) },
    },
  ];
}

const evaluatedWithinMs = 24 * 3_600_000;

const withdrawn: { readonly [table: string]: readonly string[] } = {
  note: ['note'],
  activity: ['activity'],
  opportunity: ['opp_new', 'stage_change'],
};

/** The entries of a note, a call or a deal that is gone, or of a note that an AI has read since, are withdrawn. */
async function withdraw(app: App, table: string, id: string, companyId: string, sinceMs = 0, isReplaced = false): Promise<boolean> {
  const kinds = withdrawn[table] ?? [];
  const told = kinds.length ? await app.store.find('journal', { about: id }) : [];
  const earlier = told.filter(({ kind, t }) => kinds.includes(kind) && t > sinceMs);
  if (!earlier.length) return false;
  const payload = { eids: earlier.map(({ eid }) => eid), ...(isReplaced && { isReplaced }) };
  await app.use(journal)._tsJournalAdd('note_retract', { company: nameOfAccount(app, companyId) }, payload, companyId);
  return true;
}

/** Of what the user keeps to themselves, their own figures still tell when a call was booked or somebody opted out: no record does. */
async function countKept(app: App, events: readonly Pick<Told, 'kind'>[], companyId: string, about: string): Promise<void> {
  if (app.use(companySides)._tsSideOfCompany(companyId) !== 'work') return;
  for (const { kind } of events)
    if (kind === 'call_booked' || kind === 'stop_signal') await app.use(journal).countHere(kind, companyId, about);
}

const accountOf = (app: App, table: string, record: AnyRecord): string =>
  _rsCompanyOf(table, record) || _tsCompanyFor(app, record['contactId'], record['entityType'], record['entityId']);

const begunWithinMs = 24 * 3_600_000;
const begun: ReadonlySet<string> = new Set(['contact', 'lead', 'opportunity']);
const beginnings: ReadonlySet<EntryKind> = new Set(['contact_new', 'lead_new', 'opp_new']);

/** A deal or a person is often begun before the account is chosen, and is new to the team once it is. Whoever chose that, its maker tells. */
async function isNewToTeam(app: App, { table, record, previous }: Write): Promise<boolean> {
  if (record.syncedFromInstall) return false;
  const isFresh = begun.has(table) && app.now() - Date.parse(String(record.createdAt)) < begunWithinMs;
  if (!isFresh || !previous || accountOf(app, table, previous) || !accountOf(app, table, record)) return false;
  return !(await app.store.find('journal', { about: record.id })).length;
}

const isByColleague = ({ action, actor }: Write): boolean => actor === 'sync' && action !== 'delete';
const isReadNow = ({ table, record, previous }: Write): boolean =>
  table === 'note' && Boolean(previous && record['aiEvaluation'] && !previous['aiEvaluation']);

/** What a colleague's change did here is their install's to tell; what is done here with their record, this one's. */
async function newsIn(app: App, write: Write): Promise<Told[]> {
  const isNew = await isNewToTeam(app, write);
  const events = eventsOf(app, isNew ? { ...write, previous: undefined } : write);
  if (isByColleague(write)) return isNew ? events.filter(({ kind }) => beginnings.has(kind)) : [];
  return isReadNow(write) ? [noteEntry(app, write.record)] : events;
}

/** What was done again after it was reopened counts once. So does a note: with its evaluation it takes the place of the one without. */
async function isCounted(app: App, write: Write, companyId: string): Promise<boolean> {
  const { table, record, previous } = write;
  if (isReadNow(write)) return !(await withdraw(app, table, record.id, companyId, app.now() - evaluatedWithinMs, true));
  return table === 'activity' && Boolean(previous) && (await app.store.find('journal', { about: record.id })).length > 0;
}

async function tell(app: App, { table, record }: Write, companyId: string, events: readonly Told[]): Promise<void> {
  const company = nameOfAccount(app, companyId);
  for (const { kind, name = '', email = '', payload } of events) {
    if (isKept(app, table, record)) await countKept(app, [{ kind }], companyId, record.id);
    else await app.use(journal)._tsJournalAdd(kind, { name, email, company }, payload, companyId, record.id);
    if (kind === 'stop_signal' && email) void _tsStopDualWrite(app, email, (payload as { status: string }).status);
  }
}

/** Never fails the write. */
export async function _tsJournalFromWrite(app: App, written: Write): Promise<void> {
  const write = told.has(written.table) && afterReview(written);
  if (!write || write.actor === 'privacy' || write.reason === leftOrganization || (isByColleague(write) && !write.times)) return;
  const { action, table, record } = write;
  const companyId = accountOf(app, table, record);
  // Nobody is told of a deal or a call that was put in by mistake.
  if (action === 'delete') return void (await withdraw(app, table, record.id, companyId, 0, table !== 'note'));
  const events = await newsIn(app, write);
  if (!events.length) return;
  if (!isTold(app, companyId)) return countKept(app, events, companyId, record.id);
  if (!(await isCounted(app, write, companyId))) await tell(app, write, companyId, events);
}
