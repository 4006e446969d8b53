// What the team did in a stretch of time, from the records of this install and the journal of everyone else's. Nothing counts twice.
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { companies } from '#book/companies/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { notByUser, textOf, type Note } from '#book/notes/shared/note.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { standing, type TeamEntry } from '#team/sync/shared/journal.ts';
import { noteParts, oneMeeting, team, typeOf, type CallRow, type CallSource } from '../shared/calls.ts';
import { _TS_LOST, _TS_WON, _tsCollapseJournalDeals, _tsWonAt, type DealEvent } from '../shared/forecast.ts';
import { repRow, type Counter, type RepRow } from '../shared/reps.ts';
import type { Window } from '../shared/windows.ts';
import { peopleOf, type People, type Rep } from './roster.ts';

/** A deal, whichever of the two it is known from. */
export interface TeamDeal {
  rep: Rep;
  /** Empty for one that is known from a journal alone. */
  oppId: string;
  company: string;
  companyId: string;
  name: string;
  amount: number;
  stage: string;
  createdAt: number;
  closeDate: string;
  /** When it was won or lost. */
  closedAt: number;
  outcome: 'won' | 'lost' | 'open';
  moves: { at: number; from: string; to: string }[];
}
export interface Happened {
  at: number;
  rep: Rep;
  company: string;
}
export interface Gathered {
  people: People;
  /** The busiest first. */
  reps: RepRow[];
  calls: CallRow[];
  /** All deals, of whatever time. */
  deals: TeamDeal[];
  contacts: (Happened & { name: string; email: string; jobTitle: string; source: string })[];
  leads: (Happened & { name: string; source: string })[];
  notes: (Happened & { title: string; text: string; evaluated: boolean })[];
  mails: (Happened & { sequence: string; step: number })[];
  entries: TeamEntry[];
}

const ms = (time: unknown): number => Date.parse(String(time ?? '')) || 0;
const within = ({ since, until }: Window, at: number): boolean => at >= since && at <= until;
const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The entries of a time, found by their index. */
export async function feedOf(
  { store }: App,
  { since, until }: Pick<Window, 'since' | 'until'>,
  table: 'corp_journal' | 'journal' = 'corp_journal',
): Promise<TeamEntry[]> {
  store.ensureTable(table);
  const at = indexedValue('t');
  const found: TeamEntry[] = [];
  let from = since;
  let seen = new Set<string>();
  for (;;) {
    const rows = store.rawAll<{ data: string }>(`SELECT data FROM ${table} WHERE ${at} >= ? AND ${at} <= ? ORDER BY ${at} LIMIT 500`, [
      from,
      until,
    ]);
    const entries = rows.map(({ data }) => JSON.parse(data) as TeamEntry);
    const fresh = entries.filter(({ eid }) => !seen.has(eid));
    if (!fresh.length) return standing(found);
    found.push(...fresh);
    // The next page begins with the last one's time, of which there may be more.
    from = fresh.at(-1)!.t;
    seen = new Set(entries.map(({ eid }) => eid));
    await pause();
  }
}

/** What the reader of a page logged there is no work of the user's. */
const isDone = ({ status = '', completedAt, readerName }: Partial<Activity>): boolean =>
  !readerName && (Boolean(completedAt) || /^(?:done|completed?|closed|held)$/i.test(status));

/** Whether a logged activity counts as a call made. */
export function _tsIsCallActivity(activity: Partial<Activity> | null | undefined): boolean {
  return Boolean(activity && !isAmongUs(activity) && isDone(activity)) && /call/i.test(activity!.activityType || activity!.type || '');
}
const isMeetingActivity = (activity: Partial<Activity>): boolean =>
  isDone(activity) && !isAmongUs(activity) && /meeting|demo/i.test(activity.activityType || activity.type || '');

