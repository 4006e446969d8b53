/** The one-way pull of the Salesforce card: each field lands where the user's map says. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { type Account, accountWith, partnerIndex, worksAt } from '#book/companies/server/door.ts';
import { stageLabel, stageOf } from '#book/crm-sync/shared/plan.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { crmSignIns } from '#mail/mailbox/server/door.ts';
import { importLog } from '../door.ts';
import { standFor, stayingId } from '../merged-ids.ts';
import { finderFor } from './on-file.ts';
import {
  _sfMapFor,
  salesforceFields,
  salesforceObjects,
  salesforcePull,
  salesforceStatus,
  type Pulled,
  type SalesforceObject,
} from '../../shared/salesforce-fields.ts';

type Row = Record<string, unknown>;

const api = '/services/data/v59.0';
const kinds = {
  account: { name: 'Account', type: tableName('company'), prefix: 'Comp-' },
  contact: { name: 'Contact', type: tableName('contact'), prefix: 'Cont-' },
  opportunity: { name: 'Opportunity', type: tableName('opportunity'), prefix: 'Op-' },
};

/** Whether a pull is under way: two at once would each make the same records. */
export const salesforcePulling: Service<{ isUnderWay: boolean }> = service('the Salesforce pull');

/** The account of the book that a Salesforce account became or was found to be: a company, or a partner. */
async function accountFrom({ store }: App, sfId: unknown): Promise<Account | undefined> {
  for (const type of ['company', 'partner'].map(tableName)) {
    const [found] = sfId ? await store.find(type, { sfId: stayingId(store, 'sfId', type, String(sfId)) }) : [];
    if (found) return accountWith(store, found.id);
  }
  return undefined;
}

/**
 * Finds the partner that a Salesforce account is, also one that was a company when it came. By its name or site it is only
 * one that no company is, and that no other Salesforce account became.
 */
async function partnerFinder(app: App): Promise<(sfId: string, values: Row, isCompany: boolean) => Promise<Account | undefined>> {
  const partners = await partnerIndex(app.store);
  return async (sfId, { companyName, companyUrl }, isCompany) => {
    const before = await accountFrom(app, sfId);
    if (before || isCompany) return before;
    const named = accountWith(app.store, partners.named(String(companyName ?? '')) ?? partners.at(String(companyUrl ?? '')));
    return named && 'sfId' in named.record ? undefined : named;
  };
}

/** What Salesforce last said of a record, by field: a few letters tell whether it says something else now. Empty values have none. */
type Marks = { readonly [field: string]: string };
function marksOf(values: Row): Marks {
  const filled = Object.entries(values).filter(([, value]) => value !== '' && value !== null && value !== undefined);
  const markOf = (value: unknown): string => createHash('sha256').update(String(value)).digest('base64url').slice(0, 8);
  return Object.fromEntries(filled.map(([field, value]) => [field, markOf(value)]));
}

/** Some end their deals in stages of their own, such as "Signed". */
function stageIn({ IsClosed, IsWon }: Row, stage: unknown): string {
  return stageOf(stageLabel(String(stage ?? ''), IsClosed === true && (IsWon === true ? 'won' : 'lost')));
}

/** A deal with a partner names it as such, and has no account by that. */
function belongsTo(account: Account, key: SalesforceObject): Row {
  const { company, ...partner } = worksAt(account);
  return account.type === 'partner' && key === 'opportunity' ? partner : { company, ...partner };
}

/** When a deal began there: only of deals is it asked for. */
function beganWith({ CreatedDate }: Row): { startedAt?: string } {
  const startedAt = CreatedDate ? new Date(String(CreatedDate)).toJSON() : null;
  return startedAt ? { startedAt } : {};
}

