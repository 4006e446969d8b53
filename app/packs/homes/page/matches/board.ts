/** The Matches page: every home on the market beside every buyer's search, read from either side. */
import { ask } from '#core/page/ask.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, empty, iconButton, openList, pageHead, type RowsView, select, tabs, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { BuyerNeed } from '../../shared/home-records.ts';
import { type BoardRow, type BuyerRow, listingBuyers, matchesBoard, matchesBuyers, queueMatches } from '../../shared/matches-routes.ts';
import { _LBFIT } from '../gates.ts';
import { _lbHtml } from './buyers-card.ts';
import { type Band, searchesSaid } from './fit.ts';
import { _bmWho, _bnMatchesHtml } from './homes-list.ts';
import { _mbResult } from './result.ts';
import { _mbState as S, type BuyerOrder } from './state.ts';

const at = (id: string): HTMLElement | null => document.getElementById(id);
/** What stands in a part of the page; the same again leaves it alone, with the focus in it. */
const written = new WeakMap<Element, string>();
function write(id: string, content: Html): boolean {
  const place = at(id);
  if (place && written.get(place) !== content.text) place.innerHTML = content.text;
  if (place) written.set(place, content.text);
  return place !== null;
}

let homes: RowsView<BoardRow> | undefined;
let buyers: RowsView<BuyerRow> | undefined;
const rowsFor = <Row extends { id: string }>(rows: readonly Row[]) => ({
  count: rows.length,
  at: (index: number): Row | undefined => rows[index],
  key: ({ id }: Row): string => id,
});

// The homes.

/** How many buyers a home fits at the chosen level; the bar adds up the same numbers. */
export const _mbCount = ({ high, mid, low }: BoardRow): number => high + (S.minFit === 'high' ? 0 : mid) + (S.minFit === 'low' ? low : 0);
export const _mbPicked = (): BoardRow[] => S.rows.filter(({ id }) => S.sel[id]);

const openButton = (type: string, id: string, label: string): Html =>
  html`<button type="button" class="mb-open" title="${label}" aria-label="${label}" onclick="${call('_mbOpen', event, type, id)}">↗</button>`;

function bigNumber(count: number, word: string, plural: string): Html {
  return html`<span class="mb-number"><b class="num">${count}</b><small>${count === 1 ? word : plural}</small></span>`;
}

export function _mbRow(home: BoardRow): Html {
  const { id, type, address, town, price, status, emailed, held } = home;
  const box = {
    type: 'checkbox',
    class: 'chk mb-chk',
    'data-mbid': id,
    checked: S.sel[id],
    'aria-label': `Tick ${address}`,
    onchange: call('_mbTick', id, checked),
  };
  const mails = [emailed > held && `${emailed - held} already emailed this home`, held > 0 && `${held} waiting for your review`];
  const look = ['li can-press mb-row', id === S.pick && 'on', S.sel[id] && 'ticked'].filter(Boolean).join(' ');
  return html`<div class="${look}" title="Show who this home fits"><input${attributes(box)} />
    <span class="two"><span><span class="cut">${address || 'A home'}</span></span><span class="cut">${[town, price, status].filter(Boolean).join(' · ')}</span>
      ${emailed > 0 && html`<span class="muted">${mails.filter(Boolean).join(' · ')}</span>`}</span>
    ${bigNumber(_mbCount(home), 'buyer', 'buyers')}${openButton(type, id, 'Open this home')}</div>`;
}

