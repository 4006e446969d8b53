// Visits and reading, folded into one card a person.
import { call, element, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, icon } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { _zvRiDigest, type Bucket, type Visitor } from '../../shared/act-digest.ts';
import { _saRiWhen, dayText } from '../drawing.ts';

type Render = (item: ZoneEvent) => Html;
const mostChips = 14;
const openCards = new Set<string>();
/** By card, what draws its full list, which may be long and is seldom opened. */
const lists = new Map<string, () => Html>();
let sought = { roomId: '', at: '', until: 0 };

/** For the next seconds, the card that holds this entry opens by itself. */
export function seek(roomId: string, at: string): void {
  sought = { roomId, at, until: Date.now() + 8000 };
}

function chips(verb: string, buckets: Bucket[]): Html | false {
  const one = ({ label, n, last }: Bucket): Html =>
    html`<span class="grade" title="${verb} ${n > 1 ? `${n} times` : 'once'}${phrase(', last ', dayText(last))}">${label}${n > 1 && ` ×${n}`}</span>`;
  const left = buckets.length - mostChips;
  return (
    buckets.length > 0 &&
    html`<div class="zone-chips sm"><span class="muted">${verb}</span>${buckets.slice(0, mostChips).map(one)}${left > 0 && `+${left} more`}</div>`
  );
}

function visitorCard({ key: person, roomId, name, items, views, first, last, read, opened, played }: Visitor, render: Render): Html {
  const key = `${roomId}|${person}`;
  const id = `riCard_${encodeURIComponent(key)}`;
  const isOpen = openCards.has(key) || (Date.now() < sought.until && roomId === sought.roomId && items.some(({ at }) => at === sought.at));
  lists.set(key, () => html`${items.map(render)}`);
  return html`<div class="zone-act">${avatar({ name, size: 20 })}<div class="grow">
    <div class="row"><b>${name}</b><span class="muted grow">${views ? counted(views, 'visit') : 'no visit recorded'} · ${[...new Set([dayText(first), dayText(last)])].join(' to ')}</span>
      <span class="sm muted">last here ${_saRiWhen(last)}</span></div>
    ${chips('Read', read)}${chips('Opened', opened)}${chips('Played', played)}
    <button type="button" class="btn small quiet zone-each" aria-expanded="${String(isOpen)}" title="Every visit and everything read, one line each" onclick="${call('_zvRiDigestToggle', id, element, key, event)}">
      ${icon('right', 's')}<span>Show each one (${items.length})</span><span>Hide the list</span></button>
    <div id="${id}" class="zone-each-list">${isOpen && items.map(render)}</div></div></div>`;
}

export function _zvRiDigestHtml(items: ZoneEvent[], render: Render): Html {
  const { active, people } = _zvRiDigest(items);
  const caption = (words: string, count: number): Html | false =>
    active.length > 0 && people.length > 0 && html`<h3 class="zone-note">${words} (${count})</h3>`;
  return html`${caption('Asked, sent or done', active.length)}${active.map(render)}
    ${caption('Visits and reading', items.length - active.length)}${people.map((person) => visitorCard(person, render))}`;
}

export function _zvRiDigestToggle(cardId: string, control: HTMLElement, key: string, press?: Event): void {
  press?.stopPropagation();
  const opens = control.ariaExpanded !== 'true';
  openCards[opens ? 'add' : 'delete'](key);
  control.ariaExpanded = String(opens);
  const list = document.getElementById(cardId);
  if (list) list.innerHTML = (opens && lists.get(key)?.().text) || '';
}
