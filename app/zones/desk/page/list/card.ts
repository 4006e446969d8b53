// The Zones card: every zone, and what happened in the one that is open.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, card, chip, empty, icon, iconButton, pill, row, tabs, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { roomInbox, type ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import { closesAt, zoneList, type ZoneRow } from '#zones/hub/shared/zone.ts';
import { kindOf, zoneName } from '../../shared/kinds.ts';
import { waiting } from '../../shared/needs.ts';
import { _saRiWhen, paint } from '../drawing.ts';
import { _SA_ZKINDS, _zvZoneRowLogoWants, kindPill, statePill, zoneTile } from '../kinds.ts';
import { actRow } from './act-row.ts';
import { isAnyListDrawn, otherListShown } from './other-lists.ts';
import { _zvRiDigestHtml } from './visitors.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The zone that is open in the list; other screens set it too. */
    _saRoomOpenId?: string;
  }
}

/** What was read last; `error` says why nothing newer could be. */
export const _saRoomsData: { rooms: ZoneRow[]; items: ZoneEvent[]; unanswered: number; newCount: number; error: string } = {
  error: '',
  rooms: [],
  items: [],
  unanswered: 0,
  newCount: 0,
};
/** By zone, which part of its activity shows. */
export const _saRoomSeg: Record<string, 'todo' | 'all'> = {};
const reading = { latest: 0, isDone: false };

export function _saZonePref(name: 'kind' | 'arch', value?: string): string {
  if (value !== undefined) keep(`zovira_zones_${name}`, value);
  return kept(`zovira_zones_${name}`) ?? (name === 'kind' ? 'all' : '');
}

/** What the list on screen is made of: all zones, or those of one line of work. */
let inList: readonly ZoneRow[] = [];

/** The kind that the list is narrowed to; one that none of its zones has narrows nothing. */
function chosenKind(): string {
  return inList.some((zone) => kindOf(zone) === _saZonePref('kind')) ? _saZonePref('kind') : 'all';
}
const isChosen = (zone: ZoneRow, kind: string): boolean => kind === 'all' || kindOf(zone) === kind;

export function unpublishedZones(): ZoneRow[] {
  const kind = chosenKind();
  return inList.filter((zone) => isChosen(zone, kind) && !zone.archivedAt && !zone.published && !zone.teamZone);
}

function activityOf(zone: ZoneRow, items: ZoneEvent[]): Html {
  const { id } = zone;
  const segment = _saRoomSeg[id] ?? (zone.teamZone ? 'all' : 'todo');
  const needed = new Set(waiting(items.map((item) => ({ ...item, isNew: item.isNew || wasNew.has(item.at) }))).map(({ item }) => item.at));
  const todo = items.filter(({ at }) => needed.has(at));
  const offered = [
    { key: 'todo', label: 'Needs you', news: todo.length },
    { key: 'all', label: 'Everything' },
  ];
  const shown = segment === 'todo' ? todo : items;
  return html`<div class="zone-open">${tabs({ label: 'Activity', tabs: offered, on: segment, press: (key) => call('_saRoomSegment', id, key) })}${on._zvZoneCampBtn(zone)}
    ${shown.length ? _zvRiDigestHtml(shown, actRow) : empty({ text: items.length ? 'Nothing waits on you here.' : 'Nobody has been here yet.' })}</div>`;
}

/** Its owner sees the page where they edit it. */
const pageLink = ({ teamZone, published, url }: ZoneRow): Html | false =>
  Boolean(teamZone && published && url) &&
  html`<a class="btn icon" href="${url}" target="_blank" rel="noopener noreferrer" title="Open the page" aria-label="Open the page">${icon('external')}</a>`;

