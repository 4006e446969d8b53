// What an about block tells of one party.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _deriveOrg } from '#mail/mailbox/shared/own-mail.ts';
import { accountOf } from '#zones/hub/server/door.ts';
import { mine, readParty, theirs, type Party } from '../shared/party.ts';

const mostExamples = 3;
const nobody: Party = { name: '', tagline: '', blurb: '', site: '', location: '', logo: '', examples: [] };

function partyOf(company: object | null): Party {
  if (!company) return nobody;
  const place = [firstText(company, 'companyCity', 'city'), firstText(company, 'companyState', 'state')].filter(Boolean).join(', ');
  const site = websiteOf({ url: firstText(company, 'companyUrl', 'url', 'website') });
  const logo = firstText(company, 'companyLogo', 'logo');
  return {
    ...nobody,
    name: displayName('company', company),
    tagline: firstText(company, 'companyIndustry', 'industry'),
    blurb: firstText(company, 'companyDescription', 'description'),
    site: site && `https://${site}`,
    location: place || firstText(company, 'location'),
    logo: /^(https:\/\/|data:image\/)/i.test(logo) ? logo : '',
  };
}

/** The seller's company: what the organization's page says, filled up from its record where the book has one. No reader is told their own story. */
async function ownParty(app: App, readerId: string | undefined): Promise<Party> {
  const { orgName, orgDomain } = _deriveOrg(app.loadConfig());
  const index = await app.use(companies).index();
  const filed = partyOf(app.store.get('company', (orgDomain && index.at(orgDomain)) || (orgName && index.onlyNamed(orgName)) || ''));
  const org = app.store.get(tableName('org'), 'org_main') ?? {};
  const told = await app.store.findAny('company', { _customerExample: ['made', 'known'] });
  const examples = told
    .filter(({ id, _customerStory: story }) => story?.headline && id !== readerId)
    .toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''))
    .slice(0, mostExamples)
    .map((account) => ({ companyId: account.id, label: displayName('company', account), ...account._customerStory }));
  return {
    ...filed,
    name: firstText(org, 'name') || orgName || filed.name,
    blurb: firstText(org, 'productInfo') || filed.blurb,
    site: orgDomain ? `https://${orgDomain}` : filed.site,
    examples,
  };
}

export const answerParty: Answered = answer(
  readParty,
  { party: z.string().optional(), entityType: z.string().optional(), entityId: z.string().default('') },
  async ({ party, entityType, entityId }, app) => {
    const account = accountOf(app, { entityType, entityId });
    if (!party || party === mine) return { ok: true, ...(await ownParty(app, account?.id)) };
    const other = party === theirs ? account : (app.store.get('partner', party) ?? app.store.get('company', party));
    return { ok: true, ...partyOf(other) };
  },
);
