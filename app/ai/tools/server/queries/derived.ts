import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { _oppOutcome, isOpen } from '#book/deals/shared/stages.ts';
import { accountIdOf, accountWith } from '#book/companies/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { customers } from '#mail/filing/server/door.ts';
import { measures } from '#insight/reports/server/door.ts';

/** Fields that are stored nowhere. Each kind is worked out in one pass over its table, for any number of records. */
interface Derivation {
  gives: readonly string[];
  /** The stored fields that it works from. */
  reads?: readonly string[];
  add(app: App, records: readonly AnyRecord[]): Promise<void>;
}

const yesNo = (holds: boolean): string => (holds ? 'yes' : 'no');

async function countByCompany(
  app: App,
  type: Table,
  counts: (row: { stage?: string }) => boolean = () => true,
): Promise<Map<unknown, number>> {
  const found = new Map<unknown, number>();
  await eachInSteps(await app.store.findLiteSoon(type, type === 'opportunity' ? ['companyId', 'stage'] : ['companyId']), (row) => {
    if (counts({ stage: String(row.stage ?? '') })) found.set(row.companyId, (found.get(row.companyId) ?? 0) + 1);
  });
  return found;
}

const people: Derivation = {
  gives: ['contactCount', 'contactsCount'],
  async add(app, companies) {
    const counts = await countByCompany(app, 'contact');
    await eachInSteps(companies, (company) => void (company['contactCount'] = company['contactsCount'] = counts.get(company.id) ?? 0));
  },
};

const deals: Derivation = {
  gives: ['opportunities', 'openOpportunities', 'hasOpportunities', 'hasOpenOpportunity'],
  async add(app, companies) {
    const [all, open] = [await countByCompany(app, 'opportunity'), await countByCompany(app, 'opportunity', isOpen)];
    await eachInSteps(companies, (company) => {
      const [opportunities, openOpportunities] = [all.get(company.id) ?? 0, open.get(company.id) ?? 0];
      Object.assign(company, {
        opportunities,
        openOpportunities,
        hasOpportunities: yesNo(opportunities > 0),
        hasOpenOpportunity: yesNo(openOpportunities > 0),
      });
    });
  },
};

/** Words of other systems that say no more than the stage, and may be older. */
export const plainStatus: RegExp = /^(?:open|active|(?:closed[ -]*)?(?:won|lost)|closed)?$/i;

/** Which deals are open is the question that is asked most, and no stage says so. A status of the user's own stays beside it: "On hold (open)". */
const standing: Derivation = {
  gives: ['status'],
  reads: ['stage', 'status'],
  async add(_, all) {
    await eachInSteps(all, (deal) => {
      const [own, outcome] = [firstText(deal, 'status'), _oppOutcome({ stage: String(deal['stage'] ?? '') })];
      const now = outcome ? `closed ${outcome}` : 'open';
      deal['status'] = plainStatus.test(own) ? now : `${own} (${now})`;
    });
  },
};

const customerFlag: Derivation = {
  gives: ['isCustomer', 'accountType', 'customer'],
  async add(app, companies) {
    const ids = await app.use(customers).ids();
    await eachInSteps(companies, (company) => {
      const isCustomer = ids.has(company.id);
      Object.assign(company, {
        isCustomer: yesNo(isCustomer),
        customer: yesNo(isCustomer),
        accountType: isCustomer ? 'customer' : 'prospect',
      });
    });
  },
};

function mailCounts(type: 'company' | 'contact'): Derivation {
  const gives = ['emailsSent', 'repliesReceived', 'callsBooked', 'emailOpens', 'emailClicks', 'lastEmailed'];
  return {
    gives,
    reads: ['lastEmailed'],
    async add(app, records) {
      const byId = new Map<string, AnyRecord>();
      await eachInSteps(await app.use(measures).all(type), (row) => byId.set(row.id, row));
      await eachInSteps(records, (record) => {
        const counted = byId.get(record.id);
        for (const field of gives) record[field] = counted?.[field] ?? record[field] ?? (field === 'lastEmailed' ? '' : 0);
      });
    },
  };
}

/** Tasks, meetings, notes and mails know by ids alone whom they are for. */
const whoFor: Derivation = {
  gives: ['company', 'contact'],
  reads: ['companyId', 'partnerId', 'contactId', 'entityType', 'entityId'],
  async add({ store }, records) {
    const named = new Map<string, string>();
    const nameOf = (id: string, read: () => string): string => named.get(id) ?? named.set(id, id && read()).get(id)!;
    await eachInSteps(records, (record) => {
      const personId = firstText(record, 'contactId') || (record['entityType'] === 'contact' ? firstText(record, 'entityId') : '');
      const accountId = accountIdOf(store, { ...record, contactId: personId });
      record['company'] = nameOf(accountId, () => accountWith(store, accountId)?.name ?? '');
      record['contact'] = nameOf(personId, () => displayName('contact', store.get('contact', personId) ?? {}));
    });
  },
};

/** What every company of a list carries, asked for or not. */
export const onEveryCompany: readonly string[] = ['contactCount', 'accountType', 'isCustomer', 'opportunities', 'hasOpenOpportunity'];

/** What each record of a list carries, whatever its type. */
export const onEveryRecord: readonly string[] = [...onEveryCompany, ...whoFor.gives];

/** The derivations of a type; with `fields`, only those that give one of them. */
export function derivationsOf(type: string, fields?: readonly string[]): Derivation[] {
  const all =
    type === 'company'
      ? [people, deals, customerFlag, mailCounts(type)]
      : type === 'contact'
        ? [mailCounts(type)]
        : type === 'opportunity'
          ? [standing]
          : ['activity', 'note', 'email'].includes(type)
            ? [whoFor]
            : [];
  return all.filter(({ gives }) => !fields || gives.some((given) => fields.includes(given)));
}
