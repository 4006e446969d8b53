import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, row } from '#core/page/kit.ts';
import { type Linkable, linkableSearch } from '#book/search/shared/linkable-search.ts';
import { nearbyContacts } from '../../shared/member-routes.ts';
import { search } from './state.ts';

function box(id: string): HTMLInputElement | null {
  return document.getElementById(id) as HTMLInputElement | null;
}

function show(id: string, content: Html | string): void {
  const place = document.getElementById(`${id}Rs`);
  if (!place) return;
  place.innerHTML =
    typeof content === 'string' ? html`${content && html`<p class="hint" role="status">${content}</p>`}`.text : content.text;
  place.hidden = !place.innerHTML;
}

/** What was searched for is what the box says; only what is typed after it is put back by hand when the card is drawn anew. */
function noteQuery(id: string, q: string): void {
  const input = box(id);
  if (input) input.defaultValue = q;
}

const listOpen = (): string => search._lmState?.recId ?? '';

/** Looks for contacts by the words in the box; with a key, for somebody who is to be found. */
export async function _lmSearch(wanted = ''): Promise<void> {
  const q = box('lmSearch')?.value.trim() ?? '';
  search._lmLastQ = q;
  noteQuery('lmSearch', q);
  search._lmProsRs = null;
  if (search._lmState) search._lmState.wanted = wanted;
  if (!q) return show('lmSearch', '');
  const recId = listOpen();
  show('lmSearch', 'Searching…');
  const answer = await ask(linkableSearch, { q });
  // Meanwhile something else was searched for, or another list opened.
  if (search._lmLastQ !== q || listOpen() !== recId) return;
  if (!answer.ok) return show('lmSearch', answer.error);
  Object.assign(search, { _lmProsRs: answer.results.filter(({ kind }) => kind === 'contact'), _lmPanelRec: recId });
  _lmRenderSearch();
}

function foundRow({ id, name, sub }: Linkable): Html {
  const wanted = search._lmState?.wanted;
  const add = button({ label: '+ Add', small: true, press: wanted ? call('_lmWantedResolve', wanted, id, element) : call('_lmAdd', id) });
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${sub}</span>`,
    actions: search._lmAdded.has(id) ? html`<span class="ok">✓ Added</span>` : add,
  });
}

export function _lmRenderSearch(): void {
  const found = search._lmProsRs;
  if (found) show('lmSearch', found.length ? html`${found.map(foundRow)}` : 'No matching contacts.');
}

/** Looks for the contact behind somebody who is to be found. */
export async function _lmWantedFind(key: string, name: string): Promise<void> {
  const input = box('lmSearch');
  if (!input) return;
  input.value = name;
  input.focus();
  await _lmSearch(key);
}

/** Looks for contacts around the place in the box. */
export async function _lmNearby(): Promise<void> {
  const [q, recId] = [box('lmNear')?.value.trim() ?? '', listOpen()];
  noteQuery('lmNear', q);
  show('lmNear', 'Searching…');
  const answer = await ask(nearbyContacts, { recordId: recId, ...(q && { q }) });
  if (listOpen() !== recId) return;
  search._lmNearRs = null;
  if (!answer.ok) return show('lmNear', answer.error || 'search failed');
  if (answer.noGeo) return show('lmNear', 'Type a city/state above — a list has no location of its own.');
  const where = [answer.city, answer.state].filter(Boolean).join(', ');
  if (!answer.contacts.length) return show('lmNear', `No un-listed contacts around ${where}.`);
  Object.assign(search, { _lmNearRs: answer.contacts, _lmNearWhere: where, _lmNearLastQ: q, _lmPanelRec: recId });
  _lmRenderNear();
}

export function _lmRenderNear(): void {
  const near = (search._lmNearRs ?? []).filter(({ id }) => !search._lmAdded.has(id));
  if (!search._lmNearRs) return;
  const one = ({ id, name, company, city }: (typeof near)[number]): Html =>
    html`<div class="li">${checkbox({ label: name, value: id, more: { name: 'lmNearPick' } })}<span class="muted cut grow">${[company, city].filter(Boolean).join(' · ')}</span></div>`;
  show(
    'lmNear',
    html`<div class="near-head"><span class="muted">${near.length} around ${search._lmNearWhere}</span>${button({ label: 'Add the ticked', small: true, press: call('_lmAddNear', element) })}</div>${near.map(one)}`,
  );
}

/** Shows what was searched for again after the card was drawn anew, as long as its list is open. */
export function _lmRestorePanels(): void {
  if (search._lmPanelRec !== listOpen()) return;
  if (search._lmProsRs) noteQuery('lmSearch', search._lmLastQ);
  if (search._lmNearRs) noteQuery('lmNear', search._lmNearLastQ);
  _lmRenderSearch();
  _lmRenderNear();
}
