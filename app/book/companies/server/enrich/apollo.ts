import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { domOf } from '#core/shared/domain.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Company } from '../../shared/company.ts';
import type { Filled } from '../../shared/enrich.ts';

const patienceMs = 30_000;

interface Organization {
  name?: string;
  industry?: string;
  estimated_num_employees?: unknown;
  annual_revenue?: unknown;
  short_description?: string;
  city?: string;
  state?: string;
  country?: string;
  linkedin_url?: string;
  website_url?: string;
}

/** Asks Apollo with the user's own key. A refusal carries the status of Apollo's answer. */
export async function _apolloCall(
  app: App,
  path: string,
  query: { [name: string]: string },
): Promise<{ ok: true; data: object } | Refused> {
  const config = app.loadConfig();
  if (!config.apolloApiKey) return { ok: false, error: 'No Apollo API key is set yet. Add yours in Settings, under Integrations.' };
  try {
    const reply = await app.fetch(
      'Looking a company up in Apollo',
      `${address(config, 'apolloUrl')}${path}?${new URLSearchParams(query)}`,
      {
        headers: { 'x-api-key': config.apolloApiKey, accept: 'application/json' },
        signal: AbortSignal.timeout(patienceMs),
      },
    );
    if (!reply.ok) return { ok: false, error: `Apollo answered ${reply.status}` };
    return { ok: true, data: (await reply.json()) as object };
  } catch (error) {
    return { ok: false, error: `Apollo could not be reached: ${error instanceof Error ? error.message : error}` };
  }
}

/** The digits of a figure, however it is written; nothing for none or zero. */
function whole(value: unknown): number | undefined {
  const digits = Number(String(value ?? '').replace(/\D/g, ''));
  return digits > 0 ? digits : undefined;
}

function fieldsOf(found: Organization): Filled {
  const fields = {
    companyIndustry: found.industry?.trim(),
    companyEmployees: whole(found.estimated_num_employees),
    companyRevenue: whole(typeof found.annual_revenue === 'number' ? Math.trunc(found.annual_revenue) : found.annual_revenue),
    companyDescription: found.short_description?.trim(),
    companyCity: found.city?.trim(),
    companyState: found.state?.trim(),
    companyCountry: found.country?.trim(),
    companyLinkedinUrl: found.linkedin_url?.trim(),
    companyUrl: found.website_url?.trim(),
  };
  return Object.fromEntries(Object.entries(fields).filter((entry): entry is [string, string | number] => Boolean(entry[1])));
}

export type Match = { ok: true; matched: boolean; fields: Filled; orgName?: string };

/** What Apollo knows of a company, found by its website, else by its name. */
export async function matchCompany(app: App, company: Company): Promise<Match | Refused> {
  const domain = domOf(company.companyUrl || company.url);
  const name = company.companyName || company.name || '';
  if (!domain && !name) return { ok: false, error: 'no domain or name' };
  const answer = await _apolloCall(app, '/organizations/enrich', domain ? { domain } : { name });
  if (!answer.ok) return answer;
  const { organization } = answer.data as { organization?: Organization | null };
  return organization
    ? { ok: true, matched: true, fields: fieldsOf(organization), orgName: organization.name || domain }
    : { ok: true, matched: false, fields: {} };
}
