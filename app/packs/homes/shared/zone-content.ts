import type { Config } from '#core/shared/config.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { US_STATES } from '#insight/maps/shared/us-states.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import './config.ts';
import { BN_NUM } from './criteria.ts';

/** A price, a size or a rate in a field that may hold text; 0 for none. */
export const _bzNum: (value: unknown) => number = BN_NUM;
export const _sdMoney = (amount: unknown): string => (BN_NUM(amount) ? fullMoney(BN_NUM(amount)) : '');

/** A short name made of a text's letters and digits; made again of itself, it stays as it is. */
export function _sdSlug(given: unknown, fallback = ''): string {
  const slug = text(given)
    .normalize('NFKD')
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, '_')
    .replaceAll(/^_+|_+$/g, '')
    .slice(0, 40)
    .replace(/_$/, '');
  return slug || fallback;
}

/** A step on a household's way to its home. */
export interface ProcessStep {
  key: string;
  label: string;
  blurb: string;
}
const step = (key: string, label: string, blurb: string): ProcessStep => ({ key, label, blurb });
const BZ_PROCESS_DEFAULTS: readonly ProcessStep[] = [
  step('talk', 'First talk', 'What you need, by when, and how we work together.'),
  step('approval', 'Pre-approval', 'A lender tells what you can spend, in writing.'),
  step('search', 'Search', 'Homes that fit appear here by themselves. Star the ones you like.'),
  step('showings', 'Showings', 'We see the best ones together, and you rate each.'),
  step('offer', 'Offer', 'Price, terms and timing, backed by what sold nearby.'),
  step('contract', 'Under contract', 'Inspection, appraisal and the loan, each with its date.'),
  step('closing', 'Closing', 'The final walkthrough, the signatures and the keys.'),
];
const BZ_PROCESS_MAX = 12;

/** The user's own steps, else the usual ones; never empty. */
export function _bzProcessFor({ buyingProcess }: Config): ProcessStep[] {
  const steps: ProcessStep[] = [];
  const given: readonly unknown[] = Array.isArray(buyingProcess) ? buyingProcess.slice(0, BZ_PROCESS_MAX) : [];
  for (const one of given) {
    const label = firstText(Object(one) as object, 'label').slice(0, 80);
    if (!label) continue;
    const key = _sdSlug((one as ProcessStep).key) || _sdSlug(label, 'step');
    const isTaken = steps.some((before) => before.key === key);
    steps.push({ key: isTaken ? `${key}${steps.length}` : key, label, blurb: firstText(one as object, 'blurb').slice(0, 200) });
  }
  return steps.length ? steps : BZ_PROCESS_DEFAULTS.map((one) => ({ ...one }));
}

/** What the owner of a home pays a year in property tax, in percent of its value. */
const BZ_STATE_TAX: { readonly [state: string]: number } = Object.fromEntries(
  (
    'AL .38 AK 1.07 AZ .52 AR .57 CA .71 CO .49 CT 1.92 DE .53 DC .62 FL .82 GA .81 HI .27 ID .5 IL 2.11 IN .77 IA 1.43 KS 1.34 KY .77 LA .55 ' +
    'ME 1.11 MD .99 MA 1.11 MI 1.24 MN 1.05 MS .75 MO .88 MT .74 NE 1.54 NV .5 NH 1.77 NJ 2.23 NM .73 NY 1.6 NC .73 ND .99 OH 1.43 OK .82 ' +
    'OR .83 PA 1.35 RI 1.32 SC .51 SD 1.09 TN .55 TX 1.58 UT .55 VT 1.71 VA .76 WA .87 WV .54 WI 1.51 WY .56'
  )
    .match(/[A-Z]{2} [\d.]+/g)!
    .map((row) => [row.slice(0, 2), Number(row.slice(3))]),
);
const BZ_STATE_NAMES: ReadonlyMap<string, string> = new Map(Object.entries(US_STATES).map(([code, name]) => [name.toLowerCase(), code]));

/** The tax rate of a state, named or abbreviated; the user's own rates count before the built-in ones. */
export function _bzTaxRateFor(state: unknown, { propertyTaxRates }: Config): number {
  const given = text(state);
  const code = (given.length > 2 ? (BZ_STATE_NAMES.get(given.toLowerCase()) ?? '') : given).toUpperCase();
  const own = (Object(propertyTaxRates) as { [state: string]: unknown })[code];
  return Math.max(0, _bzNum(own) || BZ_STATE_TAX[code] || 0);
}

/** The sections that only a Rudi Zadu has, in the order in which a new one shows them. */
export const BZ_BLOCK_KEYS = ['steps', 'fits', 'listings', 'history', 'inspections', 'agent'] as const;

export interface ZoneTemplate {
  blocks: Block[];
  /** Empty for the usual one. */
  savedAt: string;
  /** The user saved it. */
  own: boolean;
}
export function _bzTemplate({ buyerZoneTemplate }: Config): ZoneTemplate {
  const { blocks, savedAt } = Object(buyerZoneTemplate) as Partial<ZoneTemplate>;
  const own = (Array.isArray(blocks) ? blocks : []).filter((block) => firstText(Object(block) as object, 'kind'));
  if (own.length) return { blocks: own.map((block) => ({ ...block })), savedAt: text(savedAt), own: true };
  return { blocks: BZ_BLOCK_KEYS.map((key) => ({ kind: `bz_${key}`, title: '' })), savedAt: '', own: false };
}

/** What a Rudi Zadu is called after the people on it. */
export function _bzNameFor(people: readonly object[]): string {
  const names: string[] = [];
  for (const person of people) {
    const name = firstText(person, 'lastName', 'firstName', 'email');
    if (name && !names.some((one) => one.toLowerCase() === name.toLowerCase())) names.push(name);
  }
  return names.length ? `${names.slice(0, 3).join(' + ')} Rudi Zadu` : 'New Rudi Zadu';
}

const isAddress = (given: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/.test(given);

/** Who hears of it when somebody on the page asks to see a home. */
export function _bzZoneTeamEmails(zone: object, { userEmail, zevirAgent }: Config): string[] {
  const { zoneTeam } = Object(zone) as { zoneTeam?: { email?: string }[] };
  const team = (Array.isArray(zoneTeam) ? zoneTeam : []).map((one) => one?.email);
  const each = [userEmail, zevirAgent?.email, ...team].map((one) => text(one).toLowerCase()).filter(isAddress);
  return [...new Set(each)].slice(0, 12);
}
