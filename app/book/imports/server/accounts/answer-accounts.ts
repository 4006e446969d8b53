import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { domainName } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { type Account, accountWith, companies, type CompanyIndex, partnerIndex, type PartnerIndex } from '#book/companies/server/door.ts';
import { nameOf } from '#book/documents/shared/document.ts';
import { columns, type FieldFormats, fieldFormats } from '#book/records/server/door.ts';
import { isProtected } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { withoutOtherAddress } from '#book/records/shared/one-address.ts';
import { ownDomain, websiteOf } from '#book/records/shared/website.ts';
import { accountsImport, accountsPreview, type AccountsImport, type AccountsImported, type PreviewRow } from '../../shared/accounts.ts';
import { _accKeysFor, personsPage } from '../../shared/column-names.ts';
import { rowReader, saysNothing } from '../../shared/read-rows.ts';
import { type ImportItem, type Outcome, summaryOf } from '../../shared/import-log.ts';
import { importLog } from '../door.ts';
import { _accountsSheetRead, type AccountsSheet } from './accounts-sheet.ts';
import { makeRowCompanies, namedBySite } from './company-for-row.ts';
import { isSameCore, nearNames } from './near-name.ts';

type Read = AccountsSheet & { ok: true };
type Fields = { [key: string]: string };

async function readSheet(app: App, id: string, sheet: string | number | undefined): Promise<Read | Reply> {
  if (!app.store.get('document', id)) return refuse(404, 'This document was not found.');
  const read = await _accountsSheetRead(app, id, sheet).catch((error: Error) => error.message);
  if (typeof read === 'string') return refuse(400, read);
  return read.ok ? read : refuse(400, read.error, { sheets: read.sheets, sheet: read.sheet });
}

/** A row's cells by the fields that their columns go to; what is empty, or the app's own to keep, is left out. */
function fieldsOf({ headers }: Read, mapping: Fields, row: readonly string[]): Fields {
  const cells = headers.map((header, at): [key: string, value: string] => {
    const [key = '', value = ''] = [mapping[header], row[at]?.trim()];
    // A narrow column may cut a name into lines.
    return [key, key === 'companyName' ? value.replace(/\s+/g, ' ') : value];
  });
  const said = cells.filter(
    ([key, value]) => key && value && !saysNothing(value) && !isProtected(key) && !(key === 'companyUrl' && personsPage.test(value)),
  );
  // Of two columns that say the same thing, such as two phones, the first is the main one.
  return Object.fromEntries(said.toReversed());
}

/** What each row says of its account, with amounts and days as they are stored, and how many of these can't be read. */
async function readRows({ use }: App, sheet: Read, mapping: Fields): Promise<{ rows: Fields[]; unread: number }> {
  const said = sheet.rows.map((cells) => fieldsOf(sheet, mapping, cells));
  const kindOf = (field: string): ReturnType<FieldFormats['valueKind']> => use(fieldFormats).valueKind('company', field);
  const read = rowReader(said, { type: 'company', matchKey: 'companyName', kindOf });
  const rows: Fields[] = [];
  let unread = 0;
  await eachInSteps(said, (fields) => {
    const { row = {}, doubts } = read(fields);
    rows.push(row);
    unread += doubts.filter(({ kind }) => kind === 'unread').length;
  });
  return { rows, unread };
}

interface OnFile {
  index: CompanyIndex;
  partners: PartnerIndex;
  nearTo(name: string): string | null;
}
async function accountsOnFile({ store, use }: App): Promise<OnFile> {
  const index = await use(companies).index();
  return { index, partners: await partnerIndex(store), nearTo: await nearNames(index.names()) };
}

/** The account that a row is: by its name, else by its website, a company before a partner; else the company with a close name. */
function accountOf({ store }: App, { index, partners, nearTo }: OnFile, fields: Fields): { id: string; isNear: boolean } | null {
  const { companyName = '', companyUrl = '' } = fields;
  const company = (companyName && index.named(companyName)) || (companyUrl && index.at(companyUrl));
  const id =
    company ||
    (partners.named(companyName) ?? partners.at(companyUrl) ?? (companyUrl ? undefined : namedBySite(store, index, companyName)));
  if (id) return { id, isNear: false };
  const near = nearTo(companyName);
  const nearId = near && index.named(near);
  // "Harlow Foods" at harlowfoods.com is another firm than "Harlow" at harlow.com.
  const isOther = near && !isSameCore(companyName, near) && hasOtherSite(store.get('company', nearId!), companyUrl);
  return nearId && !isOther ? { id: nearId, isNear: true } : null;
}

function hasOtherSite(company: object | null, address: string): boolean {
  const [ours, theirs] = [firstText(company ?? {}, 'companyUrl', 'url'), address].map((site) => domainName(ownDomain(site)));
  return Boolean(ours && theirs && ours !== theirs);
}

/** What a row says that the account doesn't hold yet, or holds otherwise. Its name stays, and the sheet's own columns are those of companies. */
function changesTo({ type, record }: Account, fields: Fields, overwrite = false): Fields {
  const { companyName: _, ...others } = fields;
  const held = (key: string): string => firstText(record, key, ...(key === 'companyUrl' ? ['url'] : []));
  return Object.fromEntries(
    Object.entries(overwrite ? others : withoutOtherAddress(record, others)).filter(
      ([key, value]) => (type === 'company' || !key.startsWith('x_')) && (overwrite ? held(key) !== value : !held(key)),
    ),
  );
}

