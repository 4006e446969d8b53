// What a card says.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { listingAgents } from '#packs/homes/server/door.ts';
import { homeLabel } from '#packs/homes/shared/listing.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import type { Sale } from '../../shared/neighbourhood.ts';
import type { CardKind, MailingSpec } from '../../shared/postcard.ts';
import { hoods } from '../areas/hoods.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { _mlrScope } from './audience.ts';
import { _lsHomeFor, _mlrCoverFile, _mlrSoldPrice } from './home.ts';

export interface MarketContent extends Record<
  'soldYear' | 'soldQuarter' | 'medianSold' | 'priced' | 'perSqft' | 'perSqftN' | 'trend',
  number
> {
  kind: 'market';
  label: string;
  county: string;
  /** When the figures were read. */
  at: string;
  recent: Sale[];
}
export interface ListingContent extends Record<'listingId' | 'status' | 'address' | 'town' | 'facts' | 'photo' | 'mls', string> {
  kind: Exclude<CardKind, 'market'>;
  price: number;
  priceKnown: boolean;
}
export type CardContent = MarketContent | ListingContent;

const written = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', year: 'numeric', timeZone: 'UTC' });
const monthOnly = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric', timeZone: 'UTC' });
/** A sale's day stays as it is; when the figures were read is told by this computer's calendar. */
const shown = (format: Intl.DateTimeFormat, at: string): string => (_cfDayOf(at) ? format.format(new Date(_cfDayOf(at))) : '');
export const _mlrDay = (at: string): string => shown(written, at);
export const _mlrMonth = (at: string): string => shown(monthOnly, at);

async function marketContent(app: App, { audience }: MailingSpec): Promise<MarketContent> {
  if (audience.mode === 'around') throw new Refusal('A market card is about an area -- choose an area of your patch or a zip.');
  const { county, scope, label } = _mlrScope(app, audience);
  const { hood } = await app.use(hoods).read(county, scope);
  const { at, soldYear, soldQuarter, medianSold, priced, medianPerSqft, medianPerSqft90, perSqftN, sales } = hood;
  const trend = medianPerSqft && medianPerSqft90 ? Math.round(((medianPerSqft90 - medianPerSqft) / medianPerSqft) * 1000) / 10 : 0;
  const recent = sales.slice(0, 4).map((sale) => ({ ...sale, address: _ctyTitle(sale.address), at: _mlrDay(sale.at) }));
  return {
    kind: 'market',
    label,
    county: county.name,
    at,
    soldYear,
    soldQuarter,
    medianSold,
    priced,
    perSqft: medianPerSqft,
    perSqftN,
    trend,
    recent,
  };
}

const count = (value: unknown): string => (/^(?:0|n\/a)?$/i.test(text(value)) ? '' : text(value));

async function listingContent(app: App, kind: ListingContent['kind'], listingId: string): Promise<ListingContent> {
  const home = listingId ? _lsHomeFor(app, listingId) : undefined;
  if (!home) throw new Refusal('Pick the listing the card is about.');
  const { lst, prop } = home;
  const { mine, agent } = await app.use(listingAgents)._lsMine(app.loadConfig(), lst);
  if (!mine)
    throw new Refusal(
      `This listing is ${agent.name ? `${agent.name}’s` : 'another agent’s'}. A card advertising another agent’s listing needs their written permission, so zovira will not make one.`,
    );
  const sqft = _bzNum(prop?.sqft);
  const facts = [
    count(prop?.beds) && `${count(prop?.beds)} bed`,
    count(prop?.baths) && `${count(prop?.baths)} bath`,
    sqft > 0 && `${Math.round(sqft).toLocaleString('en-US')} sq ft`,
  ];
  const price = kind === 'just_sold' ? await _mlrSoldPrice(app, lst, prop) : _bzNum(firstText(lst, 'listPrice', 'price'));
  return {
    kind,
    listingId: lst.id,
    status: firstText(lst, 'listingStatus', 'status'),
    address: homeLabel(lst, prop),
    town: [firstText(prop ?? {}, 'city'), firstText(prop ?? {}, 'state')].filter(Boolean).join(', '),
    facts: facts.filter(Boolean).join(' · '),
    price,
    priceKnown: price > 0,
    photo: await _mlrCoverFile(app, lst).catch(() => ''),
    mls: firstText(lst, 'mlsNumber'),
  };
}

/** Everything that a card says but its agent; throws a sentence for the user. */
export function _mlrContent(app: App, spec: MailingSpec): Promise<CardContent> {
  return spec.kind === 'market' ? marketContent(app, spec) : listingContent(app, spec.kind, spec.listingId);
}

export function _mlrDefaultMessage(content: CardContent): string {
  if (content.kind === 'market')
    return `Here is what homes in ${content.label || 'your area'} have sold for over the last year, straight from the county’s own records. Curious what yours would bring? I will run the sales nearest your home for you — no obligation.`;
  const { address, town, facts } = content;
  if (content.kind === 'just_sold')
    return `We just sold ${address || 'a home'}${town && ` in ${town.split(',')[0]}`}. If you have wondered what your own home would bring right now, I will put the recent sales around it together for you — no obligation, and no sign in the yard.`;
  return `${address || 'A home near you'} is now for sale${facts && ` — ${facts}`}. If you know someone who would love to live near you, send them my way. And if you are thinking about a move of your own, I am happy to show you what homes near you have sold for.`;
}

export function _mlrHeadline(content: CardContent): string {
  if (content.kind === 'market')
    return content.soldYear ? `${counted(content.soldYear, 'home')} near you changed hands` : 'What is your home worth today?';
  return content.kind === 'just_sold' ? 'Just sold, near you' : 'New on the market, near you';
}
