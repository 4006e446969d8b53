import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { capital } from '#core/shared/capital.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { type Table, tableName, type TableName } from '#core/shared/records.ts';
import { accountWith, companies, partnerIndex } from '#book/companies/server/door.ts';
import { hasOptedOut, isSet } from '#book/contacts/shared/contact-status.ts';
import { deals } from '#book/deals/server/door.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import { dayFromOutside } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { hubspotKinds, type HubspotKind, type HubspotReport } from '../../shared/hubspot.ts';
import { type ImportItem, summaryOf } from '../../shared/import-log.ts';
import { importLog, recordImports, type Row, type Taken } from '../door.ts';
import { mergedIds, noteDouble } from '../merged-ids.ts';
import { makeHubspot, type Hubspot, type HubspotObject } from './client.ts';

/** The record that each HubSpot id became. */
type Known = Map<string, { id: string; name: string }>;
interface Kind {
  type: Table;
  matchKey: string;
  /** Our fields by HubSpot's properties. */
  fields: { readonly [property: string]: string };
  associations?: string;
}

const kinds: { readonly [Name in HubspotKind]: Kind } = {
  companies: {
    type: 'company',
    matchKey: 'companyName',
    fields: {
      name: 'companyName',
      domain: 'companyUrl',
      phone: 'companyPhone',
      address: 'companyAddress',
      city: 'companyCity',
      state: 'companyState',
      zip: 'companyZip',
      country: 'companyCountry',
      industry: 'companyIndustry',
      annualrevenue: 'companyRevenue',
      numberofemployees: 'companyEmployees',
      description: 'companyDescription',
      linkedin_company_page: 'companyLinkedinUrl',
    },
  },
  contacts: {
    type: 'contact',
    matchKey: 'email',
    fields: {
      firstname: 'firstName',
      lastname: 'lastName',
      email: 'email',
      hs_additional_emails: 'altEmail',
      phone: 'phone',
      mobilephone: 'mobile',
      jobtitle: 'jobTitle',
      company: 'company',
      city: 'personCity',
      state: 'personState',
      hs_email_optout: 'unsubscribed',
    },
    associations: 'companies',
  },
  deals: {
    type: 'opportunity',
    matchKey: 'name',
    fields: { dealname: 'name', amount: 'amount', dealstage: 'stage', closedate: 'closeDate', createdate: 'startedAt' },
    associations: 'companies,contacts',
  },
};

/** HubSpot names a stage by a code; its own pipelines say what people call it. */
async function stageNames({ get }: Hubspot): Promise<Map<string, string>> {
  const { results } = await get<{
    results: { stages: { id: string; label: string; metadata?: { probability?: string; isClosed?: string } }[] }[];
  }>('/crm/v3/pipelines/deals');
  return new Map(
    results.flatMap(({ stages }) =>
      stages.map(({ id, label, metadata }) => {
        const ended = metadata?.isClosed === 'true' && (Number(metadata.probability) === 1 ? 'Closed Won' : 'Closed Lost');
        return [id, ended || OPP_STAGES.find((stage) => stage.toLowerCase() === label.toLowerCase()) || label] as const;
      }),
    ),
  );
}

/** So are industries: "COMPUTER_SOFTWARE". A token that may not read what they are called still tells their words. */
async function industryNames({ get }: Hubspot): Promise<(code: string) => string> {
  const properties = get<{ results: { name: string; options?: { label: string; value: string }[] }[] }>('/crm/v3/properties/companies');
  const { results } = await properties.catch(() => ({ results: [] }));
  const names = new Map(results.find(({ name }) => name === 'industry')?.options?.map(({ label, value }) => [value, label]));
  return (code) =>
    names.get(code) ??
    (/^[A-Z]+(?:_[A-Z]+)*$/.test(code)
      ? code
          .split('_')
          .map((word) => capital(word.toLowerCase()))
          .join(' ')
      : code);
}

/** What HubSpot's codes stand for, by our fields. */
type Reader = { readonly [field: string]: (value: string) => string };