/** Names accounts, and finds them by the names that the feed gives. */
interface Accounts {
  nameOf(id: unknown): string;
  idOf(name: string): string;
  isWork(id: unknown): boolean;
}
async function accountsOf({ store, use }: App): Promise<Accounts> {
  const [index, sideOf] = await Promise.all([use(companies).index(), use(wall)._wallSideMap()]);
  const names = new Map<string, string>();
  return {
    idOf: (name) => (name && index.named(name)) || '',
    isWork: (id) => sideOf(text(id)) !== 'life',
    nameOf(id) {
      const key = text(id);
      if (!key) return '';
      const known = names.get(key) ?? firstName(store.findLiteIds('company', ['name', 'companyName'], [key])[0]);
      names.set(key, known);
      return known;
    },
  };
}
const firstName = (row: { name?: unknown; companyName?: unknown } | undefined): string => text(row?.name) || text(row?.companyName);

/** The account that a call is filed under, and the name that shows beside its link. */
export function _tsCallCompanyRef(
  accounts: Pick<Accounts, 'nameOf' | 'idOf'>,
  call: { companyId?: unknown; company?: unknown; companyName?: unknown },
  companyOf: () => string,
): { id: string; name: string } {
  const own = accounts.nameOf(call.companyId);
  if (own) return { id: text(call.companyId), name: own };
  const named = text(call.company).trim() || text(call.companyName).trim();
  if (named) return { id: accounts.idOf(named), name: named };
  const id = companyOf();
  const name = accounts.nameOf(id);
  return name ? { id, name } : { id: '', name: '' };
}

const rankOf = (stage: string): number => OPP_STAGES.findIndex((each) => each.toLowerCase() === stage.toLowerCase());
/** Further on the way, without being over. */
export function isAdvance({ from, to }: { from: string; to: string }): boolean {
  if (_TS_WON(to) || _TS_LOST(to) || !from) return false;
  const [before, after] = [rankOf(from), rankOf(to)];
  return before < 0 || after < 0 || after > before;
}

async function ownDeals({ store }: App, people: People, accounts: Accounts): Promise<TeamDeal[]> {
  const fields = [
    'name',
    'title',
    'company',
    'companyId',
    'amount',
    'stage',
    'owner',
    'closeDate',
    'stageHistory',
    'stageEnteredAt',
    'closedDay',
  ] as const;
  const more = [
    'closedAt',
    'wonAt',
    'lostAt',
    'oppCreated',
    'startedAt',
    'createdAt',
    'updatedAt',
    'syncedFromInstall',
    'createdBy',
    '_pendingConfirm',
  ] as const;
  const deals: TeamDeal[] = [];
  await eachInSteps(await store.findLiteSoon('opportunity', [...fields, ...more]), (row) => {
    if (row._pendingConfirm || !accounts.isWork(row.companyId)) return;
    const deal = row as unknown as Opportunity;
    const rep = people.ofRecord(row);
    if (!rep) return;
    const stage = text(row.stage);
    const history = historyOf(deal);
    const outcome = _TS_WON(stage) ? 'won' : _TS_LOST(stage) ? 'lost' : 'open';
    deals.push({
      rep,
      oppId: row.id,
      company: accounts.nameOf(row.companyId) || text(row.company),
      companyId: text(row.companyId),
      name: displayName('opportunity', deal),
      amount: amountOf(deal),
      stage,
      createdAt: ms(row.oppCreated || row.startedAt || row.createdAt),
      closeDate: _cfDayOf(text(row.closeDate)),
      closedAt: outcome === 'open' ? 0 : (_tsWonAt(deal) ?? 0),
      outcome,
      moves: history.slice(1).map(({ stage: to, at, from }, place) => ({ at: ms(at), from: from ?? history[place]?.stage ?? '', to })),
    });
  });
  return deals;
}

const dealKey = (company: string, name: string): string => `${company.trim().toLowerCase()}\n${name.trim().toLowerCase()}`;

/** Whether a deal of the feed is known from its record: it is on file here, or was deleted. */
type IsKnown = (oppId: string, company: string, name: string) => boolean;

async function knownDeals({ store, use }: App, local: readonly TeamDeal[]): Promise<IsKnown> {
  const names = new Set<string>();
  await eachInSteps(local, ({ company, name }) => void names.add(dealKey(company, name)));
  const isOnRecord = (id: string): boolean =>
    Boolean(store.get('opportunity', id) ?? use(recordSync).clockGet('opportunity', id)?.deletedAt);
  return (id, company, name) => names.has(dealKey(company, name)) || (id !== '' && isOnRecord(id));
}

