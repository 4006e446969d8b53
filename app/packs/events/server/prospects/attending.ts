/** The companies that will be at an event: each is linked to it, and its people become prospects. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { customers } from '#mail/filing/server/door.ts';
import { type Account, accountWith, enrichment } from '#book/companies/server/door.ts';
import { importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { listAccounts } from '#book/imports/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import {
  addAttendingContacts,
  type AttendingChange,
  type AttendingChanged,
  type AttendingCompany,
  attendingCompanies,
  type AttendingContacts,
  type AttendingPeople,
  changeAttending,
  reportFiles,
} from '../../shared/prospects.ts';
import { _evRecById } from '../records.ts';
import { companiesIn } from './company-names.ts';
import { changeRoster, gone } from './roster.ts';

export async function _evAttending(app: App, rid: string): Promise<AttendingCompany[]> {
  const { store } = app;
  const companies = store.findLeanIds('company', store.getLinked(rid));
  const people = companies.length ? await store.findAny('contact', { companyId: companies.map(({ id }) => id) }) : [];
  const byCompany = Map.groupBy(
    people.filter((one) => !isUnderReview(one)),
    ({ companyId }) => companyId,
  );
  const buyers = await app.use(customers).ids();
  const rows = companies.map((company): AttendingCompany => {
    const contactIds = (byCompany.get(company.id) ?? []).map(({ id }) => id);
    return {
      id: company.id,
      name: firstText(company, 'companyName', 'name'),
      url: firstText(company, 'companyUrl', 'url'),
      contacts: contactIds.length,
      contactIds,
      owner: firstText(company, 'accountOwner'),
      accountType: buyers.has(company.id) ? 'Customer' : 'Prospect',
    };
  });
  return rows.sort((a, b) => a.name.toLowerCase().localeCompare(b.name.toLowerCase()));
}

async function change(app: App, { recordId, ids = [], remove = [], create = false, ...source }: AttendingChange) {
  const named = Object.keys(source).length ? await companiesIn(app, source) : { rows: [], ids: [] };
  const { coFor, counts } = await app.use(listAccounts).forRows({ mayCreate: create, takesPartners: true });
  const [wanted, unmatched, partners] = [new Set<string>(), new Set<string>(), new Map<string, string>()];
  const take = ({ type, id, name }: Account): unknown => (type === 'partner' ? partners.set(id, name) : wanted.add(id));
  for (const id of [...ids, ...named.ids]) {
    const account = accountWith(app.store, id);
    if (account) take(account);
  }
  for (const row of named.rows) {
    const due = pause();
    if (due) await due;
    const name = (row.company || row.companyUrl || '').trim();
    const company = name ? await coFor({ company: name, ...row, email: '' }) : null;
    const account = accountWith(app.store, company?.id);
    if (account) take(account);
    else if (name) unmatched.add(name);
  }
  const there = new Set(app.store.getLinked(recordId));
  const fresh = [...wanted].filter((id) => !there.has(id));
  for (const id of fresh) await app.store.link(recordId, id);
  const off = remove.filter((id) => there.has(id));
  for (const id of off) await app.store.unlink(recordId, id);
  const matched = wanted.size - counts.companyIds.size;
  const isEmpty = !wanted.size && !unmatched.size && !partners.size && !remove.length;
  return {
    ok: true,
    matched: remove.length ? 0 : matched,
    created: counts.companiesCreated,
    linked: fresh.length,
    removed: off.length,
    unmatched: [...unmatched],
    partners: [...partners.values()],
    partnerPeople: (await app.store.findAny('contact', { partnerId: [...partners.keys()] }))
      .filter((one) => !isUnderReview(one))
      .map(({ id }) => id),
    companies: await _evAttending(app, recordId),
    note: isEmpty ? 'No company was found in it.' : '',
  } satisfies AttendingChanged;
}

/** Looks people up at the companies that have none on file, and puts them on file. */
async function lookUp(
  app: App,
  { recordId, titles = '', perCompany = 3, maxCompanies = 25 }: AttendingContacts,
): Promise<{ ids: string[]; told: Required<Pick<AttendingPeople, 'searched' | 'found' | 'imported' | 'skipped'>> } | Refused> {
  const provider = app.use(enrichment).enrichProvider();
  if (!provider) return { ok: false, error: 'No data provider is connected. Add one (an Apollo API key) in Settings → Integrations.' };
  const empty = (await _evAttending(app, recordId)).filter(({ contacts }) => !contacts);
  if (!empty.length) return { ok: false, error: 'Every company on the event has contacts already.' };
  const wanted = titles.split(/[,;\n]+/).flatMap((title) => title.trim() || []);
  const told = { searched: 0, found: 0, imported: 0, skipped: [] as string[] };
  const ids: string[] = [];
  for (const { id: companyId, name } of app.loadConfig().apolloApiKey ? empty : empty.slice(0, maxCompanies)) {
    const company = app.store.get('company', companyId);
    if (!company) continue;
    const found = await provider
      .findPeople(company, wanted, 1, perCompany)
      .catch((error: unknown) => ({ ok: false, error: reasonOf(error) }) as const);
    told.searched += 1;
    if (!found.ok || !found.people.length) {
      told.skipped.push(`${name}: ${found.ok ? 'nobody found' : found.error}`);
      continue;
    }
    const people = found.people
      .slice(0, perCompany)
      .map(({ apolloId: id, first_name: firstName, last_name: lastName, title }) => ({ id, firstName, lastName, title }));
    told.found += people.length;
    const taken = await app.api(importApolloPeople, { companyId, people });
    if (!taken.ok) {
      told.skipped.push(`${name}: ${taken.error}`);
      continue;
    }
    told.imported += taken.created.length;
    ids.push(...[...taken.created, ...taken.skipped].flatMap(({ id }) => id ?? []));
    if (taken.revealError) told.skipped.push(`${name}: ${taken.revealError}`);
  }
  return { ids, told };
}

