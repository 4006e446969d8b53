// What the law lets a person ask for: to see all that is held about them, and to have it erased.
import { existsSync } from 'node:fs';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { Erased, FullReport, HeldRow, ListedRequest, PersonHit, Receipt, Report, Verdict } from '../shared/privacy.ts';
import { sampleOf, trim } from './areas.ts';
import { erasedAddresses, hashOf } from './erased-addresses.ts';
import { clearFreePages } from './free-pages.ts';
import { passOver, type Pass } from './pass.ts';
import { forgetLeft } from './people.ts';
import { withoutOthers } from './scrub.ts';
import type { Subject } from './subject.ts';
import { findPeople, type Key, resolve } from './who.ts';

const mostSamples = 4;
const mostRows = 5000;
const listedRequests = 12;

export interface ByWhom {
  by?: Receipt['by'];
  ref?: string;
}
export interface Privacy {
  find(query: string): Promise<{ ok: true; hits: PersonHit[]; more: number }>;
  report(key: Key): Promise<Report | Reply>;
  /** With whole rows; the request is noted as handled. */
  fullReport(key: Key): Promise<FullReport | Reply>;
  erase(key: Key, by?: ByWhom): Promise<Erased | Reply>;
  requests(): ListedRequest[];
}
export const _privacy: Service<Privacy> = service('privacy requests');

const explained =
  'Everything this zovira install holds about one person. _what on a row says what an erase would do with it: delete, blank, scrub (the person is taken out, the row stays) or review (left as it is).';
const colleagues =
  'Records that colleagues share go from their computers too. What they keep themselves, such as their own mail and history, each erases there: their Privacy page lists this person.';
const setAside =
  'The records from before your last restore were set aside, and may still name this person. Delete the file zovira.db.pre-restore when you need it no more.';

/** What an erase here can't reach. */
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

const isOwn = ({ loadConfig }: App, { emails, shared }: Subject): boolean =>
  _ownMailIdentity(loadConfig()).emails.some((address) => emails.has(address) || shared.has(address));

type Keep<Row> = (table: string, row: AnyRecord, verdict: Verdict) => Row;

/** What is held about a person, of each area at most so many rows. */
async function reportOn<Row>(app: App, subject: Subject, most: number, keep: Keep<Row>): Promise<{ report: Report<Row>; pass: Pass<Row> }> {
  const pass = await passOver<Row>(app, subject, { most, keep });
  const report: Report<Row> = {
    ok: true,
    generatedAt: new Date(app.now()).toISOString(),
    people: subject.people,
    addresses: [...subject.emails],
    areas: pass.areas,
    elsewhere: elsewhere(app, subject, pass),
    own: isOwn(app, subject),
    errors: pass.errors,
  };
  return { report, pass };
}

/** These tell what several people wrote or said to one another, the person among them. */
const exchanges = new Set(['email', 'email_send', 'activity', 'transcript']);

/** A row as the person may see it, which tells nothing of others. */
function rowFor({ store }: App, subject: Subject): Keep<HeldRow> {
  return (table, row, verdict) => {
    if (verdict !== 'scrub' || exchanges.has(table)) return trim(row, verdict);
    const changed = table === 'audit_log' ? store.get(tableName(String(row['entityType'])), String(row['entityId'])) : null;
    return trim(withoutOthers(row, subject, changed as AnyRecord | null), verdict);
  };
}

/** Notes that a request was handled. It names nobody. */
function note(app: App, subject: Subject, handled: Pick<Receipt, 'kind' | 'by' | 'counts'> & Partial<Receipt>): Promise<Receipt> {
  const who = [...subject.emails].map(hashOf);
  const receipt = { id: newId('priv_'), at: new Date(app.now()).toISOString(), who, people: subject.people.length, ...handled };
  return app.store.put('privacy_request', receipt, { actor: 'privacy' });
}

/** A failure here leaves the rows erased: it is logged, and counted as one thing that could not be done. */
async function failures({ log }: App, what: string, work: () => Promise<void>): Promise<number> {
  try {
    await work();
    return 0;
  } catch (error) {
    log(`[privacy] ${what}: ${reasonOf(error)}`);
    return 1;
  }
}

async function erase(app: App, key: Key, { by = 'user', ref = '' }: ByWhom = {}): Promise<Erased | Reply> {
  const subject = await resolve(app, key);
  if (!subject) return refuse(200, 'No person or address to erase.');
  if (isOwn(app, subject)) return refuse(200, 'This is one of your own addresses. Your own record cannot be erased from here.');
  const { ids, emails, people } = subject;
  const isAfterPeriod = by === 'retention';
  // First, so that who comes back by a sync while the erase runs is marked too.
  const unmarked = await failures(app, 'an erased address could not be noted', () => app.use(erasedAddresses).remember(emails, by));
  const pass = await passOver(app, subject, { apply: true, isAfterPeriod, most: mostSamples, keep: sampleOf });
  await failures(app, 'what a colleague’s erase left is still listed', () => forgetLeft(app, ids, emails));
  const uncleared = await failures(app, 'the free pages could not be cleared', () => clearFreePages(app.store));
  const { areas, totals, counts, files, filesLeft, zones, errors, changed } = pass;
  const receipt = await note(app, subject, {
    kind: isAfterPeriod ? 'retention' : 'erase',
    by,
    counts,
    ref: subject.without(ref.slice(0, 200)),
    deleted: totals.delete,
    blanked: totals.blank,
    scrubbed: totals.scrub,
    left: totals.review,
    files,
    filesLeft,
    zones,
    errors: errors + unmarked + uncleared,
  });
  app.log(`[privacy] erased ${counted(people.length, 'person', 'people')}: ${counted(changed.length, 'row')} changed`);
  return { ok: true, receipt, areas, elsewhere: elsewhere(app, subject, pass) };
}

const nobody = (): Reply => refuse(200, 'No person or address to look for.');

export const _makePrivacy = (app: App): Privacy => ({
  find: (query) => findPeople(app, query),
  async report(key) {
    const subject = await resolve(app, key);
    return subject ? (await reportOn(app, subject, mostSamples, sampleOf)).report : nobody();
  },
  async fullReport(key) {
    const subject = await resolve(app, key);
    if (!subject) return nobody();
    const { report, pass } = await reportOn(app, subject, mostRows, rowFor(app, subject));
    await note(app, subject, { kind: 'export', by: 'user', counts: pass.counts });
    return { ...report, what: explained };
  },
  erase: (key, by) => erase(app, key, by),
  requests() {
    const newest = app.store.getAll('privacy_request').toSorted((a, b) => b.at.localeCompare(a.at));
    return newest
      .slice(0, listedRequests)
      .map(({ id, kind, at, by, people, ref = '', deleted = 0, blanked = 0, scrubbed = 0, left = 0 }) => {
        return { id, kind, at, by, people, ref, deleted, blanked, scrubbed, left };
      });
  },
});