export function _mbBarHtml(nPicked: number, nMatches: number, nShown: number): Html {
  if (!nPicked) {
    const all = nShown > 0 && button({ label: `Select all ${nShown}`, small: true, press: call('_mbSelectAll', true) });
    const how =
      'Tick the homes you want to send — a buyer who fits three of them gets one email with all three, and anyone who has already had a home is left off it.';
    return html`<span class="muted sm">${how}</span>${all}`;
  }
  const matches = html`<b>${nMatches}</b> buyer match${nMatches === 1 ? '' : 'es'}`;
  const none = !nMatches && { title: 'None of the ticked homes fits anybody at this level' };
  return html`<span><b>${nPicked}</b> home${nPicked === 1 ? '' : 's'} · ${matches}</span><span class="muted sm">one email per buyer, and nobody gets a home twice</span><span class="grow"></span>
    ${button({ label: 'Clear', small: true, press: call('_mbSelectAll', false) })}
    ${button({ label: 'Queue for review', kind: 'primary', small: true, disabled: !nMatches, press: call('_mbQueue', element), more: { ...none } })}`;
}

function paintBar(): void {
  const picked = _mbPicked();
  const matches = picked.reduce((sum, home) => sum + _mbCount(home), 0);
  write('mbBar', _mbBarHtml(picked.length, matches, S.rows.length));
  at('mbBar')?.classList.toggle('on', picked.length > 0);
}

/** One tick changes the bar alone. */
export function _mbTick(id: string, isOn: boolean): void {
  if (isOn) S.sel[id] = true;
  else delete S.sel[id];
  document
    .querySelector(`.mb-chk[data-mbid="${CSS.escape(id)}"]`)
    ?.closest('.li')
    ?.classList.toggle('ticked', isOn);
  paintBar();
}

export function _mbSelectAll(isOn: boolean): void {
  S.sel = isOn ? Object.fromEntries(S.rows.map(({ id }) => [id, true])) : {};
  _mbPaintList();
  paintBar();
}

export function _mbPaintList(): void {
  homes?.show(rowsFor(S.rows));
}

/** Opens a record without picking the row that its arrow stands in. */
export function _mbOpen(press: Event, type: string, id: string): void {
  press.stopPropagation();
  void on._openEntityPage(type, id);
}

export function _mbPeopleHtml(): Html {
  const { pick, people, picking } = S;
  const home = S.rows.find(({ id }) => id === pick);
  if (!pick)
    return html`<div class="mb-none">Pick a home on the left and everyone it fits appears here — with what they have already been sent, and every action you can take on them.</div>`;
  if (picking) return waitingRows({ title: 'Scoring every saved search against this home…', rows: 5 });
  const { town = '', price = '', status = '', type = people?.type ?? '' } = home ?? {};
  const head = html`<header class="mb-head"><div><h2>${home?.address || people?.address}</h2><p class="muted">${[town, price, status].filter(Boolean).join(' · ')}</p></div>
    ${button({ label: 'Open the home', small: true, press: call('_openEntityPage', type, pick) })}</header>`;
  if (!people)
    return html`${head}${empty({ text: 'Could not score this home.', alert: true, action: tryAgain(call('_mbSelect', type, pick, true)) })}`;
  return html`${head}<div id="mbPeopleWrap">${_lbHtml(people, '#mbPeopleWrap')}</div>`;
}

export async function _mbSelect(type: string, id: string, force = false): Promise<void> {
  if (!id || (id === S.pick && !force)) return;
  Object.assign(S, { pick: id, people: null, picking: true });
  on._lbHome(type, id, '#mbPeopleWrap');
  if (!write('mbPeople', _mbPeopleHtml())) _mbPaint();
  homes?.redraw();
  const answer = await ask(listingBuyers, { id });
  if (S.pick !== id) return;
  Object.assign(S, { picking: false, people: answer.ok ? answer : null });
  write('mbPeople', _mbPeopleHtml());
}

/** Writes the held mails; the ticks stay when that fails. */
export async function _mbQueue(pressed: HTMLButtonElement): Promise<void> {
  const listingIds = _mbPicked().map(({ id }) => id);
  if (!listingIds.length) return;
  Object.assign(pressed, { disabled: true, textContent: 'Queueing…' });
  const answer = await ask(queueMatches, { listingIds, minFit: S.minFit });
  if (!answer.ok) {
    Object.assign(pressed, { disabled: false, textContent: 'Queue for review' });
    return on._bzFail('Nothing was queued', answer.error || 'the write did not go through');
  }
  S.sel = {};
  _mbResult(answer);
  await _mbLoad();
  const home = S.rows.find(({ id }) => id === S.pick);
  if (home) await _mbSelect(home.type, home.id, true);
}

