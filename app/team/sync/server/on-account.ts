// What colleagues did on an account, and what the user takes of it.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import type { Refused } from '#core/shared/route.ts';
import { newId, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { accountWith, peopleAt, worksAt, type Account } from '#book/companies/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { notes } from '#book/notes/server/door.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { standing, type TeamEntry } from '../shared/journal.ts';
import { _rsMemberLabel } from '../shared/people.ts';
import type { Teammate, TeamNews } from '../shared/routes.ts';
import { _rsRootOf, isAccount, nameOfAccount } from './accounts.ts';
import { teammates as directory } from './door.ts';
import { accountKey } from './journal/cycles.ts';
import { longestBody } from './journal/journal.ts';
import { _rsMembers } from './members.ts';
import { _rsCfg, isFollowed } from './view.ts';

const mostNews = 200;

async function newsOf(app: App, companyId: string): Promise<TeamEntry[]> {
  const account = accountKey(nameOfAccount(app, companyId));
  return account ? standing(await app.store.find('corp_journal', { account })).toSorted((a, b) => b.t - a.t) : [];
}

/** What colleagues told of an account is found by its name, so it takes a new one along, and goes to the one that it was merged into. */
export async function followAccountName({ store }: App, { action, table, record, previous, into = '' }: Write): Promise<void> {
  if (!isAccount(table)) return;
  const versions = action === 'delete' ? [record, store.get(table, into)] : [previous, record];
  const [before, now] = versions.map((account) => accountKey(account ? displayName(table, account) : '')) as [string, string];
  if (!before || !now || before === now) return;
  const told = await store.find('corp_journal', { account: before });
  if (!told.length) return;
  // Another account may go by the old name still.
  for (const type of ['company', 'partner'] as const) {
    const rows = await store.findLiteSoon(type, ['companyName', 'name']);
    if (rows.some((row) => accountKey(displayName(type, row)) === before)) return;
  }
  for (const { id } of told) await store.patch('corp_journal', id, { account: now });
}

const noteKey = (installId: string, body: unknown): string => `${installId}\n${String(body ?? '').slice(0, longestBody)}`;

/** The notes on an account that came as records, as the feed tells of them. */
async function notesFromColleagues({ store }: App, companyId: string): Promise<ReadonlySet<unknown>> {
  const found = await store.findAny('note', { companyId: [companyId], entityId: [companyId] });
  return new Set(found.flatMap((note) => (note.syncedFromInstall ? noteKey(note.syncedFromInstall, textOf(note)) : [])));
}

export async function teamOn(app: App, type: TableName, id: string): Promise<{ teammates: Teammate[]; news: TeamNews[] }> {
  const own = app.use(directory).ownInstalls();
  const view = app.use(_rsCfg)();
  const { tsSubs = {} } = app.loadConfig();
  const record = app.store.get(type, id) as AnyRecord | null;
  const members = view.paired ? await _rsMembers(app) : [];
  const teammates = members
    .filter(({ installId }) => !own.has(installId))
    .map((member) => ({
      ...member,
      label: _rsMemberLabel(members, member.installId),
      isOwnTeam: view.team === '*' || Boolean(view.team?.includes(member.installId)),
      isFollowed: isFollowed(view, member.installId),
      isSubscribed: Boolean(tsSubs[member.installId]),
    }));
  const account = record ? _rsRootOf(app, type, record).rec.id : '';
  const entries = account ? await newsOf(app, account) : [];
  const onFile = entries.length ? await notesFromColleagues(app, account) : new Set();
  const news = entries.slice(0, mostNews).map(({ eid, installId, kind, entityRef, payload, t, authorEmail }) => {
    const mine = own.has(installId);
    const isMember = members.some((member) => member.installId === installId);
    // Whoever has left is still known by the address that they wrote with.
    const who = mine ? 'you' : (!isMember && authorEmail) || _rsMemberLabel(members, installId);
    const isOnFile = kind === 'note' && onFile.has(noteKey(installId, payload['body']));
    return { eid, installId, kind, entityRef, payload, t, mine, who, ...(isOnFile && { isOnFile }) };
  });
  return { teammates, news };
}

/** Makes a contact of a colleague's, or fills only what the user's own copy lacks. */
export async function adopt(app: App, eid: string): Promise<{ ok: true; created?: boolean; filled?: boolean; id: string } | Refused> {
  const { store, use } = app;
  const entry = store.get('corp_journal', eid);
  if (entry?.kind !== 'contact_new') return { ok: false, error: 'That contact is not in the team feed any more.' };
  const { name = '', email = '', company = '' } = entry.entityRef;
  const { title = '', phone = '', mobile = '' } = entry.payload as Partial<Record<string, string>>;
  const account = await accountNamed(app, company);
  const home = account ? worksAt(account) : { company };
  const person: Partial<Contact> = { name, email, jobTitle: title, phone, mobile };
  const given = (brought: object): [string, unknown][] => Object.entries(brought).filter(([, value]) => value);
  const known = (email && use(notes).getContactIdByEmail(email)) || (await namesake(app, name, account));
  const own = known && store.get('contact', known);
  if (!own) {
    const id = newId('Contact-');
    await store.put('contact', { ...Object.fromEntries(given({ ...person, ...home })), id, source: 'team' });
    return { ok: true, created: true, id };
  }
  // Whoever works elsewhere by the user's own records stays there.
  const isElsewhere = own.companyId || own.partnerId || (own.company && accountKey(own.company) !== accountKey(company));
  const lacking = given({ ...person, ...(!isElsewhere && home) }).filter(([field]) => !own[field as keyof Contact]);
  if (lacking.length) await store.patch('contact', own.id, Object.fromEntries(lacking));
  return { ok: true, filled: lacking.length > 0, id: own.id };
}

/** The company that goes by a name, else the partner. */
async function accountNamed({ store }: App, called: string): Promise<Account | undefined> {
  for (const table of ['company', 'partner'] as const) {
    const rows = called ? await store.findLiteSoon(table, ['name', 'companyName']) : [];
    const found = rows.find((row) => [row.name, row.companyName].some((own) => own && accountKey(String(own)) === accountKey(called)));
    if (found) return accountWith(store, found.id);
  }
  return undefined;
}

async function namesake({ store }: App, name: string, account: Account | undefined): Promise<string> {
  const people = account ? await peopleAt(store, account) : [];
  return people.find((person) => name && person.name?.trim().toLowerCase() === name.trim().toLowerCase())?.id ?? '';
}
