/** The page of this line of work: buyers' and sellers' pages, the Vozi Zevirs of showing days, and where listings come from. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, chip, empty, pageHead, pill, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { counted } from '#core/shared/counted.ts';
import { type ZevirRow, zevirDays } from '#packs/showings/shared/showing-day.ts';
import { type UnpublishedZone, unpublishedZones } from '../../shared/buyer-zone.ts';
import { byId } from '../zone-edit/find.ts';
import { _reDupesCheck, _reSiteLine } from './sites.ts';

const kinds = new Set(['buyer_zone', 'seller_zone']);

/** The days whose Vozi Zevir was published, the cleared ones too. */
export let _reZevirDays: ZevirRow[] = [];
let unread: string | undefined;
let showsCleared = false;
let drafts: UnpublishedZone[] = [];
let draftsError = '';
let isRead = false;

function frame(): Html {
  const actions = html`${button({ label: 'Answer from your phone', icon: 'phone', press: call('_agentLink', false, element) })}
    ${button({ label: 'Seller page', icon: 'plus', press: call('_reZonesNew', 'seller_page') })}
    ${button({ label: 'Rudi Zadu', icon: 'plus', kind: 'primary', press: call('_reZonesNew', 'home_zone') })}`;
  return html`${pageHead({ title: 'Zones', actions })}<div id="reZonesMount"><div id="agConsole" role="status"></div>
    <p class="card-note sm muted"><span id="reSiteLine"></span> <button type="button" id="listingsDupeBtn" class="btn small" onclick="${call('_reDupesOpen')}" hidden></button></p>
    <p class="card-note sm muted" id="reCtyLine"></p>
    ${card({ title: 'Rudi Zadus and seller pages', actions: button({ label: 'Refresh', small: true, press: call('_reZonesLoad') }), body: html`<div id="reZonesRooms">${waitingRows({ title: 'Loading zones…', rows: 3 })}</div>` })}
    ${card({ title: 'Vozi Zevirs', body: html`<div id="reZonesZevirs">${waitingRows({ rows: 2, marks: false })}</div>` })}</div>`;
}

export async function openZonesPage(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#reZonesMount')) place.innerHTML = frame().text;
  await _reZonesLoad();
}

/** Begins a page for a buyer or a seller where that is done: on the start page. */
export async function _reZonesNew(action: 'home_zone' | 'seller_page'): Promise<void> {
  if (await on._zvsWizCtx().come()) await on._zvsChip(action);
}

/** Reads everything on the page again. */
export async function _reZonesLoad(): Promise<void> {
  if (!byId('reZonesMount')) return;
  void _reSiteLine();
  void _reDupesCheck();
  void on._reCtyLine();
  await Promise.all([readZones(), readZevirs()]);
}

/** Follows what was written here, without asking the service what is new there. */
export async function refreshZonesPage(): Promise<void> {
  await Promise.all([readZones(() => on._saRoomsRead()), readZevirs()]);
}

async function readZones(read = (): Promise<void> => on._saLoadProspectRooms(true)): Promise<void> {
  const [without] = await Promise.all([ask(unpublishedZones, {}), read()]);
  if (without.ok) drafts = without.zones;
  draftsError = without.ok ? '' : without.error;
  isRead = true;
  _reZonesPaintRooms();
}

const draftRow = ({ id, name, people }: UnpublishedZone): Html =>
  row({
    title: html`<span class="cut">${name}</span> ${pill('Not published', 'muted')}`,
    detail: people || 'Nobody is on it yet',
    press: call('_zvsZoneOpen', id),
    actions: button({ label: 'Delete', small: true, kind: 'quiet', press: call('_reZoneDelete', id, '', name) }),
  });

/** The published pages, and those that never were. */
export function _reZonesPaintRooms(): void {
  const place = byId('reZonesRooms');
  if (!place || !isRead) return;
  const { rooms, items, error } = on._saRoomsData;
  const own = rooms.filter(({ entityType = '' }) => kinds.has(entityType));
  const known = new Set(own.map(({ entityId }) => entityId));
  const others = drafts.filter(({ id }) => !known.has(id));
  const byZone = Map.groupBy(items, ({ roomId }) => roomId);
  const why = error || draftsError;
  const failure = why && empty({ text: `The pages could not be read: ${why}`, action: tryAgain(call('_reZonesLoad')), alert: true });
  const none = empty({
    text: 'No Rudi Zadu yet. Give a buyer their own page, with the homes that fit them.',
    action: button({ label: 'New Rudi Zadu', small: true, kind: 'line', press: call('_reZonesNew', 'home_zone') }),
  });
  const isEmpty = !own.length && !others.length;
  place.innerHTML = html`${failure || (isEmpty && none)}${own.length > 0 && on._saZonesBodyHtml(own, byZone)}${others.map(draftRow)}`.text;
}

async function readZevirs(): Promise<void> {
  const answer = await ask(zevirDays, {});
  unread = answer.ok ? undefined : answer.error;
  if (answer.ok) _reZevirDays = answer.days;
  paintZevirs();
}

function zevirRow(day: ZevirRow): Html {
  const { id, name, date, people, zevirClosedAt, zevirClearedAt, zevirPreviewUrl } = day;
  const act = (label: string, press: ReturnType<typeof call>): Html => button({ label, small: true, press });
  const actions = zevirClearedAt
    ? act('Restore', call('_reZevirClear', id, true, element))
    : html`${zevirPreviewUrl && act('Preview', call('_zvsLink', zevirPreviewUrl))}
      ${zevirClosedAt ? act('Publish again', call('_reZevirRepublish', id, element)) : act('Unpublish', call('_reZevirUnpublish', id, name, element))}
      ${act('Clear', call('_reZevirClear', id, false, element))}`;
  return row({
    title: html`<span class="cut">${name || 'A showing day'}</span> ${zevirClosedAt ? pill('Closed', 'muted') : pill('Live', 'green')}`,
    detail: [nearDay(date), people].filter(Boolean).join(' · '),
    press: call('_sdfDay', id),
    actions,
  });
}

export function paintZevirs(): void {
  const place = byId('reZonesZevirs');
  if (!place) return;
  const [listed, cleared] = [_reZevirDays.filter((one) => !one.zevirClearedAt), _reZevirDays.filter((one) => one.zevirClearedAt)];
  const closed = listed.filter(({ zevirClosedAt }) => zevirClosedAt).length;
  const fold = cleared.length > 0 && chip({ label: `Cleared (${cleared.length})`, on: showsCleared, press: call('_reZevirFold') });
  const foot =
    (fold || closed > 0) &&
    html`<div class="card-foot">${fold}<span class="grow"></span>${closed > 0 && button({ label: `Clear ${counted(closed, 'closed page')}`, small: true, kind: 'quiet', press: call('_reZevirClearAll', element) })}</div>`;
  const failure =
    unread !== undefined &&
    empty({ text: `The showing days could not be read: ${unread}`, action: tryAgain(call('_reZonesLoad')), alert: true });
  const none =
    !listed.length &&
    !failure &&
    empty({
      text: 'No Vozi Zevir is out. Plan a showing day, and its buyers rate each home on one.',
      action: button({ label: 'Plan a showing day', small: true, kind: 'line', press: call('_sdfOpen', {}) }),
    });
  place.innerHTML = html`${failure}${none}${listed.map(zevirRow)}${foot}${showsCleared && cleared.map(zevirRow)}`.text;
}

export function _reZevirFold(): void {
  showsCleared = !showsCleared;
  paintZevirs();
}
