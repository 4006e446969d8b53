/** Once a week, proposes as a target list new companies that are like the user's best accounts. */
import { companies as allCompanies } from '#book/companies/server/door.ts';
import { counted } from '#core/shared/counted.ts';
import { domOf } from '#core/shared/domain.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { askForTargets, saveTargetList, searchTargets, type TargetRun } from '#day/walkthroughs/shared/target-list.ts';
import { dayFrom, isoWeek, isoWeekday } from '../../shared/days.ts';
import type { FoundCompany } from '../../shared/proposal.ts';
import type { Job, JobContext } from '../door.ts';

const kind = 'qvl.icp';
export const PER_WEEK = 15;

interface Criteria {
  keywords: string[];
  locations: string[];
  minEmployees?: number | undefined;
  maxEmployees?: number | undefined;
}

export async function best({ rows }: Pick<JobContext, 'rows'>): Promise<{ ids: string[]; basis: string }> {
  const deals = await rows('opportunity', ['companyId', 'stage', 'status']);
  const won = new Set(
    deals.filter((deal) => /closed\s*won|^won$/i.test(firstText(deal, 'stage', 'status'))).map(({ companyId }) => companyId),
  );
  const companies = await rows('company', ['customerOverride', 'icpGrade']);
  const proven = companies.filter(({ id, customerOverride }) => won.has(id) || /^on$/i.test(text(customerOverride)));
  const fits =
    proven.length < 3 ? companies.filter((company) => /^A/i.test(text(company.icpGrade)) && !proven.includes(company)).slice(0, 20) : [];
  return {
    ids: [...proven, ...fits].slice(0, 40).map(({ id }) => id),
    basis: proven.length < 3 ? 'won, customer, or A-grade fit' : 'won or customer',
  };
}

function profile(company: object): string {
  const place = [firstText(company, 'companyCity', 'city'), firstText(company, 'companyState', 'state')].filter(Boolean).join(', ');
  const size = firstText(company, 'companyEmployees', 'employees', 'Employee Range');
  return [firstText(company, 'companyName', 'name'), firstText(company, 'companyIndustry', 'industry'), size, place]
    .filter(Boolean)
    .join(' | ');
}

const system = `You are given a seller's best accounts, one a line as name | industry | employees | place. Write the criteria of a search for more companies like them.
Answer with one JSON object: {"keywords": two to five short phrases for what such companies do, "locations": the places they share, when they do, "minEmployees", "maxEmployees"}.`;

async function criteriaFor(ctx: JobContext, ids: readonly string[]): Promise<Criteria> {
  const target = firstText(Object(Reflect.get(ctx.app.loadConfig(), 'aiPersona')), 'targetCustomer');
  const prompt = [
    target && `The seller's target customer: ${target}\n`,
    ...ids.map((id) => profile(ctx.app.store.get('company', id) ?? {})),
  ].join('\n');
  const read = (await ctx.json({ task: 'extract', system, prompt })) ?? {};
  const [keywords = [], locations = []] = ['keywords', 'locations'].map((key) => [read[key]].flat().map(text).filter(Boolean));
  if (!keywords.length) throw new Error('the AI wrote no search criteria');
  return {
    keywords,
    locations,
    minEmployees: Number(read['minEmployees']) || undefined,
    maxEmployees: Number(read['maxEmployees']) || undefined,
  };
}

async function newCompanies({ app, queue, spend }: JobContext, criteria: Criteria): Promise<FoundCompany[]> {
  const asked = { ...criteria, want: 3 * PER_WEEK };
  // The provider's search refuses where none is connected.
  const { companies } = await queue.self(searchTargets, asked).catch(() => {
    spend();
    return queue.self(askForTargets, { ...asked, size: [criteria.minEmployees, criteria.maxEmployees].filter(Boolean).join('-') });
  });
  const keyOf = ({ domain, name }: FoundCompany): string => domOf(domain) || comparable(name);
  const earlier = await app.store.find('automation_pending', { entityId: '', kind });
  const taken = new Set(earlier.flatMap((row) => (Reflect.get(row, 'preview')?.companies ?? []) as FoundCompany[]).map(keyOf));
  const [names, accounts] = await Promise.all([app.use(nameIndex)(), app.use(allCompanies).index()]);
  const isOnFile = ({ existingId, domain, name }: FoundCompany): boolean =>
    Boolean(existingId || (domain && accounts.at(domain))) || names.mentionedIn(name).some((one) => one.text === name);
  return companies.filter((one) => !isOnFile(one) && !taken.has(keyOf(one)) && taken.add(keyOf(one))).slice(0, PER_WEEK);
}

export const icpFinder: Job = {
  name: 'icp_finder',
  kind,
  async *propose(ctx) {
    const stamp = `icp:${isoWeek(ctx.now)}`;
    if (await ctx.queue.seen(stamp)) return;
    const { ids, basis } = await best(ctx);
    ctx.looked(ids.length, counted(ids.length, 'best account'));
    if (!ids.length) return;
    const criteria = await criteriaFor(ctx, ids);
    const companies = await newCompanies(ctx, criteria);
    const listName = `ICP finds · week of ${nearDay(dayFrom(ctx.now, 1 - isoWeekday(ctx.now)))}`;
    yield {
      kind,
      stamp,
      who: listName,
      title: `Save ${counted(companies.length, 'company', 'companies')} like your best accounts as a target list`,
      why: [
        `Modelled on ${counted(ids.length, 'account')} (${basis})`,
        `Searched for: ${criteria.keywords.join(', ')}`,
        'No people are looked up, so no credits are spent on them',
      ],
      preview: { kind: 'companies', companies },
      action: { type: 'icp_list', listName, criteria, companies },
      ...(!companies.length && { status: 'noted' }),
    };
  },

  actionType: 'icp_list',
  async execute(action, _, { self }) {
    const { keywords = [] } = Object(action['criteria']) as Partial<Criteria>;
    const description = `Found by Quorvel agents: companies like your best accounts (${keywords.join(', ')})`;
    const listName = firstText(action, 'listName') || 'ICP finds';
    const companies = action['companies'] as TargetRun['companies'];
    const { listId, companyIds, parts } = await self(saveTargetList, { listName, description, companies });
    const said = (some: typeof parts): string => some.map((part) => part.text).join(' ');
    if (!listId) throw new Error(said(parts.filter(({ ok }) => !ok)) || 'the list was not saved');
    return {
      ok: true,
      note: said(parts.filter(({ key }) => key === 'companies' || key === 'list')) || 'list saved',
      count: companyIds.length,
      listId,
    };
  },
};
