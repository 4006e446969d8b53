import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { companies } from '#book/companies/server/door.ts';
import { dealProducts } from '#book/deals/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { typedSum } from '#book/records/shared/field-format.ts';
import { readValue, whyUnread } from '#book/records/shared/typed-field.ts';
import { _proposalHtml, type Party } from '../shared/document.ts';
import * as quote from '../shared/proposal.ts';
import type { ProposalLine, ProposalVersion, TypedLine } from '../shared/proposal.ts';
import { termOf, totalsOf, warningsOf } from '../shared/totals.ts';

/** The quote may have stood open while its deal was merged: then it is one of the deal that stays. */
export function dealOf(store: Store, oppId: string): Opportunity & { proposals: ProposalVersion[] } {
  const deal = store.get('opportunity', oppId) ?? store.get('opportunity', store.get('merged_record', oppId)?.into ?? '');
  if (!deal) throw new Refusal('That deal is not on file.');
  return { ...deal, proposals: Array.isArray(deal.proposals) ? deal.proposals : [] };
}

const within = (value: unknown, least: number, most: number): number => Math.min(most, Math.max(least, Math.trunc(Number(value)) || 0));

/** A line as it is kept. A figure that can't be read is refused, and never priced as nothing. */
function lineOf(typed: Partial<TypedLine>, at: number): ProposalLine {
  const figure = (kind: 'number' | 'currency' | 'percent', given: number | string = ''): number => {
    const read = typeof given === 'number' ? given : readValue('', kind, text(given));
    if (read === undefined) throw new Refusal(`Line ${at + 1}: ${whyUnread(kind, text(given))}`);
    return Number(read);
  };
  const discountPct = figure('percent', typed.discountPct);
  if (discountPct < 0 || discountPct > 100) throw new Refusal(`Line ${at + 1}: a discount lies between 0 and 100%.`);
  const months = within(typed.months, 0, quote.MAX_MONTHS);
  return {
    productId: text(typed.productId),
    name: text(typed.name),
    tier: text(typed.tier),
    unit: text(typed.unit),
    note: text(typed.note),
    qty: figure('number', typed.qty),
    unitPrice: typedSum('unitPrice', typed.unitPrice) ?? figure('currency', typed.unitPrice),
    discountPct,
    year: months ? 0 : within(typed.year, 0, quote.MAX_MONTHS / 12),
    ...(months > 0 && { startMonth: within(typed.startMonth, 1, quote.MAX_MONTHS), months, per: typed.per ?? 'month' }),
  };
}

/** Whom a quote is for. A deal that was captured before its account existed finds it by name; one without a customer is the partner's own. */
export async function _proposalParty({ store, use }: App, { companyId = '', company = '', partnerId = '' }: Opportunity): Promise<Party> {
  const named = async (): Promise<string> => (company && (await use(companies).index()).named(company)) || '';
  const customer = store.get('company', companyId) ?? store.get('company', await named().catch(() => ''));
  const account = customer ?? (company ? null : store.get('partner', partnerId));
  const logo = firstText(account ?? {}, 'logoUrl', 'logo', 'companyLogo');
  const logoIsData = logo.startsWith('data:image/');
  return {
    name: firstText(account ?? {}, 'companyName', 'name') || company,
    logo: logoIsData || /^https:\/\//i.test(logo) ? logo : '',
    logoIsData,
    companyId: account?.id ?? '',
  };
}

export function documentOf(deal: Opportunity, version: ProposalVersion, party: Party): string {
  return _proposalHtml(deal, version.opts, totalsOf(version.lines, version), party);
}

export async function render(app: App, { oppId, lines, opts = {} }: quote.Draft): Promise<quote.Rendered> {
  const deal = dealOf(app.store, oppId);
  const totals = totalsOf(lines.map(lineOf), deal);
  return { ok: true, html: _proposalHtml(deal, opts, totals, await _proposalParty(app, deal)), totals, warnings: warningsOf(totals, deal) };
}