function rowOf({ id, properties, associations }: HubspotObject, { type, fields }: Kind, known: Known, read: Reader): Row {
  const row: Row = { hubspotId: id, source: 'HubSpot' };
  for (const [property, field] of Object.entries(fields)) {
    const value = properties[property]?.trim();
    if (value) row[field] = read[field]?.(value) ?? value;
  }
  const linked = (object: string): { id: string; name: string } | undefined =>
    known.get(`${object} ${associations?.[object]?.results[0]?.id}`);
  const [company, contact] = [linked('companies'), linked('contacts')];
  if (company) Object.assign(row, { companyId: company.id, company: company.name });
  if (contact && type === 'opportunity') row['contactId'] = contact.id;
  return row;
}

/** Companies and people whom an earlier run brought in or found: a deal that comes by itself belongs to them too. */
async function knownBefore({ store }: App): Promise<Known> {
  const known: Known = new Map();
  const places = [
    ['companies', 'partner'],
    ['companies', 'company'],
    ['contacts', 'contact'],
  ] as const;
  for (const [name, type] of places) {
    const records = await store.findLiteSoon(type, ['hubspotId', 'companyName', 'name']);
    await eachInSteps(records, (record) => {
      const hubspotId = firstText(record, 'hubspotId');
      if (hubspotId) known.set(`${name} ${hubspotId}`, { id: record.id, name: firstText(record, 'companyName', 'name') });
    });
    for (const [merged, into] of mergedIds(store, 'hubspotId', type)) {
      const heir = known.get(`${name} ${into}`);
      if (heir) known.set(`${name} ${merged}`, heir);
    }
  }
  return known;
}

/** HubSpot makes companies by itself, of which it knows only the website, or nothing. */
async function withNames({ store, use }: App, objects: readonly HubspotObject[]): Promise<HubspotObject[]> {
  const index = await use(companies).index();
  return objects.flatMap((object) => {
    const [name, domain] = [object.properties['name']?.trim(), object.properties['domain']?.trim()];
    if (name) return object;
    const known = firstText(store.get('company', index.at(domain ?? '') ?? '') ?? {}, 'companyName', 'name');
    return domain ? { ...object, properties: { ...object.properties, name: known || _domainBrand(domain).brand } } : [];
  });
}

/** Those that are no partners here. A partner stays as it is, and its people and deals come in under it. */
async function butPartners({ store, use }: App, objects: readonly HubspotObject[], known: Known): Promise<HubspotObject[]> {
  const [index, partners] = [await use(companies).index(), await partnerIndex(store)];
  const others: HubspotObject[] = [];
  for (const object of objects) {
    const { id: hubspotId, properties } = object;
    const [name, domain] = [properties['name'] ?? '', properties['domain'] ?? ''];
    const before = accountWith(store, known.get(`companies ${hubspotId}`)?.id);
    const isCompany = before ? before.type === 'company' : index.named(name) || index.at(domain);
    const partner = isCompany ? undefined : (before ?? accountWith(store, partners.named(name) ?? partners.at(domain)));
    if (partner) {
      known.set(`companies ${hubspotId}`, partner);
      // HubSpot may have the partner twice: the first stays theirs.
      if (firstText(partner.record, 'hubspotId')) await noteDouble(store, 'hubspotId', 'partner', partner.record, hubspotId);
      else await store.patch(tableName('partner'), partner.id, { hubspotId }, { reason: 'import' });
    } else others.push(object);
  }
  return others;
}

/** That HubSpot said somebody wants no mail. It counts once: the user may lift it here, and HubSpot goes on saying so. */
const toldOptOut = '_hubspotOptOut';

