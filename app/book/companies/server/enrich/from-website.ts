import { z } from 'zod';
import { assistant } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Refused } from '#core/shared/route.ts';
import { notes } from '#book/notes/server/door.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { enrichCompany, type Filled } from '../../shared/enrich.ts';
import { companyPages, enrichment } from '../door.ts';
import { filledLine, fillEmpty } from './fill-empty.ts';
import { gone } from './from-apollo.ts';

const longestPage = 20_000;
const asked = [
  'companyIndustry',
  'companyDescription',
  'companyPhone',
  'companyAddress',
  'companyCity',
  'companyState',
  'companyZip',
  'companyCountry',
  'companyEmployees',
  'companyLinkedinUrl',
];

function task(name: string, site: string, page: string): string {
  const source = page
    ? `Use only what the text of its website says:\n\n${page}`
    : 'Its website could not be read: use what is commonly known of it, and nothing that you are unsure of.';
  return `Fill in what a seller wants to know of the company ${name || site}${site && ` (${site})`}.
Answer with one JSON object and nothing else, with these keys as far as they are known: ${asked.join(', ')}.
companyDescription is one or two plain sentences, companyEmployees a number.
${source}`;
}

/** How many work there: "about 1,200 employees" is 1200, while `51-200` stays as it is. */
function headcount(said: string | number): string | number {
  const [, least = '', most] = /(\d[\d,]*(?:\.\d+)?(?: ?k\b)?)(?: ?(?:[-–]|to) ?(\d[\d,]*(?: ?k\b)?))?/i.exec(String(said)) ?? [];
  const [from, to] = [readAmount(least) ?? 0, readAmount(most) ?? 0];
  return to ? `${from}-${to}` : from || '';
}

async function read(app: App, name: string, site: string): Promise<{ ok: true; found: Filled; fetched: boolean } | Refused> {
  const page = site ? await app.use(companyPages).grab(/^https?:\/\//i.test(site) ? site : `https://${site}`, longestPage) : '';
  const said = await app
    .use(assistant)
    .answer({ task: 'extract', kind: 'json', tier: 'light', text: task(name, site, page), history: [], context: '' });
  if (!said.ok) return { ok: false, error: said.error };
  const known = answerObject(said.text);
  if (!known) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };
  const found = asked.flatMap((key) => {
    const given = known[key];
    const said = typeof given === 'number' || typeof given === 'string' ? given : '';
    const value = key === 'companyEmployees' ? headcount(said) : said;
    return String(value).trim() ? [[key, value] as const] : [];
  });
  return { ok: true, found: Object.fromEntries(found), fetched: page !== '' };
}

const sent = { companyId: z.string(), name: z.string().optional(), url: z.string().optional(), unasked: z.boolean().optional() };

export const answerEnrich: Answered = answer(enrichCompany, sent, async ({ companyId, name, url, unasked }, app) => {
  const company = app.store.get('company', companyId);
  if (!company) return refuse(404, gone);
  const site = url?.trim() || company.companyUrl || company.url || '';
  const provider = app.use(enrichment).enrichProvider();
  const isKnownThere = unasked && company.source === provider?.label;
  const match = isKnownThere ? undefined : await provider?.enrichCompany({ ...company, ...(site && { companyUrl: site }) });
  const matched = match?.ok && match.matched ? match : undefined;
  const known = await read(app, name || company.companyName || '', site);
  if (!known.ok && !matched) return known;
  const said = known.ok ? known.found : {};
  // A website outranks the provider, and the provider what an AI believes to know.
  const found = known.ok && known.fetched ? { ...matched?.fields, ...said } : { ...said, ...matched?.fields };
  const filled = await fillEmpty(app, companyId, found);
  if (!filled) return refuse(404, gone);
  const fetched = known.ok && known.fetched;
  const sourceOf = (field: string): string =>
    fetched && field in said ? `the website ${site}` : matched && field in matched.fields ? provider!.label : 'the AI’s general knowledge';
  const lines = Object.entries(filled).map(([field, value]) => `${filledLine(field, value)} (from ${sourceOf(field)})`);
  const title = 'Filled in by enrichment';
  if (lines.length) await app.use(notes).addNoteToEntity('company', companyId, { title, text: [title, ...lines].join('\n'), system: true });
  return {
    ok: true,
    filled,
    fetched,
    ...(provider && matched && { apollo: { name: matched.orgName, provider: provider.label } }),
  };
});
