// The list of all event pages, on a page of its own and among the shares.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, figure, pageHead, pill, row, sectionHead, tryAgain } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { isLive, type EventRoom } from '../../shared/room.ts';
import { eventRooms } from '../../shared/routes.ts';
import { whenLine } from '../../shared/when-line.ts';

/** Leads to the setup of an event, from any page. */
export async function _evtZoneNew(): Promise<void> {
  if (await on._zvsWizCtx().come()) await on._zvsChip('event');
}

/** As last read. */
export let _evtRooms: EventRoom[] = [];

function pageRow(room: EventRoom): Html {
  const { id, title = '', when = '', url = '', eventType = 'marketing_event', eventId = '', views = 0, regCount = 0 } = room;
  const live = isLive(room);
  const link = live ? url.replace(/^https?:\/\//, '') : 'The public link does not work';
  // An event that comes back each year has its name on several pages.
  const detail = html`<span class="cut">${[when && whenLine(when), link].filter(Boolean).join(' · ')}</span>`;
  return row({
    title: title || 'Event page',
    detail,
    figure: html`${figure(regCount)} <span class="muted">registered</span>`,
    detailFigure: html`${counted(views, 'view')}`,
    press: call('_openEntityPage', eventType, eventId),
    actions: html`${pill(live ? 'Live' : 'Taken down', live ? 'green' : 'muted')}
      ${live && button({ label: 'Copy', small: true, press: call('_eventRoomCopy', id, element) })}
      ${live && button({ label: 'Stop sharing', small: true, press: call('_eventRoomUnpublish', id, element) })}
      ${button({ label: 'Delete', small: true, press: call('_eventRoomDelete', id, element) })}`,
  });
}

/** The list is kept also where it isn't shown: others count the pages in it. */
async function fill(id: string, retry: Html): Promise<void> {
  const answer = await ask(eventRooms, {});
  const place = document.getElementById(id);
  if (!answer.ok) return void (place && (place.innerHTML = empty({ text: answer.error, action: retry, alert: true }).text));
  _evtRooms = answer.rooms.toSorted(
    (a, b) => Number(isLive(b)) - Number(isLive(a)) || (b.createdAt ?? '').localeCompare(a.createdAt ?? ''),
  );
  if (!place) return;
  const none = empty({ text: 'No event page yet. Set one up with New event page, or open an event and publish its page.' });
  place.innerHTML = (_evtRooms.length ? html`${_evtRooms.map(pageRow)}` : none).text;
}

export function _eventRoomsLoad(): Promise<void> {
  return fill('evtRoomsBody', tryAgain(call('_eventRoomsLoad')));
}

/** The same among the shares, where they have a heading of their own. */
export async function _saLoadEventPages(): Promise<void> {
  await fill('saEventPages', tryAgain(call('_saLoadEventPages')));
  const place = document.getElementById('saEventPages');
  if (place && _evtRooms.length)
    place.insertAdjacentHTML('afterbegin', sectionHead({ title: 'Event pages', count: _evtRooms.length }).text);
  else if (place && !place.querySelector('button')) place.replaceChildren();
}

/** Shows what became of a page wherever the list is on screen. */
export async function eventPagesChanged(): Promise<void> {
  if (document.getElementById('evtRoomsBody')) await _eventRoomsLoad();
  if (document.getElementById('saEventPages')) await _saLoadEventPages();
}

export function openEventPages(place: HTMLElement): Promise<void> {
  const actions = html`${button({ label: '↻ Pull registrations', press: call('_eventRoomPull', element) })}
    ${button({ label: 'New event page', kind: 'primary', press: call('_zvEventSetup') })}`;
  place.innerHTML = html`${pageHead({ title: 'Event pages', actions })}<div id="evtRoomsBody" class="event-pages"></div>`.text;
  return _eventRoomsLoad();
}