async function pull(app: App, key: SalesforceObject, full: boolean): Promise<Pulled> {
  const { store } = app;
  const { name, type, prefix } = kinds[key];
  const pulled: Pulled = { created: 0, updated: 0, errors: [] };
  // The names go into the query as they are.
  const map = _sfMapFor(app.loadConfig(), key).filter(({ sf, zv }) => /^\w+$/.test(sf) && zv !== 'id');
  const find = await finderFor(app, key);
  const partnerOf = key === 'account' ? await partnerFinder(app) : undefined;
  /** Rows of records that were merged into others here. */
  const merged: Row[] = [];
  const listed = new Set<string>();
  let changedUpTo = (!full && app.loadConfig().sfLastPull?.[key]?.changedUpTo) || '';

  async function take(row: Row): Promise<void> {
    const sfId = String(row['Id']);
    // The record that stays has a row of its own.
    if (stayingId(store, 'sfId', type, sfId) !== sfId) return void merged.push(row);
    const values: Row = Object.fromEntries(map.map(({ sf, zv }) => [zv, zv === 'stage' ? stageIn(row, row[sf]) : (row[sf] ?? '')]));
    const account = await accountFrom(app, row['AccountId']);
    const [known] = await store.find(type, { sfId });
    const matched = known ? null : store.get(type, (await find(values, account)) ?? '');
    const partner = known ? undefined : await partnerOf?.(sfId, values, Boolean(matched));
    // The fields are those of companies: a partner stays as it is, and its people are found by it.
    if (partner) return void (await store.patch(tableName('partner'), partner.id, { sfId }, { actor: 'import', onlyChanges: true }));
    const record = matched?.['sfId'] ? null : (store.get(type, known?.id ?? matched?.id ?? '') as AnyRecord | null);
    const told = marksOf({ ...values, ...(account && { AccountId: row['AccountId'] }) });
    // A colleague who pulls from there too has brought what it said so far, and what the team changed since.
    const before = (record?.['_sfTold'] ?? (known && record?.syncedFromInstall ? told : {})) as Marks;
    // What the user changed here since stays until it changes there too; what was never known there empties nothing.
    const isTaken = (field: string): boolean => (told[field] ?? '') !== (before[field] ?? '') || (full && Boolean(told[field]));
    const given = Object.entries(values).filter(([field]) => isTaken(field));
    // Whom Salesforce has, nobody needs to review any more.
    const reviewed = record && isUnderReview(record) && { _pendingConfirm: undefined };
    const belongs = account && isTaken('AccountId') && belongsTo(account, key);
    const change = { ...Object.fromEntries(given), sfId, _sfTold: told, ...belongs, ...reviewed };
    const version = store.tableVersion(type);
    const saving = store.put(
      type,
      { id: newId(prefix, 6), source: 'Salesforce', ...(record ?? beganWith(row)), ...change },
      { actor: 'import', reason: 'from Salesforce', onlyChanges: true },
    );
    const isWritten = store.tableVersion(type) !== version;
    await saving;
    if (isWritten) pulled[record ? 'updated' : 'created'] += 1;
  }

  /** The record that stays may be merged away there later: the news of both come with this row then. */
  async function takeOver(row: Row): Promise<void> {
    const sfId = String(row['Id']);
    const staying = stayingId(store, 'sfId', type, sfId);
    const [known] = staying === sfId ? [] : await store.find(type, { sfId: staying });
    if (!known || !/^\w+$/.test(staying)) return;
    const query = `SELECT Id FROM ${name} WHERE Id = '${staying}'`;
    const { records = [] } = (await app.use(crmSignIns)._sfApi(`${api}/query?q=${encodeURIComponent(query)}`)) as { records?: Row[] };
    if (records.length) return;
    await standFor(store, 'sfId', type, sfId, staying);
    await store.patch(type, known.id, { sfId }, { actor: 'import', reason: 'from Salesforce' });
    await take(row);
  }

  const dates = ['LastModifiedDate', ...(key === 'opportunity' ? ['CreatedDate', 'IsClosed', 'IsWon'] : [])];
  const fields = new Set(['Id', ...dates, ...(key === 'account' ? [] : ['AccountId']), ...map.map(({ sf }) => sf)]);
  const since = changedUpTo && ` WHERE LastModifiedDate >= ${new Date(changedUpTo).toISOString()}`;
  try {
    for (
      let next: string | undefined = `${api}/query?q=${encodeURIComponent(`SELECT ${[...fields].join(', ')} FROM ${name}${since}`)}`;
      next;
    ) {
      const page = (await app.use(crmSignIns)._sfApi(next)) as { records?: Row[]; nextRecordsUrl?: string };
      for (const row of page.records ?? []) {
        await pause();
        await take(row).catch((error: unknown) => pulled.errors.length < 20 && pulled.errors.push(reasonOf(error)));
        const changed = new Date(String(row['LastModifiedDate'])).toJSON() ?? '';
        if (changed > changedUpTo) changedUpTo = changed;
      }
      for (const { Id } of page.records ?? []) listed.add(String(Id));
      next = page.nextRecordsUrl?.startsWith('/') ? page.nextRecordsUrl : undefined;
    }
    for (const row of merged) {
      const isListed = listed.has(stayingId(store, 'sfId', type, String(row['Id'])));
      if (!isListed) await takeOver(row).catch((error: unknown) => pulled.errors.length < 20 && pulled.errors.push(reasonOf(error)));
    }
  } catch (error) {
    pulled.errors.unshift(reasonOf(error));
  }
  const done = { at: new Date(app.now()).toISOString(), changedUpTo };
  if (!pulled.errors.length) await app.saveConfig(({ sfLastPull }) => ({ sfLastPull: { ...sfLastPull, [key]: done } }));
  return pulled;
}