function controlsOf(zone: ZoneRow, name: string): Html {
  const { id, entityId = '', entityType = '', variant = '', teamZone, published, archivedAt } = zone;
  const controls = [
    !teamZone && ({ label: 'Edit', icon: 'pencil', press: call('_roomManage', id, entityId, entityType, variant) } as const),
    !teamZone && published && ({ label: 'Share', icon: 'share', press: call('_roomShare', id) } as const),
    { label: 'Usage', icon: 'chart', press: call('_roomUsageOpen', id) } as const,
    !teamZone && published && ({ label: 'Unpublish', icon: 'eyeoff', press: call('_saRoomUnpublish', id, name) } as const),
    {
      label: archivedAt ? 'Bring back' : 'Archive',
      icon: archivedAt ? 'undo' : 'archive',
      press: call('_saZoneArchive', id, !archivedAt),
    } as const,
    { label: 'Delete', icon: 'trash', press: call('_saRoomDelete', id, name) } as const,
  ];
  const [first, ...others] = controls.map((control) => (control ? iconButton(control) : html`<span></span>`));
  return html`<span class="zone-controls">${pageLink(zone) || first}${others}</span>`;
}

function zoneRow(zone: ZoneRow, items: ZoneEvent[] = []): Html {
  const { id, published, newCount, unanswered, views, lastViewName, lastViewAt, syncError, stillOpen } = zone;
  const [name, isOpen] = [zoneName(zone), id === on._saRoomOpenId];
  const visits = views
    ? counted(views, 'visit') + phrase(' · last ', [lastViewName, _saRiWhen(lastViewAt)].filter(Boolean).join(', '))
    : 'No visit yet';
  const trouble = stillOpen
    ? `The page goes down as soon as the service answers: ${stillOpen}`
    : syncError && `Not up to date: ${syncError}`;
  const line = row({
    mark: zoneTile(name, _zvZoneRowLogoWants(zone) && zone.entityId),
    title: html`<span class="cut">${name}</span>${kindPill(kindOf(zone))}${statePill({ isUp: published, hasExpired: closesAt(zone) < Date.now(), stillOpen })}
      ${newCount > 0 && pill(`${newCount} NEW`)}${unanswered > 0 && pill(`${unanswered} unanswered`, 'amber')}`,
    detail: html`<span class="cut">${phrase('From ', zone.sharedBy, ' · ')}${zone.title !== name && phrase('', zone.title, ' · ')}${visits}</span>${trouble && html`<span class="cut late">${trouble}</span>`}`,
    press: call('_saRoomToggle', id),
    actions: html`${controlsOf(zone, name)}${iconButton({ label: isOpen ? 'Fold' : 'Expand', icon: isOpen ? 'up' : 'down', press: call('_saRoomToggle', id), more: { 'aria-expanded': String(isOpen) } })}`,
    more: { 'data-zone': id },
  });
  return html`${line}${isOpen && activityOf(zone, items)}`;
}

export function _saZonesBodyHtml(rooms: ZoneRow[], byZone: Map<string | undefined, ZoneEvent[]>): Html {
  inList = rooms;
  const [kind, isFoldOpen, spare] = [chosenKind(), _saZonePref('arch') === '1', unpublishedZones().length];
  const { listed = [], archived = [] } = Object.groupBy(
    rooms.filter((zone) => isChosen(zone, kind)),
    ({ archivedAt }) => (archivedAt ? 'archived' : 'listed'),
  );
  const filter = (key: string, label: string, title = ''): Html => {
    const figure = rooms.filter((zone) => !zone.archivedAt && isChosen(zone, key)).length;
    return chip({ label, figure, on: key === kind, press: call('_saZoneChoose', 'kind', key), more: { title } });
  };
  const kinds = _SA_ZKINDS.filter(([key]) => rooms.some((zone) => kindOf(zone) === key));
  const draw = (zone: ZoneRow): Html => zoneRow(zone, byZone.get(zone.id));
  const fold = button({
    label: `Archived (${archived.length})`,
    icon: isFoldOpen ? 'down' : 'right',
    kind: 'quiet',
    press: call('_saZoneChoose', 'arch', isFoldOpen ? '0' : '1'),
  });
  return html`<div class="zone-bar">${filter('all', 'All')}${kinds.map(([key, plural, description]) => filter(key, plural, description))}<span class="grow"></span>
      ${spare > 0 && button({ label: `Archive ${spare} unpublished`, small: true, kind: 'quiet', press: call('_saZoneArchiveMany') })}</div>
    ${listed.map(draw)}${archived.length > 0 && html`<div class="card-foot">${fold}</div>${isFoldOpen && archived.map(draw)}`}`;
}

