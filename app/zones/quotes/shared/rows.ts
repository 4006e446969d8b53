// A deal's proposal as the rows of a zone's pricing section.
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import type { ProposalVersion } from '#book/proposals/shared/proposal.ts';
import { moneyOf, type Totals } from '#book/proposals/shared/totals.ts';
import { hasAudience, isShownTo, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { QuoteZone } from './routes.ts';

declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** The deal that its pricing came from. */
    quoteDeal?: string | undefined;
  }
}

const defaultRow: BlockRow = { id: '', label: '', url: '', due: '', done: false, item: '', price: '', note: '' };
const whole = new Intl.NumberFormat('en-US');

/** A pricing section without a linked quote; its questions are open. */
const unlinked = { quoteDocId: '', quoteLabel: '', quoteAt: '', quoteLocked: false };

/** The section that a quote stands in: the first that the reader who asked for it sees, else the first that all readers do. */
export function pricingBlock(blocks: readonly Block[] = [], asker: readonly string[] = []): Block | undefined {
  const all = blocks.filter(({ kind, hidden }) => kind === 'pricing' && !hidden);
  const theirs = asker.length ? all.find((block) => isShownTo(block, ...asker)) : undefined;
  return theirs ?? all.find((block) => !hasAudience(block)) ?? all[0];
}

type Money = (amount: number) => string;

/** A unit may say what is counted, as in “12 rooms × $9”, or what the price is for, as in “12 × $9 a room”. */
const isOfPrice = (unit: string): boolean => /^\s*(?:\/|(?:per|an?|each|every)\b)/i.test(unit);

function quantityOf({ qty, unit, unitPrice }: Totals['lines'][number], money: Money): string {
  const [count, price, word] = [whole.format(Number(qty)), money(Number(unitPrice)), unit && ` ${cut(unit, 30)}`];
  return isOfPrice(unit) ? `${count} × ${price}${word}` : `${count}${word} × ${price}`;
}

/** Over more than a year, a price that comes back each year says so: otherwise the lines don't add up to the contract's total. */
function detailsOf(line: Totals['lines'][number], months: number, money: Money): string {
  const { qty, discountPct, when = '', rate, year, note } = line;
  const inYears = year > 0 ? `year ${year}` : months > 12 && 'every year';
  const period = when ? when.charAt(0).toLowerCase() + when.slice(1) + (rate ? `, priced ${rate}` : '') : inYears;
  return [Number(qty) !== 1 && quantityOf(line, money), Number(discountPct) > 0 && `${discountPct}% off list`, period, cut(note, 160)]
    .filter(Boolean)
    .join(' · ');
}

type Priced = Pick<Totals, 'lines' | 'years' | 'periods' | 'contractTotal' | 'months' | 'net' | 'discountTotal' | 'perYear'>;

/** Each row has the fields of `sample`, a row that the section holds already. */
export function pricingRows(totals: Priced, sample: BlockRow = defaultRow): BlockRow[] {
  const money = moneyOf(totals);
  const blank = Object.fromEntries(Object.entries(sample).map(([name, value]) => [name, typeof value === 'boolean' ? false : '']));
  const rowOf = (item: string, price: number, note: string = ''): BlockRow => ({
    ...blank,
    item,
    price: money(price),
    note,
    ofAccount: true,
  });
  // One without a name is an “Item” in the quote, and its price is in the total.
  const lines = totals.lines.flatMap((line) => (line.name || line.lineTotal ? { ...line, name: line.name || 'Item' } : []));
  if (!lines.length) return [];
  const rows = lines.map((line) =>
    rowOf(cut(line.name, 120) + (line.tier ? ` — ${cut(line.tier, 60)}` : ''), line.lineTotal, detailsOf(line, totals.months, money)),
  );
  const linesIn = (year: number): number => lines.filter((line) => String(line.year) === String(year)).length;
  if (totals.years.some(({ year }) => linesIn(year) > 1))
    rows.push(...totals.years.map(({ year, subtotal }) => rowOf(`Year ${year} total`, subtotal)));
  if (totals.periods.length > 1) rows.push(...totals.periods.map(({ label, subtotal }) => rowOf(`${label} total`, subtotal)));
  if (totals.contractTotal) rows.push(rowOf('Contract total', totals.contractTotal, totals.months ? `${totals.months} months` : ''));
  else if (rows.length > 1 || totals.discountTotal) rows.push(rowOf('Total', totals.net, totals.perYear ? 'per year' : ''));
  return rows;
}

/**
 * A copy of a zone's content that shows these rows. A section that has to be made for them gets `newId`. The document that was
 * linked there as the quote is let go where the rows are of a later version, written at `madeAt`: it holds other prices.
 */
export function withPricing<Content extends { blocks?: Block[] }>(
  content: Content,
  rows: readonly BlockRow[],
  oppId: string = '',
  newId?: string,
  asker?: readonly string[],
  madeAt: string = '',
): Content & { blocks: Block[] } {
  const blocks = (content.blocks ?? []).map((block) => ({ ...block }));
  let block = pricingBlock(blocks, asker);
  if (!block) {
    block = { ...(newId && { id: newId }), kind: 'pricing', title: 'Pricing', rows: [] };
    const before = blocks.findIndex(({ kind }) => kind === 'docs' || kind === 'links');
    blocks.splice(before < 0 ? blocks.length : before, 0, block);
  }
  block.rows = rows.map((row) => ({ ...row }));
  if (oppId && !block['oppId']) block['oppId'] = oppId;
  if (block.quoteDocId && madeAt > (block.quoteAt ?? '')) Object.assign(block, unlinked);
  return { ...content, blocks };
}

/** The deal whose quote a zone shows. The section's own deal is the one that its questions are from, and stays when another's quote is put there. */
export function pricedFor({ quoteDeal }: Pick<Zone, 'quoteDeal'>, pricing: Block | undefined): string {
  return pricing ? quoteDeal || String(pricing['oppId'] ?? '') : '';
}

/** The live zones that a deal's pricing can go on, those that show it already first. */
export function zonesFor(zones: readonly Zone[], deal: Pick<Opportunity, 'id' | 'companyId' | 'partnerId'>): QuoteZone[] {
  if (!deal.id) return [];
  const own = zones.filter((zone) => isLive(zone) && !zone.teamZone);
  const found = own.flatMap((zone): QuoteZone | [] => {
    const { id, title, entityName, entityId, url, content, updatedAt, publishedAt } = zone;
    const entityType = zone.entityType || 'company';
    const pricing = pricingBlock(content?.blocks);
    const from = pricedFor(zone, pricing);
    const isRooted =
      (entityType === 'opportunity' && entityId === deal.id) ||
      (['company', 'partner'].includes(entityType) && Boolean(entityId) && entityId === accountOf(deal));
    if (from !== deal.id && !isRooted) return [];
    return {
      id,
      title: cut(title || entityName || 'Zone', 160),
      account: cut(entityName, 120),
      url: cut(url, 400),
      hasPricing: pricing !== undefined,
      rows: pricing?.rows?.length ?? 0,
      tied: from === deal.id,
      otherDeal: from !== '' && from !== deal.id,
      updatedAt: cut(updatedAt || publishedAt, 30),
    };
  });
  return found.sort((a, b) => Number(b.tied) - Number(a.tied) || b.updatedAt.localeCompare(a.updatedAt));
}

export function pickVersion(
  { proposals = [] }: Pick<Opportunity, 'proposals'>,
  version: number | string = '',
): ProposalVersion | undefined {
  return version && String(version) !== '0' ? proposals.find(({ v }) => String(v) === String(version)) : proposals.at(-1);
}
