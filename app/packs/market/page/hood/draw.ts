/** What a neighbourhood is like: its sales as the county recorded them, and who lives there as the Census tells it. */
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { Estimate } from '#insight/maps/shared/census.ts';
import { fewestPrices, type Hood } from '../../shared/neighbourhood.ts';
import './hood.css';

const dayMs = 86_400_000;
const count = (value: number): string => value.toLocaleString('en-US');

/** A large figure over what it counts; `tone` is a colour. */
export function _nbhBig(value: string | number, label: string, tone = '', title = ''): Html {
  const style = tone && `color:${tone}`;
  return html`<div${attributes({ class: 'hood-big', title: title || undefined })}><b${attributes({ class: 'num', style: style || undefined })}>${value}</b><span>${label}</span></div>`;
}

/** How long ago a time was; empty for one that can't be read. */
export function _nbhAgo(at: string): string {
  const time = Date.parse(at);
  if (Number.isNaN(time)) return '';
  const days = Math.floor((Date.now() - time) / dayMs);
  if (days <= 0) return 'today';
  if (days === 1) return 'yesterday';
  return days < 30 ? `${days} days ago` : nearDay(at);
}

const wideSays =
  'The Census margin of error here is more than a quarter of the figure itself — a five-year estimate for an area this small. Read it as a hint, not a number.';

/** A figure of the Census; one with a wide margin is muted and shows it. */
export function _acsFigHtml(estimate: Estimate | undefined, isMoney: boolean): Html | '' {
  if (!estimate || !Number.isFinite(estimate.v) || estimate.v <= 0) return '';
  const write = isMoney ? fullMoney : count;
  if (!estimate.wide) return html`${write(estimate.v)}`;
  const margin = estimate.moe !== undefined && html` <small>±${write(estimate.moe)}</small>`;
  return html`<span class="muted" title="${wideSays}">${write(estimate.v)}${margin}</span>`;
}

const share = (part: number | undefined): string => (part === undefined || !Number.isFinite(part) ? '' : `${Math.round(part * 100)}%`);

/** Who lives in the zip of a neighbourhood. */
export function _acsHtml({ acs }: Partial<Pick<Hood, 'acs'>>): Html | '' {
  if (!acs) return '';
  if ('none' in acs) {
    const keys = { page: 'config', tab: 'integrations', sub: 'advanced', card: 'Keys, audits and digests' };
    if (acs.none === 'nokey')
      return html`<p class="hood-note">Income, schooling and commute for this zip are free from the Census, which wants a key first. <button type="button" class="hood-link" onclick="${call('_handleCmdNavigation', keys)}">Add one in settings</button> — it takes a minute, and everything above works without it.</p>`;
    return acs.none === 'error' ? html`<p class="hood-note">The Census could not be read: ${acs.why}</p>` : '';
  }
  const { income, degreeShare, ownShare, homeValue, rent, commuteMin, medianAge, emptyShare, year, zip, people, thin } = acs;
  const cells = (
    [
      [_acsFigHtml(income, true), 'median household income'],
      [share(degreeShare), 'hold a degree'],
      [share(ownShare), 'own where they live'],
      [_acsFigHtml(homeValue, true), 'median value, owned homes'],
      [_acsFigHtml(rent, true), 'median rent'],
      [commuteMin ? `${commuteMin} min` : '', 'average trip to work'],
      [medianAge || '', 'median age'],
      [share(emptyShare), 'homes standing empty'],
    ] as const
  ).filter(([value]) => value !== '');
  if (!cells.length) return '';
  return html`<h3 class="hood-head">Who lives here</h3>
    <div class="hood-people">${cells.map(([value, label]) => html`<div><b class="num">${value}</b><span>${label}</span></div>`)}</div>
    <p class="hood-note">American Community Survey, ${year} five-year estimates, for zip ${zip}${people && ` · ${count(people)} people`}${thin && html` · <span class="hood-thin">a small area, so every figure here carries a wide margin</span>`} · the zip, not the subdivision — the Census does not publish below this.</p>`;
}

/** What sold in a neighbourhood; with fewer sales than `fewest` it says that they are few. */
export function salesHtml(hood: Hood, fewest: number = fewestPrices): Html {
  const { soldYear, soldQuarter, medianSold, priced, medianPerSqft, perSqftN, sales, county, at } = hood;
  const few = soldYear > 0 && soldYear < fewest;
  const unpriced = soldYear > 0 && !medianSold && !few;
  return html`<div class="hood-figures">${_nbhBig(count(soldYear), 'sold in 12 months')}${_nbhBig(count(soldQuarter), 'in the last 90 days')}
      ${medianSold > 0 && _nbhBig(fullMoney(medianSold), 'median sale price', '', `From ${counted(priced, 'recorded price')}`)}
      ${medianPerSqft > 0 && _nbhBig(fullMoney(medianPerSqft), 'per square foot', '', `From ${counted(perSqftN, 'sale')}`)}</div>
    ${few && html`<p class="hood-note">So few sales say little about prices here.</p>`}
    ${unpriced && html`<p class="hood-note">Too few of these sales have a recorded price for a median.</p>`}
    ${sales.length > 0 && html`<div class="hood-sales">${sales.map((sale) => html`<div><span class="cut">${sale.address}</span>${figure(nearDay(sale.at), 'muted')}${figure(fullMoney(sale.price))}</div>`)}</div>`}
    <p class="hood-note">From ${county} public records, read ${_nbhAgo(at)}.</p>`;
}
