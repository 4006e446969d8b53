/** The homes that fit one buyer's search, and what can be done with those that are ticked. */
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, pill, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { counted } from '#core/shared/counted.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { BakedMatches, BuyerNeed, MatchRow } from '../../shared/home-records.ts';
import { queueMatches, runNeed } from '../../shared/matches-routes.ts';
import { coverSlot, _bnFillCovers } from '../covers.ts';
import { bandHead, bands, _lbFitBarCore, _lbWhyChips } from './fit.ts';
import { _mbResult } from './result.ts';
import { boxesIn, countTicks, showTicked, suffixOf, ticksFor } from './ticks.ts';

const usual = '#bnMatchWrap';

/** Whom "Email these homes" writes to, by search. */
export const _bmWho: { [needId: string]: { contactId: string; name: string } } = {};

export const _bmSfx: typeof suffixOf = suffixOf;
export const _bmChks = (scope: string = usual): HTMLInputElement[] => boxesIn(scope, 'bm-chk');
const ticked = (scope: string): HTMLInputElement[] => _bmChks(scope).filter((box) => box.checked);
export const _bmPicked = (scope: string = usual): string[] => ticked(scope).flatMap(({ dataset }) => dataset['lid'] || []);

export function _bmSelectAll(isOn: boolean, scope: string = usual): void {
  for (const box of _bmChks(scope)) box.checked = isOn;
  _bmOnCheck(scope);
}

const ticksSaid = (homes: number): string => (homes ? `${counted(homes, 'home')} ticked` : 'All');

export function _bmOnCheck(scope: string = usual): void {
  const suffix = _bmSfx(scope);
  const count = showTicked(scope, _bmChks(scope), `bmAll${suffix}`, `bmSelCount${suffix}`, ticksSaid);
  for (const name of ['bmMail', 'bmDay']) {
    const press = document.getElementById(name + suffix) as HTMLButtonElement | null;
    if (press && !('nocontact' in press.dataset)) press.disabled = !count;
  }
}

export function _bmBarHtml({ id }: Pick<BuyerNeed, 'id'>, scope: string = usual): Html {
  const suffix = _bmSfx(scope);
  const { contactId = '', name = '' } = _bmWho[id] ?? {};
  const all = {
    type: 'checkbox',
    class: 'chk',
    id: `bmAll${suffix}`,
    'aria-label': 'Select all homes',
    onchange: call('_bmSelectAll', checked, scope),
  };
  const mark = !contactId && { 'data-nocontact': '' };
  const why = !contactId && { title: 'This search is not attached to a contact, so there is nobody to email' };
  const mail = { id: `bmMail${suffix}`, ...mark, ...why };
  const disabled = !contactId || !countTicks(scope);
  return html`<div class="fit-actions"><label class="tick"><input${attributes(all)} /><span id="bmSelCount${suffix}">${ticksSaid(countTicks(scope))}</span></label>
    ${button({ label: 'Email these homes', icon: 'mail', small: true, disabled, press: call('_bmEmail', id, scope, element), more: mail })}
    ${button({ label: 'Showing day', icon: 'route', small: true, disabled, press: call('_bmShowingDay', id, scope), more: { id: `bmDay${suffix}`, ...mark } })}
    <span class="muted sm">${contactId ? `one email to ${name || 'this buyer'}, held for your review — nothing is sent` : 'no contact on this search'}</span></div>`;
}

function homeRow(home: MatchRow, scope: string, ticked: ReadonlySet<string>): Html {
  const { id, type, address, town, price, beds, baths, sqft, status, mine, why } = home;
  const box = {
    type: 'checkbox',
    class: 'chk bm-chk',
    'data-lid': id,
    'data-ltype': type,
    checked: ticked.has(id),
    'aria-label': `Pick ${address}`,
    onchange: call('_bmOnCheck', scope),
  };
  const facts = [town, beds && `${beds} bd`, baths && `${baths} ba`, sqft > 0 && `${sqft.toLocaleString('en-US')} sq ft`, status];
  return row({
    mark: html`<input${attributes(box)} />${coverSlot(home)}`,
    title: html`<span class="cut">${address}</span>${mine && pill('Yours', 'muted')}`,
    detail: html`<span class="cut">${facts.filter(Boolean).join(' · ')}</span>${_lbWhyChips(why)}`,
    ...(price > 0 && { figure: fullMoney(price) }),
    press: call('_entityOpenLinked', type, id),
  });
}