/** What a record on file takes over all the same: its id there, which finds it again under any name, and that somebody wants no mail. */
async function noteOnFile({ store }: App, type: TableName, ids: readonly string[], rows: readonly Row[]): Promise<void> {
  for (const [at, { hubspotId = '', unsubscribed }] of rows.entries()) {
    const record = store.get(type, ids[at]!);
    if (!record) continue;
    await noteDouble(store, 'hubspotId', type, record, hubspotId);
    const [isOut, wasTold] = [isSet(unsubscribed), Boolean(Reflect.get(record, toldOptOut))];
    const change = {
      ...(!firstText(record, 'hubspotId') && { hubspotId }),
      ...(isOut !== wasTold && { [toldOptOut]: isOut || undefined }),
      ...(isOut && !wasTold && !hasOptedOut(record) && { unsubscribed: true }),
    };
    if (Object.keys(change).length) await store.patch(type, record.id, change, { reason: 'import' });
  }
}

/** Puts the people on new deals who take part in them beside the first. */
async function joinOthers({ use }: App, objects: readonly HubspotObject[], { ids, items }: Taken, known: Known): Promise<void> {
  const made = new Set(items.flatMap(({ outcome, id }) => (outcome === 'created' && id ? id : [])));
  for (const [at, { associations }] of objects.entries()) {
    const others = associations?.['contacts']?.results.slice(1) ?? [];
    for (const { id } of made.has(ids[at]!) ? others : []) {
      const person = known.get(`contacts ${id}`);
      if (person) await use(deals).setMember(ids[at]!, person.id, true);
    }
  }
}

/** Brings in what HubSpot has of the chosen kinds and the book has not. Records on file stay as they are. */
export async function importFromHubspot(app: App, what: { [Kind in HubspotKind]?: boolean }): Promise<HubspotReport> {
  const hubspot = makeHubspot(app);
  const report: HubspotReport = {
    companies: { created: 0, matched: 0 },
    contacts: { created: 0, matched: 0 },
    deals: { created: 0, matched: 0 },
  };
  const known = await knownBefore(app);
  const items: ImportItem[] = [];
  const stages = what.deals ? await stageNames(hubspot) : new Map<string, string>();
  const read: Reader = {
    closeDate: dayFromOutside,
    stage: (code) => stages.get(code) ?? code,
    ...(what.companies && { companyIndustry: await industryNames(hubspot) }),
  };
  async function take(name: HubspotKind): Promise<void> {
    const kind = kinds[name];
    const { found: all, cut } = await hubspot.page(name, Object.keys(kind.fields).join(','), kind.associations);
    const found = name === 'companies' ? await withNames(app, all) : all;
    const objects = name === 'companies' ? await butPartners(app, found, known) : found;
    const rows = objects.map((object) => rowOf(object, kind, known, read));
    const taken = await app.use(recordImports).take({ type: kind.type, matchKey: kind.matchKey, rows, onFile: 'keep' });
    for (const [at, { id: hubspotId }] of objects.entries()) {
      const id = taken.ids[at]!;
      const record = app.store.get(kind.type as TableName, id) ?? {};
      known.set(`${name} ${hubspotId}`, { id, name: firstText(record, 'companyName') || (rows[at]!['companyName'] ?? '') });
    }
    const matched = taken.summary.duplicate + taken.summary.updated + found.length - objects.length;
    report[name] = { created: taken.summary.created, matched, ...(cut && { cut }) };
    items.push(...taken.items);
    await noteOnFile(app, kind.type as TableName, taken.ids, rows);
    if (name === 'deals') await joinOthers(app, objects, taken, known);
  }
  let failure: Error | undefined;
  try {
    for (const name of hubspotKinds) if (what[name]) await take(name);
  } catch (error) {
    failure = error as Error;
  }
  if (failure && !items.length) throw failure;
  const entry = { kind: 'HubSpot', source: 'HubSpot', label: 'HubSpot import', summary: summaryOf(items), items };
  await app.use(importLog)._recordImportLog(entry);
  if (!failure) return report;
  const came = hubspotKinds.flatMap((name) => (report[name].created ? `${name} (${report[name].created})` : []));
  throw new Error(`${failure.message}${came.length ? ` New before that: ${came.join(', ')}.` : ''}`);
}
