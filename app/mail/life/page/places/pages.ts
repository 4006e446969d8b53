/** The businesses of the user's own life, and the people who write. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, empty, pageHead, tabs, tryAgain } from '#core/page/kit.ts';
import { tints } from '#core/page/kit/portrait.ts';
import { initials } from '#core/shared/initials.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { inferPlaces, listPeople, listPlaces, mostPeople, type PlaceCard } from '../../shared/places.ts';
import { onOtherSide } from '../other-side.ts';
import { _placeKindList, loadKinds } from './kinds.ts';

export interface CardMark {
  logo?: string;
  color?: string;
  initials?: string;
}

/** The faded mark behind a card: the brand's own, else its initials. */
export function _placeWatermark({ logo, color = 'var(--muted)', initials: letters }: CardMark): Html {
  if (logo)
    return html`<img${attributes({ class: 'life-mark', src: logo, alt: '', 'aria-hidden': 'true', loading: 'lazy', draggable: 'false' })} />`;
  return html`<span class="life-mark letters" aria-hidden="true" data-letters="${letters || '?'}" style="color:${color}"></span>`;
}

const tintOf = (name: string): string => tints[[...name].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % tints.length]!;

export function _placeCard({ id, type, name, detail, logo, kind, unread, lastAt }: PlaceCard): Html {
  const open = type ? call('_openEntityPage', type, id) : call('_inboxShowView', 'people', id);
  const label = _placeKindList.find(({ key }) => key === kind)?.label ?? kind;
  const pick = { type: 'button', class: 'life-kind', title: 'Change the category', onclick: call('_placeKindPick', id, kind, element) };
  return html`<article class="life-card">
    ${_placeWatermark({ logo, color: tintOf(name), initials: initials(name) })}
    <button type="button" class="life-open" onclick="${open}"><b class="cut">${name}</b><span class="cut muted">${detail}</span></button>
    <footer>${kind && html`<button${attributes(pick)}>${label} ▾</button>`}<span class="grow"></span>${unread > 0 && html`<b>${unread} unread</b>`}<span class="num muted">${nearDay(lastAt)}</span></footer>
  </article>`;
}

/** Work has no page of places, so there the people stand alone. */
const pagesOf = (shown: 'places' | 'people'): Html => {
  if (on._zvUiMode() !== 'life') return html``;
  const both = [
    { key: 'places', label: 'Places' },
    { key: 'people', label: 'People' },
  ];
  return tabs({ label: 'Places and people', tabs: both, on: shown, press: (key) => call('goPanel', key) });
};

let shownKind = '';
let drawings = 0;

export function _placesOpen(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#placesBody')) {
    const sort = button({ label: '↻ Re-sort', small: true, kind: 'line', press: call('_placesScanGo', element) });
    place.innerHTML =
      html`${pageHead({ title: 'Places', actions: sort })}${pagesOf('places')}<div id="placesBody" class="life-page"></div>`.text;
  }
  return _placesRenderPage();
}

/** Draws the places anew, those of one kind where `kind` names it. */
export async function _placesRenderPage(kind: string = shownKind): Promise<void> {
  const body = document.getElementById('placesBody');
  if (!body) return;
  shownKind = kind;
  const drawing = ++drawings;
  const [answer] = await Promise.all([ask(listPlaces, { mode: on._zvUiMode() }), loadKinds()]);
  if (drawing !== drawings) return;
  if (!answer.ok) {
    body.innerHTML = empty({ text: answer.error, alert: true, action: tryAgain(call('_placesRenderPage')) }).text;
    return;
  }
  const counts = Map.groupBy(answer.places, (place) => place.kind);
  const shown = counts.get(kind) ?? answer.places;
  const kinds = _placeKindList.filter(({ key }) => counts.has(key));
  const filter =
    kinds.length > 1 &&
    html`<div class="row life-filter">
    ${chip({ label: 'All', figure: answer.places.length, on: shown === answer.places, press: call('_placesRenderPage', '') })}
    ${kinds.map(({ key, label }) => chip({ label, figure: counts.get(key)!.length, on: shown !== answer.places && key === kind, press: call('_placesRenderPage', key) }))}
  </div>`;
  const none = empty({
    text: html`<span>No places yet. <b>↻ Re-sort</b> finds the shops, clinics and utilities that write to you.</span>`,
  });
  body.innerHTML = html`${filter}${shown.length ? html`<div class="life-grid">${shown.map(_placeCard)}</div>` : none}`.text;
}

export async function _placesScanGo(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Sorting…');
  const answer = await ask(inferPlaces, {});
  if (answer.ok) {
    const { provisioned, stamped, logos } = answer;
    const made = provisioned ? `${counted(provisioned, 'new account')} created · ` : '';
    showToast({ kind: 'success', title: 'Sorted', msg: `${made}${stamped} categorized · ${counted(logos, 'brand mark')} found.` });
  } else showToast({ kind: 'error', title: answer.error || 'Failed' });
  done();
  await on._placesRenderPage();
}

export function _peopleOpen(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#peopleBody')) place.innerHTML = html`<div id="peopleBody"></div>`.text;
  return _peopleRenderPage();
}

export async function _peopleRenderPage(): Promise<void> {
  const body = document.getElementById('peopleBody');
  if (!body) return;
  if (!body.childElementCount) body.innerHTML = empty({ text: 'Loading people…' }).text;
  const answer = await ask(listPeople, { mode: on._zvUiMode() });
  if (!answer.ok) {
    const failure = empty({ text: 'Could not load people.', alert: true, action: tryAgain(call('_peopleRenderPage')) });
    body.innerHTML = html`${pageHead({ title: 'People' })}${failure}`.text;
    return;
  }
  const { people, elsewhere } = answer;
  const unread = people.reduce((sum, person) => sum + person.unread, 0);
  const count = `${people.length}${people.length === mostPeople ? '+' : ''} people with mail history`;
  const none = elsewhere ? onOtherSide() : empty({ text: 'No one has emailed you yet — people appear here as mail arrives.' });
  body.innerHTML = html`${pageHead({ title: 'People' })}${pagesOf('people')}
    <div class="life-page"><p class="life-line muted">${count}${unread > 0 && html` · <b>${unread} unread</b>`}</p>
    ${people.length ? html`<div class="life-grid">${people.map(_placeCard)}</div>` : none}</div>`.text;
}