export function sheetOf({ store, use }: App, oppId: string, wanted?: number): quote.Sheet {
  const deal = dealOf(store, oppId);
  const own = new Set(
    use(dealProducts)
      ._oppProducts(deal)
      .map(({ id }) => id),
  );
  const catalog = store
    .getAll('product')
    .flatMap(({ id, name, tiers, deleted }) =>
      name && !deleted ? [{ id, name, tiers: quote.tierLines(tiers), onDeal: own.has(id) }] : [],
    );
  const latest = deal.proposals.find(({ v }) => v === wanted) ?? deal.proposals.at(-1);
  return {
    ok: true,
    opportunity: { id: deal.id, name: deal.name ?? '', companyId: deal.companyId ?? '', amount: amountOf(deal), termMonths: termOf(deal) },
    products: catalog.toSorted((a, b) => Number(b.onDeal) - Number(a.onDeal)),
    versions: deal.proposals.map(({ lines, opts: _opts, ...version }) => {
      const { contractTotal, net } = totalsOf(lines, version);
      return { ...version, lineCount: lines.length, total: contractTotal || net };
    }),
    ...(latest && { latest }),
  };
}

/** Refines the working version until it is handed over; after that, whatever differs from it is a new one. */
export async function save(app: App, sent: quote.Draft & quote.Saving): Promise<quote.SavedVersion> {
  const { oppId, opts = {}, newVersion, markUsed, usedAs = 'email', label } = sent;
  if (!sent.lines.length) throw new Refusal('A quote needs at least one line.');
  const deal = dealOf(app.store, oppId);
  const content = { lines: sent.lines.map(lineOf), opts, termMonths: termOf(deal) };
  const working = newVersion ? undefined : deal.proposals.find(({ v }) => v === Number(sent.version));
  const isSame = working !== undefined && isDeepStrictEqual({ ...working, ...content }, working);
  const isHeld = working?.used === true && isSame;
  const isOthers = working?.used || (sent.at && sent.at !== working?.at && !isSame);
  const next = Math.max(0, ...deal.proposals.map(({ v }) => v)) + 1;
  const version: ProposalVersion = isHeld
    ? { ...working, ...(markUsed && { usedAs }) }
    : {
        ...(working && !isOthers ? working : { v: next }),
        ...content,
        at: new Date(app.now()).toISOString(),
        ...(label && { label }),
        ...(markUsed && { used: true, usedAs }),
      };
  const proposals = version.v === next ? [...deal.proposals, version] : deal.proposals.map((one) => (one.v === version.v ? version : one));
  await app.store.patch('opportunity', deal.id, { proposals }, { onlyChanges: true });
  return {
    ok: true,
    version: version.v,
    at: version.at,
    used: version.used === true,
    html: documentOf(deal, version, await _proposalParty(app, deal)),
  };
}

const handedOver: { readonly [Way in quote.HandOver]: string } = {
  email: 'was put into an email',
  zone: 'was put on a zone',
  pdf: 'was downloaded as a PDF',
  filed: 'was filed as a PDF',
};

export async function remove(store: Store, oppId: string, wanted: number | 'all', force = false): Promise<quote.Deleted> {
  const { id, proposals } = dealOf(store, oppId);
  const going = proposals.filter(({ v }) => wanted === 'all' || v === wanted);
  if (!going.length) throw new Refusal('That version is not on the deal any more.');
  const held = going.filter(({ used }) => used).map(({ v, usedAs = 'email' }) => `v${v} ${handedOver[usedAs]}`);
  if (held.length && !force)
    return { ok: false, needsForce: true, error: `${held.join(', ')}. Deleting it here takes no copy back, and can’t be undone.` };
  const left = proposals.filter((version) => !going.includes(version));
  await store.patch('opportunity', id, { proposals: left });
  return { ok: true, removed: going.map(({ v }) => v), left: left.length };
}

/** What two colleagues saved at the same time: the versions of one, and behind them those that the other has added or changed since. */
export function withColleagues(own: unknown, theirs: unknown, since: number): ProposalVersion[] {
  const [here, there] = [own, theirs].map((list) => (Array.isArray(list) ? (list as ProposalVersion[]) : []));
  const added = there!.filter(({ at }) => Date.parse(at) > since && !here!.some((one) => one.at === at));
  if (!added.length) return here!;
  // What somebody outside holds keeps its number.
  const all = [...here!, ...added].toSorted((a, b) => Number(b.used === true) - Number(a.used === true));
  let last = Math.max(...all.map(({ v }) => v));
  const byNumber = new Map<number, ProposalVersion>();
  for (const one of all) byNumber.set(byNumber.has(one.v) ? (last += 1) : one.v, one);
  return [...byNumber].map(([v, one]) => ({ ...one, v })).toSorted((a, b) => a.v - b.v);
}
