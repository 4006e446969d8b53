import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Incoming, Write } from '#core/server/store.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { findable, searched } from '#core/shared/searched.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { AddedAgain, Asked, Erased, FullReport, ListedRequest, PersonHit, Receipt, Report, Verdict } from '../shared/privacy.ts';
import { sampleOf, trim } from './areas.ts';
import { clearFreePages } from './free-pages.ts';
import { passOver, type Pass } from './pass.ts';
import { emailsOf, forgetLeft, isPersonTable, makePeople, type People, type Person, type Reachable } from './people.ts';
import { ownLines } from './phones.ts';
import { withoutOthers } from './scrub.ts';
import { namesakesOf, type Subject, subjectOf } from './subject.ts';

const mostHits = 25;
const mostSamples = 4;
const mostRows = 5000;
const listedRequests = 12;
const wholeAddress = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/;
/** Who is looked for: typed, or copied from a letter ("Frau Anna Berg") or from a mail ("Berg, Anna <anna@…>"). */
function lookedFor(query: string): { email: string; wanted: string[][] } {
  const [{ email, name } = { email: query.trim().toLowerCase(), name: '' }] = query.includes('<') ? _emailHeaderAddrs(query) : [];
  const wordsOf = (text: string): string[] =>
    searched(withoutTitle(text.trim()))
      .split(/[\s,;]+/)
      .filter(Boolean);
  return { email, wanted: [wordsOf(email), wordsOf(name)].filter((words) => words.length > 0) };
}
const explained =
  'Everything this zovira install holds about one person. _what on a row says what an erase would do with it: delete, blank, scrub (the person is taken out, the row stays) or review (left as it is).';

export interface Key extends Asked {
  ids?: readonly string[];
}
export interface ByWhom {
  by?: Receipt['by'];
  ref?: string;
}
export interface Privacy {
  people: People;
  find(query: string): Promise<{ ok: true; hits: PersonHit[]; more: number }>;
  /** Null when there is nothing to look for. */
  resolve(key: Key): Promise<Subject | null>;
  report(key: Key): Promise<Report | Reply>;
  /** With whole rows; the request is noted as handled. */
  fullReport(key: Key): Promise<FullReport | Reply>;
  erase(key: Key, by?: ByWhom): Promise<Erased | Reply>;
  /** Marks whoever is written with an erased address as not to be contacted, before anything can be sent to them. */
  markAgain(incoming: Incoming): void;
  /** The same for whoever a colleague's computer sends, as a change of this user's: that one hears of it, too. */
  tellAgain(write: Write): void;
  /** Does the same for those who came by another way, and lists all that were added again. */
  check(): Promise<AddedAgain[]>;
  allow(id: string): Promise<{ ok: true } | Reply>;
  /** Who removes the opt-out of a person that was added again has allowed them; else the next check would mark them anew. */
  heedAllowed(write: Write): unknown;
  requests(): ListedRequest[];
}
export const _privacy: Service<Privacy> = service('privacy requests');

/** These tell what several people wrote or said to one another, the person among them. */
const exchanges = new Set(['email', 'email_send', 'activity', 'transcript']);

const addedAgain = { actor: 'privacy', reason: 'added again after an erase' };

/** The key of an address, from which it can't be read back. */
const hashOf = (address: string): string => createHash('sha256').update(`zovira erased ${address}`).digest('hex');

const colleagues =
  'Records that colleagues share go from their computers too. What they keep themselves, such as their own mail and history, each erases there: their Privacy page lists this person.';
const setAside =
  'The records from before your last restore were set aside, and may still name this person. Delete the file zovira.db.pre-restore when you need it no more.';

