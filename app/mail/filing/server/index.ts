import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { mailFiling } from '#mail/mailbox/server/door.ts';
import { applyPartnerPlan, partnerPlan } from '../shared/partner-plan.ts';
import { companySides } from '../shared/wall.ts';
import { dropAutoMark, makeCustomers } from './customers.ts';
import { customers, filingRules, wall, type FilingRules } from './door.ts';
import { domainRecords } from '../shared/domain-records.ts';
import { makeRecordsAtDomains, recordsAtDomains } from './domain-records.ts';
import { healStored } from './link-heal.ts';
import {
  _adoptOrphanContactsFor,
  _companyAddrRepairSweep,
  _companyTownSweep,
  _contactNameRepairSweep,
  _orphanAdoptSweep,
  _sentAccountRepairSweep,
  noteTakenOff,
  noteUnlinked,
} from './repairs.ts';
import { apply, fileDomain, keepDomain, planForPartners } from './rules.ts';
import { makeWall, sideMarks } from './wall.ts';

/** The first screen stands by then, and the mail index is filled. */
const repairsAfterMs = 30_000;

function makeFilingRules(app: App): FilingRules {
  const filing = app.use(mailFiling);
  return {
    fileDomain: (domain, companyId) => fileDomain(app, domain, companyId),
    partnerDomains: async () => filing.partnerDomains(await app.store.find('partner')),
    aboutFor: async (mail) => filing.aboutFor(mail, await filing._mailCtxCached(app.loadConfig())),
    _adoptOrphanContactsFor: (kind, account) => _adoptOrphanContactsFor(app, kind, account),
  };
}

export const filing: ServerFeature = {
  services: [
    provide(wall, makeWall),
    provide(filingRules, makeFilingRules),
    provide(customers, makeCustomers),
    provide(recordsAtDomains, makeRecordsAtDomains),
  ],
  routes: [
    answer(companySides, {}, async (_, { use }) => ({ ok: true, ...(await use(wall).offWork()) })),
    answer(partnerPlan, {}, async (_, app) => ({ ok: true, ...(await planForPartners(app)) })),
    answer(domainRecords, { domains: z.array(z.string()).max(2000) }, async ({ domains }, { use }) => {
      const recordAt = await use(recordsAtDomains)();
      return { ok: true, records: Object.fromEntries(domains.map((domain) => [domain, recordAt(domain)])) };
    }),
    answer(applyPartnerPlan, {}, async (_, app) => ({ ok: true, ...(await apply(app)) })),
  ],
  tables: { indexed: { company: sideMarks, lead: ['companyId'] } },
  beforeWrite({ table, record, previous }) {
    if (table === 'company') dropAutoMark(record, previous);
    if (table === 'contact') noteTakenOff(record, previous);
  },
  onWrite(write, app) {
    app.use(wall).noteWrite(write);
    return Promise.all([app.use(customers).noteWrite(write), keepDomain(app, write)]);
  },
  onLink: (change, app) => noteUnlinked(app, change),
  start(app) {
    app.after('the repair of names', repairsAfterMs, () => _contactNameRepairSweep(app));
    app.after('the repair of addresses', repairsAfterMs, () => _companyAddrRepairSweep(app));
    app.after('the towns in addresses', repairsAfterMs, () => _companyTownSweep(app));
    app.after('the accounts of sent mail', repairsAfterMs, () => _sentAccountRepairSweep(app));
    app.after('the homes of contacts', repairsAfterMs, () => _orphanAdoptSweep(app));
    const leave = (): Promise<void> => app.use(customers).leaveWithContracts();
    app.after('customers whose contracts ran out', repairsAfterMs, leave);
    app.every('customers whose contracts ran out', 12 * 3_600_000, leave);
    app.after('the repair of links', repairsAfterMs, () => healStored(app));
  },
};