export async function _mbLoad(force = false): Promise<void> {
  const mount = at('mbMount');
  if (!mount) return;
  const waiting = 'Scoring every home against every saved search…';
  if (force || !mount.childElementCount) mount.innerHTML = waitingRows({ title: waiting, rows: 10 }).text;
  const answer = await ask(matchesBoard, force ? { force: '1' } : {});
  if (!answer.ok) {
    const text = ['Could not score the homes', answer.error].filter(Boolean).join(' — ');
    mount.innerHTML = html`${pageHead({ title: 'Matches' })}${empty({ text, alert: true, action: tryAgain(call('_mbLoad', true)) })}`.text;
    return;
  }
  const { rows, searches, totals } = answer;
  Object.assign(S, { rows, at: answer.at, searches: Number(searches) || 0, totals: totals ?? null, loaded: true });
  const known = new Set(rows.map(({ id }) => id));
  if (S.pick && !known.has(S.pick)) {
    Object.assign(S, { pick: '', people: null });
    write('mbPeople', _mbPeopleHtml());
  }
  // A home that left the board can't travel with a mail.
  for (const id of Object.keys(S.sel)) if (!known.has(id)) delete S.sel[id];
  if (S.view !== 'buyers' || !at('mbBList')) paintNews();
}

// The buyers.

const byName = (a: BuyerRow, b: BuyerRow): number => (a.name ?? '').localeCompare(b.name ?? '');
const orders: { readonly [Order in BuyerOrder]: (a: BuyerRow, b: BuyerRow) => number } = {
  new: (a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''),
  old: (a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''),
  matches: (a, b) => b.high + b.mid - a.high - a.mid || byName(a, b),
  searched: (a, b) => (b.searchedAt ?? '').localeCompare(a.searchedAt ?? ''),
  name: byName,
};
export const _mbBSorted = (): BuyerRow[] => S.brows.toSorted(orders[S.bsort] ?? orders.new);

/** How many homes fit a search at the chosen level; the weak ones are not counted here. */
export const _mbBCount = ({ high, mid }: BuyerRow): number => high + (S.minFit === 'high' ? 0 : mid);

export function _mbBRow(search: BuyerRow): Html {
  const { id, name, email, searchStatus, searchedAt, high, mid, emailed, contactId } = search;
  const day = searchedAt && new Date(searchedAt).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  const who = [email, searchStatus].filter(Boolean).join(' · ');
  const inBand = (band: Band, count: number): Html => html`<b style="color:${_LBFIT[band][1]}">${count}</b>`;
  return html`<div class="li can-press mb-row${id === S.bpick ? ' on' : ''}" title="Show the homes that fit this buyer">
    <span class="two"><span><span class="cut">${name || 'A search'}</span></span>${who && html`<span class="cut">${who}</span>`}
      <span class="muted">${inBand('high', high)} high · ${inBand('mid', mid)} mid${emailed > 0 && ` · ${counted(emailed, 'home')} emailed`}${day ? ` · searched ${day}` : ' · not searched yet'}</span></span>
    ${bigNumber(_mbBCount(search), 'home', 'homes')}${contactId && openButton('contact', contactId, 'Open this buyer')}</div>`;
}

export function _mbBuyerPaneHtml(): Html {
  const { bpick, bneed, bpicking } = S;
  const search = S.brows.find(({ id }) => id === bpick);
  if (!bpick)
    return html`<div class="mb-none">Pick a buyer on the left and the homes that fit them appear here, to be emailed or put on a showing day.</div>`;
  if (bpicking) return waitingRows({ title: 'Reading their homes…', rows: 5 });
  const head = html`<header class="mb-head"><div><h2>${search?.name || 'A search'}</h2><p class="muted">${search?.email}</p></div>
    ${button({ label: 'Open the search', small: true, press: call('_openEntityPage', 'buyer_need', bpick) })}</header>`;
  if (!bneed)
    return html`${head}${empty({ text: 'This search could not be read.', alert: true, action: tryAgain(call('_mbBPick', bpick, true)) })}`;
  return html`${head}<div id="mbBuyerWrap">${_bnMatchesHtml(bneed, '#mbBuyerWrap')}</div>`;
}