/** The deals of the feed that are not on file here. Whoever moves one and whatever it is called by then, it is one deal, and its maker's. */
function feedDeals(entries: readonly TeamEntry[], people: People, isKnown: IsKnown, accounts: Accounts): TeamDeal[] {
  const reps = new Map<string, Rep>();
  const moved = entries.filter(({ kind }) => kind === 'opp_new' || kind === 'stage_change');
  const keyOf = ({ payload, installId, entityRef: { company = '', name = '' } }: TeamEntry): string =>
    text(payload['oppId']) || `${installId}\n${dealKey(company, name)}`;
  const events = [...Map.groupBy(moved, keyOf).values()].flatMap((own): DealEvent[] => {
    const [first, last] = [own.find(({ kind }) => kind === 'opp_new') ?? own[0]!, own.at(-1)!];
    const { installId, authorEmail } = first;
    const { name = '', company = '' } = last.entityRef;
    const rep = people.ofEntry(first);
    if (!rep || isKnown(text(last.payload['oppId']), company, name)) return [];
    reps.set(installId, rep);
    return own.map(({ kind, payload, t, eid }) => {
      const amount = amountOf(payload as Pick<Opportunity, 'amount'>);
      const event = { installId, company, name, at: t, amount, rep: rep.name, repEmail: authorEmail, eid };
      return kind === 'opp_new'
        ? { ...event, kind: 'new', stage: text(payload['stage']) }
        : { ...event, kind: 'move', to: text(payload['to']), stage: text(payload['from']) };
    });
  });
  const byDeal = Map.groupBy(events, ({ installId, company, name }) => `${installId}\n${dealKey(company, name)}`);
  return _tsCollapseJournalDeals(events).map((deal) => {
    const own = byDeal.get(`${deal.installId}\n${dealKey(deal.company, deal.name)}`) ?? [];
    const outcome = deal.kind === 'won' || deal.kind === 'lost' ? deal.kind : 'open';
    return {
      rep: reps.get(deal.installId)!,
      oppId: '',
      company: deal.company,
      companyId: accounts.idOf(deal.company),
      name: deal.name,
      amount: deal.amount,
      stage: deal.stage,
      createdAt: own.find(({ kind }) => kind === 'new')?.at ?? 0,
      closeDate: '',
      closedAt: outcome === 'open' ? 0 : deal.at,
      outcome,
      moves: own.flatMap(({ kind, at, stage = '', to = '' }) => (kind === 'new' ? [] : [{ at, from: stage, to }])),
    };
  });
}

/** The fields of an activity that tell whether and when it was done, and by whom. */
const whenDone = ['status', 'completedAt', 'meetingStart', 'date', 'dueDate', 'createdAt', 'syncedFromInstall', 'readerName'] as const;