function elsewhere(
  { loadConfig, store }: App,
  { shared }: Subject,
  { live, recordings, isInOtherCrm, changed, totals, former }: Pass<unknown>,
): string[] {
  const pages = [...new Set(live)].map(
    (title) => `The published page “${title}” showed this person. Publish it again to take them out there.`,
  );
  const isHeld = changed.length > 0 || Object.values(totals).some(Boolean);
  if (!isHeld) return pages;
  return [
    ...pages,
    ...Array.from(shared, ([address, name]) => `${address} is also the address of ${name}. What names nobody but that address stays.`),
    ...former.map((address) => `They were on file with ${address} before. Look for that address too: mail may name it alone.`),
    ...recordings.map((title) => `The recording of “${title}” still has what was said. Delete the call if it must go.`),
    ...(isInOtherCrm ? ['The CRM that you keep in step still has this person. Delete them there, too.'] : []),
    ...(existsSync(`${store.path}.pre-restore`) ? [setAside] : []),
    ...(loadConfig().orgSyncOrgId ? [colleagues] : []),
    'Your mailboxes at the mail provider and backups made earlier are not changed from here.',
  ];
}

export function _makePrivacy(app: App): Privacy {
  const { store } = app;
  const people = makePeople(app);
  let erasedKeys = { version: -1, at: new Map<string, string>() };
  const forget = async (addresses: readonly string[]): Promise<void> => {
    for (const address of addresses) await store.remove('privacy_erased', hashOf(address), { actor: 'privacy' });
  };
  /** When each erased address was erased, by its key. */
  function erasedAt(): ReadonlyMap<string, string> {
    const version = store.tableVersion('privacy_erased');
    if (erasedKeys.version !== version)
      erasedKeys = { version, at: new Map(store.findLite('privacy_erased', ['at']).map(({ id, at }) => [id, String(at ?? '')])) };
    return erasedKeys.at;
  }
  /** The addresses that are new on a person, and were erased. */
  function erasedOn({ table, record, previous }: Pick<Write, 'table' | 'record' | 'previous'>): string[] {
    const erased = isPersonTable(table) && !record['erasedAllowed'] ? erasedAt() : undefined;
    if (!erased?.size) return [];
    const known = previous ? emailsOf(previous) : [];
    return emailsOf(record).filter((address) => !known.includes(address) && erased.has(hashOf(address)));
  }
  const marksOf = (record: AnyRecord, address: string): Partial<AnyRecord> => ({
    doNotContact: true,
    erasedBefore: record['erasedBefore'] || erasedAt().get(hashOf(address)),
  });
  const isOwn = ({ emails, shared }: Subject): boolean =>
    _ownMailIdentity(app.loadConfig()).emails.some((address) => emails.has(address) || shared.has(address));

  async function resolve({ id, ids = [], email = '' }: Key): Promise<Subject | null> {
    const wantedIds = new Set([id, ...ids].filter(Boolean));
    const chosen = (await people.further()).filter((person) => wantedIds.has(person.id));
    const all = [...(await people.all()), ...chosen];
    const asked = email.trim().toLowerCase();
    const meant: Person[] = [];
    await eachInSteps(all, (person) => {
      if (wantedIds.has(person.id)) meant.push(person);
    });
    const wanted = new Set([asked, ...meant.flatMap(({ emails }) => emails)].filter(Boolean));
    const isSomebodyElse = ({ row }: Person, shared: readonly string[]): boolean => {
      const bearers = meant.filter(({ emails }) => emails.some((address) => shared.includes(address)));
      return bearers.length > 0 && !shared.includes(asked) && bearers.every((one) => areOthers(one.row, row));
    };
    const found: Person[] = [];
    /** Whose an address is as well: a couple or a whole office may have one. */
    const others = new Map<string, string>();
    await eachInSteps(all, (person) => {
      const shared = person.emails.filter((address) => wanted.has(address));
      if (wantedIds.has(person.id) || (shared.length && !isSomebodyElse(person, shared))) found.push(person);
      else for (const address of shared) others.set(address, person.name);
    });
    const own = found.map((person) => ({ ...person, emails: person.emails.filter((address) => !others.has(address)) }));
    const addresses = [...wanted].filter((address) => !others.has(address));
    return subjectOf(own, addresses, await ownLines(app, found, all), await namesakesOf(found, all), others);
  }

  async function look<Row>(key: Key, most: number, keep: (table: string, row: AnyRecord, verdict: Verdict, subject: Subject) => Row) {
    const subject = await resolve(key);
    if (!subject) return refuse(200, 'No person or address to look for.');
    const pass = await passOver<Row>(app, subject, { most, keep: (...row) => keep(...row, subject) });
    const report: Report<Row> = {
      ok: true,
      generatedAt: new Date(app.now()).toISOString(),
      people: subject.people,
      addresses: [...subject.emails],
      areas: pass.areas,
      elsewhere: elsewhere(app, subject, pass),
      own: isOwn(subject),
      errors: pass.errors,
    };
    return { subject, pass, report };
  }

  function note(kind: Receipt['kind'], by: Receipt['by'], subject: Subject, counts: Receipt['counts'], more: Partial<Receipt> = {}) {
    const at = new Date(app.now()).toISOString();
    const receipt = {
      id: newId('priv_'),
      kind,
      at,
      by,
      who: [...subject.emails].map(hashOf),
      people: subject.people.length,
      counts,
      ...more,
    };
    return store.put('privacy_request', receipt, { actor: 'privacy' });
  }

  async function rememberErased(subject: Subject, by: Receipt['by']): Promise<void> {
    const at = new Date(app.now()).toISOString();
    for (const address of subject.emails) await store.put('privacy_erased', { id: hashOf(address), at, by }, { actor: 'privacy' });
  }

  /** A failure here leaves the rows erased: it is logged and told as one thing that could not be done. */
  async function tried(what: string, work: () => Promise<void>): Promise<number> {
    try {
      await work();
      return 0;
    } catch (error) {
      app.log(`[privacy] ${what}: ${reasonOf(error)}`);
      return 1;
    }
  }

  const changedIn = (table: string, { entityType, entityId }: AnyRecord): AnyRecord | null =>
    table === 'audit_log' ? (store.get(tableName(String(entityType)), String(entityId)) as AnyRecord | null) : null;

  async function allow(id: string): Promise<{ ok: true } | Reply> {
    const person = (await people.all()).find((one) => one.id === id);
    if (!person) return refuse(200, 'Not found.');
    const marks = {
      erasedAllowed: new Date(app.now()).toISOString(),
      // The check may have marked them since they were read.
      ...((store.get(person.type, id) as AnyRecord | null)?.['erasedBefore'] ? { doNotContact: undefined, erasedBefore: undefined } : {}),
    };
    await store.patch(person.type, id, marks, { actor: 'privacy', reason: 'allowed again after an erase' });
    await forget(person.emails);
    return { ok: true };
  }

  return {
    people,
    resolve,
    async find(query) {
      const { email: asked, wanted } = lookedFor(query);
      if (!wanted.length) return { ok: true, hits: [], more: 0 };
      const found: Person[] = [];
      await eachInSteps([...(await people.all()), ...(await people.further())], (person) => {
        // They may sign as Jurgen or Juergen who are on file as Jürgen.
        const haystack = findable(`${person.name} ${person.emails.join(' ')} ${person.company}`);
        if (wanted.some((words) => words.every((word) => haystack.includes(word)))) found.push(person);
      });
      const order = new Intl.Collator();
      const sorted = await sortInSteps(found, (a, b) => order.compare(a.name, b.name));
      const hits: PersonHit[] = sorted
        .slice(0, mostHits)
        .map(({ type, id, name, emails: [email = ''], company, title }) => ({ type, id, name, email, company, title }));
      let total = sorted.length;
      if (wholeAddress.test(asked) && !sorted.some(({ emails: [email] }) => email === asked)) {
        const note = 'No record with this address. Mail and mentions are still searched.';
        hits.unshift({ type: 'address', id: '', name: '', email: asked, company: '', title: '', note });
        total += 1;
      }
      return { ok: true, hits: hits.slice(0, mostHits), more: Math.max(0, total - mostHits) };
    },
    async report(key) {
      const found = await look(key, mostSamples, (table, row) => sampleOf(table, row));
      return 'report' in found ? found.report : found;
    },
    async fullReport(key) {
      const found = await look(key, mostRows, (table, row, verdict, subject) =>
        trim(verdict === 'scrub' && !exchanges.has(table) ? withoutOthers(row, subject, changedIn(table, row)) : row, verdict),
      );
      if (!('report' in found)) return found;
      await note('export', 'user', found.subject, found.pass.counts);
      return { ...found.report, what: explained };
    },
    async erase(key, { by = 'user', ref = '' } = {}) {
      const subject = await resolve(key);
      if (!subject) return refuse(200, 'No person or address to erase.');
      if (isOwn(subject)) return refuse(200, 'This is one of your own addresses. Your own record cannot be erased from here.');
      // First, so that who comes back by a sync while the erase runs is marked too.
      const unmarked = await tried('an erased address could not be noted', () => rememberErased(subject, by));
      const pass = await passOver(app, subject, {
        apply: true,
        isAfterPeriod: by === 'retention',
        most: mostSamples,
        keep: (table, row) => sampleOf(table, row),
      });
      await tried('what a colleague’s erase left is still listed', () => forgetLeft(app, subject.ids, subject.emails));
      const uncleared = await tried('the free pages could not be cleared', () => clearFreePages(store));
      const { totals, counts, files, filesLeft, zones } = pass;
      const receipt = await note(by === 'retention' ? 'retention' : 'erase', by, subject, counts, {
        ref: subject.without(ref.slice(0, 200)),
        deleted: totals.delete,
        blanked: totals.blank,
        scrubbed: totals.scrub,
        left: totals.review,
        files,
        filesLeft,
        zones,
        errors: pass.errors + unmarked + uncleared,
      });
      app.log(`[privacy] erased ${counted(subject.people.length, 'person', 'people')}: ${counted(pass.changed.length, 'row')} changed`);
      return { ok: true, receipt, areas: pass.areas, elsewhere: elsewhere(app, subject, pass) };
    },
    markAgain(incoming) {
      const [address] = incoming.actor === 'sync' ? [] : erasedOn(incoming);
      if (address) Object.assign(incoming.record, marksOf(incoming.record, address));
    },
    tellAgain(write) {
      const { action, table, record, actor } = write;
      const back = actor === 'sync' && action !== 'delete' ? erasedOn(write) : [];
      const asked = back.find((address) => store.get('privacy_erased', hashOf(address))?.by !== 'retention');
      if (asked && isPersonTable(table)) {
        const marks = marksOf(record, asked);
        app.after('a person added again after an erase', 0, () => store.patch(table, record.id, marks, addedAgain));
      } else if (back.length) {
        // Nobody asked for it, and a colleague still works with them.
        app.after('a person whom a colleague kept', 0, () => forget(back));
      }
    },
    async check() {
      const erased = erasedAt();
      const again: AddedAgain[] = [];
      if (!erased.size) return again;
      const back: [Reachable, string][] = [];
      await eachInSteps(await people.all(), (person) => {
        const key = person.row['erasedAllowed'] ? undefined : person.emails.map(hashOf).find((one) => erased.has(one));
        if (key) back.push([person, key]);
      });
      for (const [{ type, id, name, emails }, key] of back) {
        // They may have been allowed, or deleted, since they were read.
        const row = store.get(type, id) as AnyRecord | null;
        if (!row || row['erasedAllowed'] || !erasedAt().has(key)) continue;
        const since = String(row['erasedBefore'] || erased.get(key) || new Date(app.now()).toISOString());
        if (!row['doNotContact'] || !row['erasedBefore']) {
          const marks = { doNotContact: true, erasedBefore: since };
          await tried('a person added again could not be marked', async () => {
            await store.patch(type, id, marks, addedAgain);
          });
        }
        again.push({ type, id, name, email: emails[0] ?? '', erasedAt: localDayOf(since) });
      }
      return again;
    },
    heedAllowed({ action, table, record, previous, actor }) {
      const isLifted = previous?.['erasedBefore'] && previous['doNotContact'] && !record['doNotContact'];
      return isLifted && action === 'update' && actor !== 'privacy' && isPersonTable(table) ? allow(record.id) : undefined;
    },
    allow,
    requests() {
      const newest = store.getAll('privacy_request').toSorted((a, b) => b.at.localeCompare(a.at));
      return newest
        .slice(0, listedRequests)
        .map(({ id, kind, at, by, people: count, ref = '', deleted = 0, blanked = 0, scrubbed = 0, left = 0 }) => ({
          id,
          kind,
          at,
          by,
          people: count,
          ref,
          deleted,
          blanked,
          scrubbed,
          left,
        }));
    },
  };
}
