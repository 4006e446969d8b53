import { eachInSteps } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { newId, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { partnerIndex } from '#book/companies/server/door.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { comparable, comparableName } from '#book/records/shared/comparable.ts';
import { firstText, lacks, type Fields } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { mergedIds, noteDouble } from '../merged-ids.ts';
import type { RecordKind } from './report.ts';

/** The records of the app as an import sees them: found by keys that are read once, written one at a time. */
export interface Book {
  find(kind: RecordKind, ...keys: string[]): AnyRecord | undefined;
  create(kind: RecordKind, fields: Fields): Promise<AnyRecord>;
  /** The record that stands for an id of Pipeline CRM from now on. */
  remember(kind: RecordKind, pid: string, id: string): Promise<void>;
  /** A partner by its id in Pipeline CRM, else the one that goes by a name or a site. */
  partner(pid: string, name?: string, site?: string): AnyRecord | undefined;
  /** The partner that stands for an account of Pipeline CRM from now on. It stays as it is. */
  rememberPartner(pid: string, partner: AnyRecord): Promise<void>;
  /** Fills what the record lacks now, and puts `better` in place of what it has; false when neither changes it. */
  fill(kind: RecordKind, id: string, fields: Fields, better?: Fields): Promise<boolean>;
}

const fields = {
  company: ['pipelineCrmId', 'companyName', 'name', 'companyUrl', 'url', '_namedBySite'],
  contact: ['pipelineCrmId', ...addressFields, 'firstName', 'lastName', 'company'],
  opportunity: ['pipelineCrmId', 'name', 'companyId', 'partnerId'],
} as const;

export const pidKey = (pid: string): string => (pid ? `id ${pid}` : '');
export const siteKey = (url: string): string => (websiteOf({ url }) ? `site ${websiteOf({ url })}` : '');
export const companyKey = (name: string): string => (_coNameCanon(name) ? `name ${_coNameCanon(name)}` : '');
/** A website writes the name of its firm in one word. */
export const wordKey = (name: string): string => (_coNameCanon(name) ? `word ${_coNameCanon(name).replaceAll(' ', '')}` : '');
export const mailKey = (email: string): string => (email ? `mail ${comparable(email)}` : '');
export const personKey = (first: string, last: string, company: string): string =>
  first && last && company ? `name ${comparableName(`${first} ${last}`)}|${_coNameCanon(company)}` : '';
export const dealKey = (name: string, companyId = ''): string => (name ? `name ${comparableName(name)}|${companyId}` : '');

function keysOf(kind: RecordKind, record: Fields): string[] {
  const of = (...names: string[]): string => firstText(record, ...names);
  const id = pidKey(of('pipelineCrmId'));
  if (kind === 'company') {
    const name = of('companyName', 'name');
    return [id, siteKey(of('companyUrl', 'url')), companyKey(name), isNamedBySite(record) ? wordKey(name) : ''];
  }
  if (kind === 'contact') return [id, ...addressesHeld(record).map(mailKey), personKey(of('firstName'), of('lastName'), of('company'))];
  return [id, dealKey(of('name'), of('companyId', 'partnerId'))];
}

/** The partners by their ids in Pipeline CRM, also by those of records that were merged into them. */
function partnersByPid(store: Store): Map<string, string> {
  const known = new Map(store.findLite('partner', ['pipelineCrmId']).map((partner) => [firstText(partner, 'pipelineCrmId'), partner.id]));
  for (const [merged, into] of mergedIds(store, 'pipelineCrmId', 'partner')) {
    const heir = known.get(into);
    if (heir) known.set(merged, heir);
  }
  known.delete('');
  return known;
}

const prefix = { company: 'Comp-', contact: 'Cont-', opportunity: 'Op-' } as const;

/** A preview writes nothing, but finds what it would have made. */
export async function openBook(store: Store, dryRun: boolean): Promise<Book> {
  const byKey: { [Kind in RecordKind]: Map<string, string> } = { company: new Map(), contact: new Map(), opportunity: new Map() };
  const made = new Map<string, AnyRecord>();
  const keep = (kind: RecordKind, id: string, record: Fields): void => {
    for (const key of keysOf(kind, record)) if (key && !byKey[kind].has(key)) byKey[kind].set(key, id);
  };
  for (const kind of Object.keys(fields) as RecordKind[]) {
    await store.findLiteWarm(kind, fields[kind]);
    await eachInSteps(store.findLite(kind, fields[kind]), (record) => keep(kind, record.id, record));
    for (const [merged, into] of mergedIds(store, 'pipelineCrmId', kind)) {
      const heir = byKey[kind].get(pidKey(into));
      if (heir) byKey[kind].set(pidKey(merged), heir);
    }
  }
  const [partners, partnerIds] = [await partnerIndex(store), partnersByPid(store)];
  const get = (kind: RecordKind, id: string): AnyRecord | undefined =>
    made.get(id) ?? store.get(kind as string as TableName, id) ?? undefined;

  return {
    find(kind, ...keys) {
      for (const key of keys) {
        const id = key && byKey[kind].get(key);
        const record = id ? get(kind, id) : undefined;
        if (record) return record;
      }
      return undefined;
    },
    partner: (pid, name = '', site = '') =>
      (store.get('partner', partnerIds.get(pid) ?? partners.named(name) ?? partners.at(site) ?? '') as AnyRecord | null) ?? undefined,
    async rememberPartner(pid, partner) {
      if (!pid) return;
      partnerIds.set(pid, partner.id);
      // Pipeline CRM may have the partner twice: the first stays theirs.
      if (dryRun) return;
      if (firstText(partner, 'pipelineCrmId')) await noteDouble(store, 'pipelineCrmId', 'partner', partner, pid);
      else await store.patch('partner', partner.id, { pipelineCrmId: pid } as object, { reason: 'import' });
    },
    async remember(kind, pid, id) {
      if (!pid) return;
      byKey[kind].set(pidKey(pid), id);
      if (!dryRun) await noteDouble(store, 'pipelineCrmId', kind, get(kind, id) ?? {}, pid);
    },
    async create(kind, given) {
      const id = newId(prefix[kind]);
      const cardId = kind === 'opportunity' ? `Card-Op-${id.slice(3)}` : `Card-${id}`;
      const record: AnyRecord = { ...given, id, cardId, source: 'Pipeline CRM', _autoCFired: ['*'] };
      if (dryRun) made.set(id, record);
      else await store.put(kind as string as TableName, record, { reason: 'import' });
      keep(kind, id, record);
      return record;
    },
    async fill(kind, id, given, better = {}) {
      const record = get(kind, id) ?? { id };
      const missing = Object.entries(given).filter(([field, value]) => firstText({ value }, 'value') && lacks(record, field));
      // Whom another CRM has, nobody needs to review any more.
      const change = { ...Object.fromEntries(missing), ...(isUnderReview(record) && { _pendingConfirm: undefined }), ...better };
      if (!Object.keys(change).length) return false;
      const changed = { ...record, ...change };
      if (dryRun) made.set(id, changed);
      else await store.patch(kind as string as TableName, id, change, { reason: 'import' });
      keep(kind, id, changed);
      return true;
    },
  };
}