/** A pull that brought nothing new is no import. */
async function noteInHistory({ use }: App, pulled: readonly Pulled[]): Promise<void> {
  const [created, updated, failed] = [
    pulled.reduce((sum, one) => sum + one.created, 0),
    pulled.reduce((sum, one) => sum + one.updated, 0),
    pulled.reduce((sum, one) => sum + one.errors.length, 0),
  ] as const;
  const total = created + updated + failed;
  const entry = { kind: 'Salesforce', source: 'Salesforce', label: 'Salesforce import' };
  if (total) await use(importLog)._recordImportLog({ ...entry, summary: { created, updated, failed, total } });
}

/** Asked for once, and kept with the sign-in. */
async function usernameOf(app: App): Promise<string> {
  const { username: known, refreshToken } = app.loadConfig().sfOAuth ?? {};
  if (known || !refreshToken) return known ?? '';
  const user = (await app
    .use(crmSignIns)
    ._sfApi('/services/oauth2/userinfo')
    .catch(() => ({}))) as { preferred_username?: string };
  const username = user.preferred_username ?? '';
  if (username)
    await app.saveConfig(({ sfOAuth }) => (sfOAuth?.refreshToken === refreshToken ? { sfOAuth: { ...sfOAuth, username } } : {}));
  return username;
}

const object = z.enum(['account', 'contact', 'opportunity']);

export const answerSalesforce: Answered[] = [
  answer(salesforceStatus, {}, async (_, app) => {
    const { sfOAuth, sfClientId, sfLastPull = {} } = app.loadConfig();
    const lastSync = Object.fromEntries(Object.entries(sfLastPull).map(([key, { at }]) => [key, at]));
    return {
      ok: true,
      connected: Boolean(sfOAuth?.refreshToken),
      username: await usernameOf(app),
      hasClient: Boolean(sfClientId),
      lastSync,
    };
  }),
  answer(salesforcePull, { objects: z.array(object), full: z.boolean().optional() }, async ({ objects: wanted, full = false }, app) => {
    const pulling = app.use(salesforcePulling);
    if (!app.loadConfig().sfOAuth?.refreshToken) return refuse(409, 'Salesforce is not connected');
    if (pulling.isUnderWay) return refuse(409, 'A pull from Salesforce is under way already.');
    pulling.isUnderWay = true;
    try {
      const objects: Partial<Record<SalesforceObject, Pulled>> = {};
      for (const key of salesforceObjects.filter((one) => wanted.includes(one))) objects[key] = await pull(app, key, full);
      await noteInHistory(app, Object.values(objects));
      return { ok: true, objects };
    } finally {
      pulling.isUnderWay = false;
    }
  }),
  answer(salesforceFields, { object }, async ({ object }, app) => {
    try {
      const { fields = [] } = (await app.use(crmSignIns)._sfApi(`${api}/sobjects/${kinds[object].name}/describe`)) as {
        fields?: { name: string; label?: string; type: string }[];
      };
      return {
        ok: true,
        fields: fields
          .filter(({ type }) => !/^(?:id|address|location|base64)$/.test(type))
          .map(({ name, label }) => ({ name, label: label || name })),
      };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }),
];