function body(): Html {
  const { rooms, items, error } = _saRoomsData;
  if (!reading.isDone) return waitingRows({ title: 'Loading zones…', rows: 3 });
  const failure =
    error && empty({ text: `The zones could not be read: ${error}`, action: tryAgain(call('_saLoadProspectRooms')), alert: true });
  if (rooms.length)
    return html`${failure}${_saZonesBodyHtml(
      rooms,
      Map.groupBy(items, ({ roomId }) => roomId),
    )}`;
  return (
    failure ||
    empty({
      text: html`<span>No zones published yet. Open a company’s <b>Zone</b> tab, or the <b>↗ Zone</b> button on a contact, to publish one.</span>`,
    })
  );
}

export function _saRoomsRender(): void {
  const list = otherListShown();
  if (list) return list.draw();
  if (!document.getElementById('saProspectRooms')) return;
  const { rooms, unanswered, newCount } = _saRoomsData;
  const live = rooms.filter((zone) => zone.published && !(closesAt(zone) < Date.now())).length;
  const digestHint = 'One email a day summarizing zone activity - pick who on your team gets it';
  const drawn = card({
    title: html`<span class="zone-title">${icon('globe')}Zones${live > 0 && pill(`${live} LIVE`, 'green')}${unanswered > 0 && pill(`${unanswered} UNANSWERED`, 'amber')}</span>`,
    actions: html`${newCount > 0 && button({ label: 'Mark all seen', small: true, press: call('_saRiSeenAll', element) })}
      ${button({ label: 'Daily digest', small: true, press: call('_saDigestOpen'), more: { title: digestHint } })}
      ${button({ label: 'Refresh', small: true, press: call('_saLoadProspectRooms') })}`,
    body: html`<p class="zone-note">A hosted page per account. Open one to see everything that happened inside it — who looked, what they clicked off, what they asked. Answer and reply without leaving here.</p>${body()}`,
  });
  // The settings for every zone stand in the same mount, and stay as they are when the card is drawn anew.
  paint('saProspectRooms', html`<div id="saZonesCard"></div>`);
  paint('saZonesCard', drawn);
  if (!document.querySelector('#saZonesCard + *')) on._zvZdDraw();
}

/** What was new in the open zone when it was opened: opening marks it seen, and it must not vanish as it is being read. */
export const wasNew: Set<string> = new Set();

/** What can't be read stays as it was read last. */
export async function readZones(sent: { sync?: string } = {}): Promise<void> {
  const list = await ask(zoneList, sent);
  const turn = ++reading.latest;
  const inbox = await ask(roomInbox, { replies: '1' });
  if (turn !== reading.latest) return;
  if (list.ok) _saRoomsData.rooms = list.rooms;
  if (inbox.ok) Object.assign(_saRoomsData, { items: inbox.items ?? [], unanswered: inbox.unanswered ?? 0, newCount: inbox.newCount ?? 0 });
  _saRoomsData.error = !list.ok ? list.error : !inbox.ok ? inbox.error : '';
  reading.isDone = true;
  _saRoomsRender();
}

export async function _saLoadProspectRooms(silent = false): Promise<void> {
  if (!isAnyListDrawn()) return;
  if (!silent) {
    reading.isDone = false;
    _saRoomsRender();
  }
  await readZones({ sync: '1' });
}

export function _saZoneChoose(name: 'kind' | 'arch', value: string): void {
  _saZonePref(name, value);
  _saRoomsRender();
}

export function _saRoomSegment(id: string, segment: string): void {
  _saRoomSeg[id] = segment === 'all' ? 'all' : 'todo';
  _saRoomsRender();
}