async function preview(app: App, sheet: Read): Promise<{ rows: PreviewRow[]; mapping: Fields }> {
  const keys = _accKeysFor(sheet.headers);
  const mapping = Object.fromEntries(sheet.headers.map((header, at) => [header, keys[at]!.key]));
  const onFile = await accountsOnFile(app);
  const seen = new Set<string>();
  const rows: PreviewRow[] = [];
  for (const [at, fields] of (await readRows(app, sheet, mapping)).rows.entries()) {
    const name = fields['companyName'] ?? '';
    const key = _coNameCanon(name) || websiteOf(fields);
    // A line of notes among the accounts names none.
    if (!name && !key) continue;
    const found = accountOf(app, onFile, fields);
    const account = accountWith(app.store, found?.id);
    const status = key && seen.has(key) ? 'duplicate' : !account ? 'new' : found?.isNear ? 'near' : 'known';
    seen.add(key);
    const known = account && { account: account.name, accountId: account.id, accountType: account.type };
    rows.push({
      row: sheet.numbers[at]!,
      name,
      web: fields['companyUrl'] ?? '',
      status,
      ...known,
      changes: account ? Object.keys(changesTo(account, fields)).length : 0,
    });
    const due = pause();
    if (due) await due;
  }
  return { rows, mapping };
}

async function importAccounts(app: App, sheet: Read, choices: AccountsImport): Promise<{ done: AccountsImported; items: ImportItem[] }> {
  const { mapping, createNew = false, updateExisting = false, overwrite } = choices;
  const onFile = await accountsOnFile(app);
  const { coFor, counts } = await makeRowCompanies(app, { mayCreate: createNew, takesPartners: true });
  const outcomes = new Map<string, Outcome>();
  const { rows, unread } = await readRows(app, sheet, mapping);
  let fieldsSet = 0;
  for (const fields of rows) {
    const near = accountOf(app, onFile, fields);
    const id = near?.isNear ? near.id : (await coFor({ ...fields, company: fields['companyName'] ?? '' }))?.id;
    const account = accountWith(app.store, id);
    if (!account) continue;
    const isMade = counts.companyIds.has(account.id);
    if (!outcomes.has(account.id)) outcomes.set(account.id, isMade ? 'created' : 'duplicate');
    const changes = isMade || updateExisting ? changesTo(account, fields, overwrite) : {};
    if (!Object.keys(changes).length) continue;
    await app.store.patch(account.type, account.id, changes, { reason: 'import', onlyChanges: true });
    fieldsSet += Object.keys(changes).length;
    if (!isMade) outcomes.set(account.id, 'updated');
  }
  const items = Array.from(outcomes, ([id, outcome]): ImportItem => {
    const { type: entityType = 'company', name = '' } = accountWith(app.store, id) ?? {};
    const about = { entityType, name, outcome };
    return outcome === 'duplicate' ? { ...about, matchedId: id, matchedName: about.name } : { ...about, id };
  });
  return { done: { created: counts.companiesCreated, updated: summaryOf(items).updated, fieldsSet, ...(unread && { unread }) }, items };
}

/** Fields of the sheet's own are columns of the companies' list from now on. */
async function addColumns({ use }: App, mapping: Fields): Promise<void> {
  const registry = use(columns).loadCustomColumnRegistry();
  const added = Object.values(mapping).filter((key) => key.startsWith('x_') && !registry.companyColumns.includes(key));
  if (added.length) await use(columns).saveCustomColumnRegistry({ companyColumns: [...registry.companyColumns, ...new Set(added)] });
}

const flag = z.boolean().optional();

export const answerAccounts: Answered[] = [
  answer(accountsPreview, { id: z.string(), sheet: z.string().optional() }, async ({ id, sheet: asked }, app) => {
    const sheet = await readSheet(app, id, asked);
    if (sheet instanceof Reply) return sheet;
    const { rows } = await preview(app, sheet);
    const count = (status: PreviewRow['status']): number => rows.filter((row) => row.status === status).length;
    const counts = { known: count('known') + count('near'), nearMatched: count('near'), new: count('new') };
    return {
      ok: true,
      sheet: sheet.sheet,
      sheets: sheet.sheets,
      columns: _accKeysFor(sheet.headers).map((key, at) => ({ header: sheet.headers[at]!, ...key })),
      rows,
      counts,
    };
  }),
  answer(
    accountsImport,
    {
      id: z.string(),
      sheet: z.number().optional(),
      mapping: z.record(z.string(), z.string()),
      createNew: flag,
      updateExisting: flag,
      overwrite: flag,
    },
    async (choices, app) => {
      const sheet = await readSheet(app, choices.id, choices.sheet);
      if (sheet instanceof Reply) return sheet;
      const { done, items } = await importAccounts(app, sheet, choices);
      await addColumns(app, choices.mapping);
      const name = nameOf(app.store.get('document', choices.id) ?? {});
      const about = { kind: 'upload', source: name, label: name, entityType: 'company' };
      await app.use(importLog)._recordImportLog({ ...about, summary: summaryOf(items), items });
      return { ok: true, ...done };
    },
  ),
];