/** The user's own calls and meetings: recorded, noted, or logged as done. */
async function ownCalls(app: App, window: Window, me: Rep, accounts: Accounts): Promise<CallSource[]> {
  const { store } = app;
  const own = { rep: me.name, installId: me.installId, repEmail: me.email, mine: true };
  const contactCompany = (id: unknown): string =>
    text((id ? store.findLiteIds('contact', ['companyId'], [text(id)])[0] : undefined)?.companyId);
  const filed = (record: { companyId?: unknown; company?: unknown; contactId?: unknown }): { companyId: string; company: string } => {
    const { id, name } = _tsCallCompanyRef(accounts, record, () => contactCompany(record.contactId));
    return { companyId: id, company: name };
  };
  const sources: CallSource[] = [];

  const done: string[] = [];
  await eachInSteps(await store.findLiteSoon('activity', [...whenDone, 'activityType', 'type', 'internal']), (row) => {
    const activity = row as unknown as Activity;
    const isHeld = _tsIsCallActivity(activity) || isMeetingActivity(activity);
    if (isHeld && !row.syncedFromInstall && within(window, activityTime(activity))) done.push(row.id);
  });
  await eachInSteps(done, (id) => {
    const activity = store.get('activity', id);
    if (!activity) return;
    const { subject, title, outcome, notes, meetingDurationMin = 0, transcriptId } = activity;
    const type = isMeetingActivity(activity) ? 'meeting' : 'call';
    sources.push({
      ...own,
      ...filed(activity),
      at: activityTime(activity),
      title: subject || title || (type === 'meeting' ? 'Meeting' : 'Call'),
      type,
      summary: outcome && !/^(?:held|done)$/i.test(outcome) ? outcome : (notes ?? ''),
      durationMs: meetingDurationMin * 60_000,
      ...(transcriptId && { transcriptId }),
      logged: true,
    });
  });

  for (const call of await store.find('transcript')) {
    const at = ms(call.endedAt || call.createdAt);
    if (call.syncedFromInstall || !within(window, at)) continue;
    const { title = 'Call', summary, next_steps, objections, durationMs = 0, id } = call;
    sources.push({
      ...own,
      ...filed(call),
      at,
      title,
      type: typeOf(title),
      summary,
      nextSteps: next_steps,
      objections,
      durationMs,
      transcriptId: id,
    });
  }

  const noted: string[] = [];
  await eachInSteps(await store.findLiteSoon('note', ['noteType', 'date', 'createdAt', 'syncedFromInstall', 'transcriptId']), (row) => {
    const isCall = /^(?:meeting|call)$/i.test(text(row.noteType));
    if (isCall && !row.transcriptId && !row.syncedFromInstall && within(window, ms(row.date || row.createdAt))) noted.push(row.id);
  });
  const groups = Map.groupBy(
    store.findLeanIds('note', noted),
    (note) => `${note.companyId}\n${text(note.date || note.createdAt).slice(0, 16)}`,
  );
  for (const notes of groups.values()) {
    const [first] = notes as [Note, ...Note[]];
    const parts = noteParts(notes.map((note) => ({ ...note, text: textOf(note) })));
    const type = first.noteType?.toLowerCase();
    if (parts.summary)
      sources.push({
        ...own,
        ...filed(first),
        ...parts,
        at: ms(first.date || first.createdAt),
        title: first.title || (type === 'call' ? 'Call' : 'Meeting'),
        type,
        fromNote: true,
      });
  }
  return oneMeeting(sources.filter(({ companyId }) => accounts.isWork(companyId)));
}
/** How many calls the user has made since a time. */
export async function callsSince(app: App, since: number): Promise<number> {
  const [people, accounts] = [await peopleOf(app, true), await accountsOf(app)];
  const me = people.ofMe();
  if (!me) return 0;
  const window = { since, until: app.now(), label: '' };
  const elsewhere = (await feedOf(app, window)).filter((entry) => people.ofEntry(entry));
  const calls = team(await ownCalls(app, window, me, accounts), elsewhere, { meInstallId: me.installId, nameOf: () => me.name });
  return calls.filter(({ type }) => type === 'call').length;
}

const activityTime = ({ meetingStart, completedAt, date, dueDate, createdAt }: Activity): number =>
  ms(meetingStart || completedAt || date || dueDate || createdAt);

type Lists = Pick<Gathered, 'contacts' | 'leads' | 'notes' | 'mails'>;