export async function _mbBPick(needId: string, force = false): Promise<void> {
  if (!needId || (needId === S.bpick && !force)) return;
  Object.assign(S, { bpick: needId, bneed: null, bpicking: true });
  const { contactId = '', name = '' } = S.brows.find(({ id }) => id === needId) ?? {};
  _bmWho[needId] = { contactId, name: name.replace(/ — search$/, '') };
  if (!write('mbBuyerPane', _mbBuyerPaneHtml())) _mbPaint();
  buyers?.redraw();
  const answer = await ask(oneRecord, { type: 'buyer_need', id: needId });
  if (S.bpick !== needId) return;
  Object.assign(S, { bpicking: false, bneed: answer.ok ? (answer.record as BuyerNeed) : null });
  write('mbBuyerPane', _mbBuyerPaneHtml());
  on._reCoversKick();
}

export async function _mbLoadBuyers(force = false): Promise<void> {
  if (force) {
    S.bloaded = false;
    if (S.view === 'buyers') _mbPaint();
  }
  const answer = await ask(matchesBuyers, force ? { force: '1' } : {});
  Object.assign(S, {
    brows: answer.ok ? answer.rows : [],
    berr: answer.ok ? '' : answer.error || 'could not read the buyer profiles',
    bloaded: true,
  });
  if (S.bpick && !S.brows.some(({ id }) => id === S.bpick)) {
    Object.assign(S, { bpick: '', bneed: null });
    write('mbBuyerPane', _mbBuyerPaneHtml());
  }
  if (S.view === 'buyers') paintNews();
}

// The page.

/** Each view is read when it is shown, so it may have missed what was written while the other one was. */
export function _mbView(view: string): void {
  S.view = view === 'buyers' ? 'buyers' : 'homes';
  _mbPaint();
  void refreshMatches();
}

export function _mbFit(level: string): void {
  S.minFit = level === 'high' || level === 'low' ? level : 'mid';
  _mbPaint();
}

export function _mbSort(order: string): void {
  if (Object.hasOwn(orders, order)) S.bsort = order as BuyerOrder;
  buyers?.show(rowsFor(_mbBSorted()));
}

const levels: readonly [level: Band, label: string][] = [
  ['high', 'Strong fits'],
  ['mid', 'Good and up'],
  ['low', 'All that fit'],
];

function headHtml(): Html {
  const { totals, searches, view, minFit } = S;
  const scored = S.at && new Date(S.at).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  const fitting =
    totals && `${totals.homesWithFits} of ${counted(totals.homes, 'home')} ${totals.homesWithFits === 1 ? 'fits' : 'fit'} somebody`;
  const about = [fitting, searchesSaid(searches), scored && `scored ${scored}`].filter(Boolean).join(' · ');
  const again = view === 'buyers' ? call('_mbLoadBuyers', true) : call('_mbLoad', true);
  const views = [
    { key: 'homes', label: 'By home' },
    { key: 'buyers', label: 'By buyer' },
  ];
  const order = select({
    label: 'Order',
    bare: true,
    value: S.bsort,
    choices: [
      { value: 'new', label: 'Newest first' },
      { value: 'old', label: 'Oldest first' },
      { value: 'matches', label: 'Most matches' },
      { value: 'searched', label: 'Latest searched' },
      { value: 'name', label: 'By name' },
    ],
    change: call('_mbSort', value),
  });
  const shownLevels = levels.filter(([level]) => view === 'homes' || level !== 'low');
  return html`${pageHead({ title: 'Matches', actions: html`<span class="muted sm">${about}</span>${iconButton({ label: 'Score again', icon: 'refresh', press: again })}` })}
    <div class="mb-tools">${tabs({ label: 'View', tabs: views, on: view, press: (key) => call('_mbView', key) })}<span class="grow"></span>
      ${shownLevels.map(([level, label]) => chip({ label, on: minFit === level, press: call('_mbFit', level) }))}${view === 'buyers' && order}</div>`;
}

