import type { App } from '#core/server/app.ts';
import type { Store, Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { _customerWantOn, isActive, statusOf, type CustomerStatus } from '#book/record-page/shared/customer.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { InboxGroup } from '#mail/mailbox/shared/config.ts';

export interface Customers {
  /** Whether a company is a customer, and what says so. */
  statusOf(company: Company): Promise<CustomerStatus>;
  /** The ids of all customers, by the same rule. */
  ids(): Promise<Set<string>>;
  /** Sets the one customer flag from a word that the assistant gave; `msg` is for it to pass on. */
  _aiSetAccountType(company: { id: string }, value: unknown): Promise<{ ok: true; on: boolean; msg: string } | { ok: false; msg: string }>;
  /** Puts a customer into the inbox's Customers group, and takes one out that is none any more. Never fails. */
  _customerBucketSync(companyId: string, isCustomer?: boolean): Promise<void>;
  /** Takes out of the Customers group whoever is no customer any more by the mere passing of days, and partners. */
  leaveWithContracts(): Promise<void>;
  noteWrite(write: Write): Promise<void>;
}

/** Older fields that said the same as `customerOverride`. */
export function _stripDeadCustomerKeys(company: object): void {
  for (const key of ['isCustomer', 'customer', 'accountType']) delete (company as AnyRecord)[key];
}

const contracts = tableName('contract');
const nameOn = (contract: object): string => firstText(contract, 'account', 'company').toLowerCase();

/** The contracts that name a company by its id or its name, or are linked to it. */
async function contractsOf(store: Store, company: Company): Promise<AnyRecord[]> {
  const linked = new Set(store.getLinked(company.id));
  const name = firstText(company, 'name', 'companyName').toLowerCase();
  const found: AnyRecord[] = [];
  await eachInSteps(await store.findLiteSoon(contracts, ['companyId', 'account', 'company', 'status', 'endDate']), (row) => {
    if (row.companyId === company.id || linked.has(row.id) || (name && nameOn(row) === name)) found.push(row);
  });
  return found;
}

async function customerIds({ store, now }: App): Promise<Set<string>> {
  const today = localDay(new Date(now()));
  const underContract = new Set<unknown>();
  await eachInSteps(await store.findLiteSoon(contracts, ['companyId', 'account', 'company', 'status', 'endDate']), (row) => {
    if (isActive(row, today)) for (const key of [row.companyId, nameOn(row), ...store.getLinked(row.id)]) if (key) underContract.add(key);
  });
  const ids = new Set<string>();
  await eachInSteps(await store.findLiteSoon('company', ['name', 'companyName', 'customerOverride', 'ownedProducts']), (row) => {
    const owns = Boolean(row.ownedProducts) && row.ownedProducts !== '[]';
    // Nothing is known of most companies that could make them customers.
    if (!owns && !row.customerOverride && !underContract.size) return;
    const ownedProducts: unknown = owns ? store.get('company', row.id)?.ownedProducts : [];
    const { override, auto } = statusOf({ ...row, ownedProducts }, [], today);
    const hasContract = underContract.has(row.id) || underContract.has(firstText(row, 'name', 'companyName').toLowerCase());
    if (override ? override === 'on' : auto || hasContract) ids.add(row.id);
  });
  return ids;
}

/** The one that the app made stays it under any name that the user gives it. */
function customersGroup({ inboxGroups = [] }: Config): InboxGroup | undefined {
  return inboxGroups.find(({ name }) => /^customers?$/i.test(name.trim())) ?? inboxGroups.find(({ auto }) => auto === 'customer');
}

const contractsSettleMs = 1000;

export function makeCustomers(app: App): Customers {
  const { store } = app;
  const status = async (company: Company): Promise<CustomerStatus> =>
    statusOf({ ...company }, await contractsOf(store, company), localDay(new Date(app.now())));

  async function madeGroup(): Promise<InboxGroup | undefined> {
    const made = { id: newId('grp-'), name: 'Customers', kind: 'entity', createdAt: new Date(app.now()).toISOString(), auto: 'customer' };
    return customersGroup(await app.saveConfig((now) => (customersGroup(now) ? {} : { inboxGroups: [...(now.inboxGroups ?? []), made] })));
  }

  async function moveGroup(companyId: string, given: boolean | undefined): Promise<void> {
    const asked = store.get('company', companyId);
    if (!asked) return;
    const isCustomer = given ?? _customerWantOn(asked.customerOverride) ?? (await status(asked)).isCustomer;
    const group = customersGroup(app.loadConfig()) ?? (isCustomer ? await madeGroup() : undefined);
    const company = store.get('company', companyId);
    if (!group || !company) return;
    const isInside = company.inboxGroup === group.id;
    const isPutThere = isInside && Boolean(company.customerBucketAuto);
    if (isCustomer ? isPutThere || (company.inboxGroup && !isInside) : !isPutThere) return;
    await store.patch(
      'company',
      companyId,
      { inboxGroup: isCustomer ? group.id : '', customerBucketAuto: isCustomer },
      { actor: 'system' },
    );
  }
  /** One after the other: of two quick changes of the flag the later counts. */
  let moving: Promise<void> = Promise.resolve();
  function _customerBucketSync(companyId: string, isCustomer?: boolean): Promise<void> {
    const failed = (error: Error): void => app.log(`[mail] the Customers group was left as it is: ${error.message}`);
    return (moving = moving.then(pause).then(() => moveGroup(companyId, isCustomer).catch(failed)));
  }

  /** Contracts come in bulk, and get their links a moment after they are written. */
  const writtenContracts: AnyRecord[] = [];
  async function followContracts(): Promise<void> {
    const written = writtenContracts.splice(0);
    const index = written.some(nameOn) ? await app.use(companies).index() : undefined;
    const ids = new Set<string>();
    await eachInSteps(written, (contract) => {
      for (const id of [firstText(contract, 'companyId'), index?.named(nameOn(contract)), ...store.getLinked(contract.id)])
        if (id) ids.add(id);
    });
    for (const id of ids) await _customerBucketSync(id);
  }

  return {
    statusOf: status,
    ids: () => customerIds(app),
    _customerBucketSync,
    async _aiSetAccountType({ id }, value) {
      const on = _customerWantOn(value);
      const company = store.get('company', id);
      if (on === undefined) {
        const msg = `The customer flag is either "customer" or "prospect" (yes/no works too) — "${String(value)}" is neither, so nothing was changed.`;
        return { ok: false, msg };
      }
      if (!company) return { ok: false, msg: 'That company is not on file.' };
      const customerOverride = on ? 'on' : 'off';
      const already = company.customerOverride?.toLowerCase() === customerOverride ? ' (It was already set that way — no change.)' : '';
      _stripDeadCustomerKeys(company);
      await store.put('company', { ...company, customerOverride });
      await _customerBucketSync(id, on);
      const msg = `✓ ${firstText(company, 'name', 'companyName', 'id')} is now a ${on ? 'CUSTOMER' : 'PROSPECT'}.${already} This is the one customer flag: accountType, isCustomer and customer all read from it, so set any one of them, never two.`;
      return { ok: true, on, msg };
    },
    async leaveWithContracts() {
      const grouped: string[] = [];
      await store.eachLite(
        'company',
        ['customerBucketAuto'],
        ({ id, customerBucketAuto }) => void (customerBucketAuto && grouped.push(id)),
      );
      const stay = grouped.length ? await customerIds(app) : new Set();
      for (const id of grouped) if (!stay.has(id)) await _customerBucketSync(id);
      // Partners that were customers once are none now.
      const none = { inboxGroup: '', customerBucketAuto: undefined, customerOverride: undefined };
      for (const { id, customerBucketAuto } of await store.findLiteSoon('partner', ['customerBucketAuto']))
        if (customerBucketAuto) await store.patch('partner', id, none, { actor: 'system' });
    },
    async noteWrite({ action, table, record, previous }) {
      if (table === contracts) {
        if (!writtenContracts.length) app.after('the Customers group', contractsSettleMs, followContracts);
        writtenContracts.push(record, ...(previous ? [previous] : []));
      } else if (table === 'company' && action !== 'delete') {
        const decisive = (company?: AnyRecord): string =>
          JSON.stringify([company?.['customerOverride'] || '', company?.['ownedProducts'] ?? []]);
        if (decisive(record) !== decisive(previous)) await _customerBucketSync(record.id);
      }
    },
  };
}

/** A company that the user moves to another group, or into this one, is the user's to move from then on. */
export function dropAutoMark(company: AnyRecord, previous: AnyRecord | undefined): void {
  if (previous?.['customerBucketAuto'] && company['inboxGroup'] !== previous['inboxGroup']) company['customerBucketAuto'] = false;
}