/** What the user added in the time. */
async function ownLists({ store, use }: App, window: Window, rep: Rep, accounts: Accounts): Promise<Lists> {
  const lists: Lists = { contacts: [], leads: [], notes: [], mails: [] };
  const isOwn = (row: { syncedFromInstall?: unknown; companyId?: unknown }): boolean =>
    !row.syncedFromInstall && accounts.isWork(row.companyId);
  const contactFields = ['createdAt', 'syncedFromInstall', 'companyId', 'company', 'name', 'email', 'jobTitle', 'title', 'source'] as const;
  await eachInSteps(await store.findLiteSoon('contact', contactFields), (row) => {
    const at = ms(row.createdAt);
    if (!within(window, at) || !isOwn(row)) return;
    const company = accounts.nameOf(row.companyId) || text(row.company);
    lists.contacts.push({
      at,
      rep,
      company,
      name: text(row.name),
      email: text(row.email),
      jobTitle: text(row.jobTitle) || text(row.title),
      source: text(row.source),
    });
  });
  await eachInSteps(
    await store.findLiteSoon('lead', ['convertedAt', 'converted', 'syncedFromInstall', 'companyId', 'company', 'name', 'source']),
    (row) => {
      const at = ms(row.convertedAt);
      if (row.converted && within(window, at) && isOwn(row))
        lists.leads.push({
          at,
          rep,
          company: accounts.nameOf(row.companyId) || text(row.company),
          name: text(row.name),
          source: text(row.source),
        });
    },
  );
  const written: string[] = [];
  await eachInSteps(await store.findLiteSoon('note', ['createdAt', 'companyId', ...notByUser]), (row) => {
    if (within(window, ms(row.createdAt)) && !notByUser.some((mark) => row[mark]) && isOwn(row)) written.push(row.id);
  });
  await eachInSteps(written, (id) => {
    const note = store.get('note', id);
    if (!note) return;
    const { title = '', companyId, createdAt, aiEvaluation } = note;
    lists.notes.push({
      at: ms(createdAt),
      rep,
      company: accounts.nameOf(companyId),
      title,
      text: textOf(note).slice(0, 400),
      evaluated: Boolean(aiEvaluation),
    });
  });
  await eachInSteps(await use(mailIndex).mails(), ({ id, at, snt, acct }) => {
    if (!snt || !acct || !within(window, ms(at)) || !accounts.isWork(acct)) return;
    const [sent] = store.findLiteIds('email_send', ['sequenceName', 'stepNum'], [id]);
    const [sequence, step] = [text(sent?.sequenceName), Number(sent?.stepNum) || 0];
    lists.mails.push({ at: ms(at), rep, company: accounts.nameOf(acct), sequence, step });
  });
  return lists;
}

/** Puts an entry of a colleague's into the list that it belongs to. */
function addEntry(lists: Lists, { kind, entityRef, payload, t: at }: TeamEntry, rep: Rep): void {
  const { name = '', email = '', company = '' } = entityRef;
  const of = { at, rep, company };
  if (kind === 'contact_new') lists.contacts.push({ ...of, name, email, jobTitle: text(payload['title']), source: '' });
  if (kind === 'lead_converted') lists.leads.push({ ...of, name, source: text(payload['source']) });
  if (kind === 'note')
    lists.notes.push({
      ...of,
      title: text(payload['title']),
      text: text(payload['body']) || text(payload['aiEvaluation']),
      evaluated: Boolean(payload['aiEvaluation']),
    });
  if (kind === 'email_out') lists.mails.push({ ...of, sequence: text(payload['sequenceName']), step: Number(payload['stepNum']) || 0 });
}

const longestDealMs = 400 * 86_400_000;
const ofKind: { readonly [kind: string]: Counter } = {
  stop_signal: 'stops',
  lead_new: 'leadsNew',
  call_booked: 'callsBooked',
  activity: 'activities',
};