/** Shows what is new in the list and above it. What is ticked in the pane beside it stays. */
function paintNews(): void {
  const isHomes = S.view !== 'buyers';
  if (!at(isHomes ? 'mbList' : 'mbBList')?.querySelector('[role=grid]') || S.berr) return _mbPaint();
  write('mbHead', headHtml());
  if (isHomes) {
    _mbPaintList();
    paintBar();
  } else buyers?.show(rowsFor(_mbBSorted()));
}

/** Draws the page from what it holds; lists keep their place. */
export function _mbPaint(): void {
  const mount = at('mbMount');
  if (!mount) return;
  const isHomes = S.view !== 'buyers';
  const [listId, paneId] = isHomes ? ['mbList', 'mbPeople'] : ['mbBList', 'mbBuyerPane'];
  const before = at(listId)?.scrollTop ?? 0;
  const bar = isHomes && html`<div id="mbBar" class="mb-bar"></div>`;
  mount.innerHTML =
    html`<div id="mbHead"></div>${bar}<div class="mb-sides"><div id="${listId}"></div><div id="${paneId}"></div></div>`.text;
  write('mbHead', headHtml());
  const list = at(listId)!;
  if (isHomes) {
    homes = openList<BoardRow>(list, {
      label: 'Homes',
      rows: rowsFor(S.rows),
      rowHeight: 62,
      write: _mbRow,
      open: ({ type, id }) => void _mbSelect(type, id),
      empty: empty({ text: 'No home is on the market yet.' }),
    });
    paintBar();
    write(paneId, _mbPeopleHtml());
  } else if (!S.bloaded) list.innerHTML = waitingRows({ title: 'Reading the buyer profiles…', rows: 8 }).text;
  else if (S.berr) list.innerHTML = empty({ text: S.berr, alert: true, action: tryAgain(call('_mbLoadBuyers', true)) }).text;
  else {
    buyers = openList<BuyerRow>(list, {
      label: 'Buyers',
      rows: rowsFor(_mbBSorted()),
      rowHeight: 62,
      write: _mbBRow,
      open: ({ id }) => void _mbBPick(id),
      empty: empty({ text: 'No buyer profiles yet. Start one on a buyer’s page.' }),
    });
    write(paneId, _mbBuyerPaneHtml());
    on._reCoversKick();
  }
  list.scrollTop = before;
}

/** Reads anew what the pane beside the list shows; its ticks stay. */
async function refreshPane(): Promise<void> {
  const { pick, bpick } = S;
  if (S.view === 'buyers') {
    const answer = bpick && S.bneed && (await ask(oneRecord, { type: 'buyer_need', id: bpick }));
    if (!answer || !answer.ok || S.bpick !== bpick) return;
    S.bneed = answer.record as BuyerNeed;
    write('mbBuyerPane', _mbBuyerPaneHtml());
    return on._reCoversKick();
  }
  const answer = pick && S.people && (await ask(listingBuyers, { id: pick }));
  if (!answer || !answer.ok || S.pick !== pick) return;
  S.people = answer;
  write('mbPeople', _mbPeopleHtml());
}

/** Reads what is new; the page stays as the user has it. */
export async function refreshMatches(): Promise<void> {
  await Promise.all([_mbLoad(), S.view === 'buyers' ? _mbLoadBuyers() : undefined]);
  await refreshPane();
}

/** Shows the page as it was left, and what is new. */
export async function openMatchesPage(place: HTMLElement): Promise<void> {
  if (!at('mbMount')) place.innerHTML = '<div id="mbMount"></div>';
  if (S.loaded) _mbPaint();
  await refreshMatches();
}