async function addPeople(app: App, sent: AttendingContacts): Promise<AttendingPeople | Refused | Reply> {
  const isSearch = sent.mode === 'apollo';
  const looked = isSearch ? await lookUp(app, sent) : undefined;
  if (looked && 'error' in looked) return looked;
  const ids = looked?.ids ?? (await _evAttending(app, sent.recordId)).flatMap(({ contactIds }) => contactIds);
  const changed = await changeRoster(app, sent.recordId, { add: ids, unlessRemoved: true });
  if (!changed) return refuse(404, gone);
  return { ok: true, prospectsAdded: changed.added, prospects: changed.total, ...looked?.told };
}

const text = z.string().optional();
const ids = z.array(z.string()).optional();
const recordId = z.string();
const largest = 40 * 1024 * 1024;

export const answerAttending: Answered[] = [
  answer(attendingCompanies, { recordId }, async (sent, app) => ({ ok: true, companies: await _evAttending(app, sent.recordId) })),
  answer(
    changeAttending,
    { recordId, text, base64: text, filename: text, docId: text, ids, remove: ids, create: z.boolean().optional() },
    (sent, app) =>
      _evRecById(app, sent.recordId) ? change(app, sent).catch((error: unknown) => refuse(400, reasonOf(error))) : refuse(404, gone),
    { maxBytes: largest },
  ),
  answer(reportFiles, {}, async (_, { store }) => {
    const folders = store.getAll('folder').filter(({ name, deleted }) => !deleted && name.trim().toLowerCase() === 'reports');
    const found = folders.length ? await store.findAny('document', { entityId: folders.map(({ id }) => id) }) : [];
    const files = found.map((document) => ({
      id: document.id,
      filename: firstText(document, 'filename', 'name'),
      at: firstText(document, 'uploadedAt', 'createdAt'),
    }));
    return { ok: true, files: files.sort((a, b) => b.at.localeCompare(a.at)) };
  }),
  answer(
    addAttendingContacts,
    {
      recordId,
      mode: z.string(),
      titles: text,
      perCompany: z.number().int().positive().max(25).optional(),
      maxCompanies: z.number().int().positive().optional(),
    },
    (sent, app) => (_evRecById(app, sent.recordId) ? addPeople(app, sent) : refuse(404, gone)),
  ),
];