const shortDay = (time: string): string => new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });

/** Homes in the bands in which a listing shows its buyers. */
export function _bnMatchesHtml({ id, matches }: Pick<BuyerNeed, 'id' | 'matches'>, scope: string = usual): Html {
  if (!matches) return empty({ text: 'This search has not run yet.' });
  const { at, counts, considered, rows } = matches;
  const said = `${counted(considered, 'home')} looked at${at ? ` on ${shortDay(at)}` : ''}`;
  if (!rows.length) return empty({ text: `${said}, and none fits. A wider price, fewer must-haves or another area would find more.` });
  const ticked = ticksFor(
    scope,
    id,
    rows.map((home) => home.id),
  );
  const groups = bands.map((band) => {
    const ofBand = rows.filter(({ fit }) => fit === band);
    return ofBand.length > 0 && html`${bandHead(band, ofBand.length)}${lateRows(ofBand, (home) => homeRow(home, scope, ticked))}`;
  });
  return html`${_bmBarHtml({ id }, scope)}${_lbFitBarCore(counts, html`<span class="muted">${said}</span>`)}${groups}`;
}

/** Runs a search, shows what it found, and gives that; null when it failed. */
export async function _bnRunMatches(needId: string, scope: string = usual): Promise<({ ok: true } & BakedMatches) | null> {
  const answer = await ask(runNeed, { id: needId });
  if (!answer.ok) {
    on._bzFail('Matches', answer.error || 'could not search');
    return null;
  }
  const { at, counts, considered, rows } = answer;
  const place = document.querySelector(scope) ?? document.querySelector(usual);
  if (place) place.innerHTML = _bnMatchesHtml({ id: needId, matches: { at, counts, considered, rows } }, scope).text;
  void _bnFillCovers(rows);
  return answer;
}

export async function _bmShowingDay(needId: string, scope: string = usual): Promise<void> {
  const homes = ticked(scope);
  const warn = (title: string, msg?: string): void => void on.showToast({ kind: 'warning', title, msg });
  if (!homes.length) return warn('Tick the homes first');
  const [type, another] = new Set(homes.flatMap(({ dataset }) => dataset['ltype'] || []));
  if (!type || another) return warn('Tick homes of one kind', 'Listings and properties go on a day separately.');
  const { contactId } = _bmWho[needId] ?? {};
  try {
    await on._sdAddPlacesToDay(type, _bmPicked(scope), contactId ? [contactId] : []);
  } catch (error) {
    on._bzFail('Showing day', error);
  }
}

/** Writes one held mail with the ticked homes, also those that the buyer has had: the agent chose them. */
export async function _bmEmail(needId: string, scope: string, pressed: HTMLButtonElement): Promise<void> {
  const { contactId } = _bmWho[needId] ?? {};
  const listingIds = _bmPicked(scope);
  if (!contactId) return void on.showToast({ kind: 'warning', title: 'Nobody to email', msg: 'This search is not attached to a contact.' });
  if (!listingIds.length) return void on.showToast({ kind: 'warning', title: 'Tick the homes first' });
  const before = pressed.innerHTML;
  Object.assign(pressed, { disabled: true, textContent: 'Queueing…' });
  const answer = await ask(queueMatches, { listingIds, contactIds: [contactId], anyFit: true, resend: true, minFit: 'mid' });
  pressed.disabled = false;
  pressed.innerHTML = before;
  if (!answer.ok) return on._bzFail('Nothing was queued', answer.error || 'the write did not go through');
  _bmSelectAll(false, scope);
  _mbResult(answer);
}