/** With `ownOnly` it is the user's own work alone. */
export async function gather(app: App, window: Window, ownOnly = false): Promise<Gathered> {
  const people = await peopleOf(app, ownOnly);
  const accounts = await accountsOf(app);
  const [me, { installId }] = [people.ofMe(), people.me];
  // A deal that is won today was made long before.
  const since = Math.min(window.since, window.until - longestDealMs);
  const feed = (await feedOf(app, { since, until: window.until })).filter((entry) => entry.installId !== installId);
  const entries = feed.filter(({ t }) => within(window, t));

  const local = await ownDeals(app, people, accounts);
  const deals = feed.length ? [...local, ...feedDeals(feed, people, await knownDeals(app, local), accounts)] : local;
  const lists = me ? await ownLists(app, window, me, accounts) : { contacts: [], leads: [], notes: [], mails: [] };
  const theirs = entries.flatMap((entry) => {
    const rep = people.ofEntry(entry);
    return rep ? [{ entry, rep }] : [];
  });
  for (const { entry, rep } of theirs) addEntry(lists, entry, rep);

  const rows = new Map<string, RepRow>();
  const rowOf = (rep: Rep): RepRow => {
    const row = rows.get(rep.key) ?? repRow({ name: rep.name, email: rep.email, installId: rep.installId });
    row.installId ||= rep.installId;
    rows.set(rep.key, row);
    return row;
  };
  const add = (rep: Rep, counter: Counter, by = 1): void => void (rowOf(rep)[counter] += by);
  const note = (rep: Rep, counter: Counter, at: number): void => {
    const row = rowOf(rep);
    row[counter] += 1;
    row.lastAt = Math.max(row.lastAt, at);
  };
  for (const member of app.store.getAll('team_member'))
    rowOf({ key: member.id, name: member.name || member.email, email: member.email, installId: '' });

  const repNames = new Map(theirs.map(({ entry, rep }) => [entry.eid, rep]));
  const own = me ? await ownCalls(app, window, me, accounts) : [];
  const counted = theirs.map(({ entry }) => entry);
  const calls = team(own, counted, { ...window, meInstallId: installId, nameOf: ({ eid }) => repNames.get(eid)!.name });
  for (const call of calls) call.companyId ||= accounts.idOf(call.company);
  const byName = new Map([...theirs.map(({ rep }) => rep), ...(me ? [me] : [])].map((rep) => [rep.name, rep]));
  for (const { rep, type, durationMs, at } of calls) {
    const who = byName.get(rep)!;
    note(who, type === 'call' ? 'calls' : 'meetingsHeld', at);
    if (type === 'call') add(who, 'callMinutes', Math.round(durationMs / 60_000));
  }

  for (const { rep, at } of lists.contacts) note(rep, 'contacts', at);
  for (const { rep, at } of lists.leads) note(rep, 'leadsConverted', at);
  for (const { rep, at } of lists.notes) note(rep, 'notes', at);
  for (const { rep, at } of lists.mails) note(rep, 'emails', at);
  if (me) {
    // Only the journal remembers when these were set.
    for (const { kind } of await feedOf(app, window, 'journal'))
      if (kind === 'stop_signal' || kind === 'call_booked') add(me, ofKind[kind]!);
    await eachInSteps(await app.store.findLiteSoon('activity', [...whenDone, 'companyId', 'activityType', 'type', 'internal']), (row) => {
      const activity = row as unknown as Activity;
      const isOwn = !isAmongUs(activity) && !row.syncedFromInstall && accounts.isWork(row.companyId);
      if (isDone(activity) && isOwn && within(window, activityTime(activity))) add(me, 'activities');
    });
    await eachInSteps(await app.store.findLiteSoon('lead', ['createdAt', 'syncedFromInstall']), (row) => {
      if (!row.syncedFromInstall && within(window, ms(row.createdAt))) add(me, 'leadsNew');
    });
  }
  for (const { entry, rep } of theirs) {
    const row = rowOf(rep);
    row.kinds[entry.kind] = (row.kinds[entry.kind] ?? 0) + 1;
    row.lastAt = Math.max(row.lastAt, entry.t);
    const counter = ofKind[entry.kind];
    if (counter) add(rep, counter);
  }
  for (const { rep, outcome, closedAt, amount, createdAt, moves } of deals) {
    if (within(window, createdAt)) add(rep, 'opsNew');
    for (const move of moves) if (within(window, move.at) && isAdvance(move)) add(rep, 'opsAdvanced');
    if (outcome === 'open' || !within(window, closedAt)) continue;
    add(rep, outcome);
    if (outcome === 'won') add(rep, 'wonAmount', amount);
  }
  const activity = ({ calls: called, meetingsHeld, emails, notes, opsNew, won }: RepRow): number =>
    called + meetingsHeld + emails + notes + opsNew + won;
  const reps = [...rows.values()].toSorted(
    (a, b) => b.wonAmount - a.wonAmount || activity(b) - activity(a) || a.name.localeCompare(b.name),
  );
  return { people, reps, calls, deals, ...lists, entries: counted };
}
