/** Ties a stop to the home that it is: picked from a list, found by its address, or made of it. */
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { placeFor } from '#core/page/kit/float.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch, type TypedSearch } from '#core/page/typing-pause.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { lineOf } from '#packs/homes/shared/address-key.ts';
import { contactIdOf } from '#packs/homes/shared/listing.ts';
import { dayPlace, pickPlaces, type PlaceRow } from '#packs/homes/shared/places.ts';
import type { Stop } from '../../shared/showing-day.ts';
import { _sdBlankStop, _sdCollect, _sdStops, changesOf, holdStops } from './hand.ts';
import { _sdHdrRefresh, _sdShrinkPhoto, changeStops } from './rows.ts';

/** The names under which imports write these values, without case, spaces and signs. */
export const _SD_FIELD_MAP: { readonly [wanted: string]: readonly string[] } = {
  address: ['address', 'streetaddress', 'propertyaddress', 'fulladdress', 'street', 'property'],
  town: ['town', 'city'],
  beds: ['beds', 'bedrooms', 'bed', 'br'],
  baths: ['baths', 'bathrooms', 'bath', 'ba'],
  price: ['listprice', 'price', 'askingprice', 'currentprice'],
  photo: ['photo', 'coverphoto', 'photourl', 'image'],
  headline: ['headline', 'tagline', 'subtitle'],
};
const plain = (name: string): string => name.toLowerCase().replaceAll(/[^a-z0-9]/g, '');

export function _sdReadField(record: object | null | undefined, want: string): string {
  const byName = new Map(Object.entries(record ?? {}).map(([name, value]) => [plain(name), text(value)]));
  for (const name of _SD_FIELD_MAP[want] ?? [plain(want)]) if (byName.get(name)) return byName.get(name)!;
  return '';
}

/** An address with the number of its flat, which lists have in a column of its own. */
const addressIn = (record: object | undefined): string => lineOf(_sdReadField(record, 'address'), record ?? {});

const fromLinks = ['address', 'town', 'beds', 'baths'] as const;
type Hop = Record<'address' | 'town' | 'beds' | 'baths' | 'agentContactId' | 'agentName', string>;

/** Whom a record names as its seller or owner: never the one who hears what buyers say. */
const sellersOf = (record: object): string[] => ['sellerRef', 'ownerRef'].map((field) => contactIdOf(firstText(record, field)));

/** What the records that a home is linked with say of it. One linked contact alone is its agent; of two, one may be the seller. */
export async function _sdResolveFromLinks(id: string, record: object = {}): Promise<Hop> {
  const found: Hop = { address: '', town: '', beds: '', baths: '', agentContactId: '', agentName: '' };
  const answer = await ask(recordLinks, { id });
  if (!answer.ok) return found;
  const sellers = new Set(sellersOf(record));
  for (const link of answer.links.filter(({ entityType }) => entityType !== 'contact')) {
    found.address ||= addressIn(link.record ?? link);
    for (const want of fromLinks) found[want] ||= _sdReadField(link.record ?? link, want);
    for (const seller of sellersOf(link.record ?? {})) sellers.add(seller);
  }
  const [agent, ...others] = answer.links.filter(({ entityType }) => entityType === 'contact');
  if (agent && !others.length && !sellers.has(agent.id)) Object.assign(found, { agentContactId: agent.id, agentName: agent.name });
  return found;
}

export const _sdHeadlineFrom = (beds: string, baths: string, headline: string): string =>
  [beds && `${beds} bd`, baths && `${baths} ba`, headline].filter(Boolean).join(' · ');

/** The address that a stop had from its home's record, by stop. */
export const addressOf: Map<string, string> = new Map();

/** Takes off a stop what it had from the home that it was before. */
function leaveHome(stop: Stop): void {
  const made = _sdHeadlineFrom(stop.beds ?? '', stop.baths ?? '', '');
  if (made && stop.headline?.startsWith(made)) stop.headline = '';
  Object.assign(stop, { address: '', town: '', price: '', beds: '', baths: '', agentContactId: '', photo: '' });
}

/** Makes a stop of a home on file, in place. What its record doesn't say stays as it was typed. */
export async function _sdStopFromRecord(
  { id, type, label = '' }: { id: string; type: string; label?: string },
  stop: Stop = _sdBlankStop(),
): Promise<Stop> {
  const answer = isTableName(type) ? await ask(oneRecord, { type, id }) : undefined;
  const record: AnyRecord | undefined = answer?.ok ? answer.record : undefined;
  if (stop.listingId && stop.listingId !== id) leaveHome(stop);
  Object.assign(stop, { listingId: id, listingType: type });
  const read = (want: string): string => _sdReadField(record, want);
  const found = { address: addressIn(record), town: read('town'), price: read('price'), beds: read('beds'), baths: read('baths') };
  const named = firstText(record ?? {}, 'listingAgentRef', 'agentRef', 'buyerAgentRef');
  if (named.startsWith('contact:')) stop.agentContactId = named.slice('contact:'.length);
  if (!stop.agentContactId || fromLinks.some((want) => !found[want])) {
    const hop = await _sdResolveFromLinks(id, record);
    for (const want of fromLinks) found[want] ||= hop[want];
    stop.agentContactId ||= hop.agentContactId;
  }
  found.address ||= label.trim();
  for (const [field, value] of Object.entries(found)) if (value) stop[field as keyof typeof found] = value;
  const photo = (await on._phCoverDataUrl(type, id, _sdShrinkPhoto)) || (await _sdShrinkPhoto(read('photo')));
  if (photo) stop.photo = photo;
  stop.headline ||= _sdHeadlineFrom(stop.beds ?? '', stop.baths ?? '', read('headline'));
  addressOf.set(stop.id, stop.address ?? '');
  return stop;
}

/** Makes the stop of this row the home that was picked, unless the row is gone by then; `title` says how it came. */
export async function _sdApplyListing(
  at: number,
  option: { id: string; type: string; label?: string },
  title: string = `Linked to ${option.label || 'that record'}`,
): Promise<void> {
  const stop = _sdCollect()[at];
  if (!option.id || !stop) return;
  const filled = await _sdStopFromRecord(option, { ...stop });
  const stops = _sdCollect();
  if (!stops.some(({ id }) => id === stop.id)) return;
  // What was typed meanwhile stays.
  changeStops(stops.map((one) => (one.id === stop.id ? { ...one, ...changesOf(filled, stop) } : one)));
  const msg = filled.agentContactId ? undefined : 'No single contact on that record, so nobody is set to hear about this stop yet.';
  showToast({ kind: 'success', title, msg });
}

/** Lets the user pick the home of this row from those on file. */
export async function _sdPickListing(at: number): Promise<void> {
  holdStops(_sdCollect());
  const id = _sdStops[at]?.id;
  const find = async (q: string): Promise<(PlaceRow & { group: string })[]> => {
    const answer = await ask(pickPlaces, { q });
    return answer.ok ? answer.places.map((place) => ({ ...place, group: place.sub || place.kind })) : [];
  };
  if (!(await find('')).length) {
    const msg = 'Add a listing or a property first — or just type the address in.';
    return void showToast({ kind: 'error', title: 'No places to pick from', msg });
  }
  const says =
    'Your listings and properties. The address, price and beds come across, and the link stays so the feedback can find its way back.';
  on._etShowPickerModal('Pick the place', says, find, (place) =>
    _sdApplyListing(
      _sdStops.findIndex((stop) => stop.id === id),
      place,
    ),
  );
}

interface Found {
  place: Pick<PlaceRow, 'id' | 'type' | 'label'>;
  created: boolean;
}
/** The home at an address, made where none is on file; nothing when that failed, which is said. */
export async function _sdPlaceCreate(address: string, town = ''): Promise<Found | undefined> {
  const answer = await ask(dayPlace, { address, create: true, ...(town && { town }) });
  if (answer.ok && answer.place) return { place: answer.place, created: answer.created === true };
  showToast({ kind: 'error', title: 'Could not add that place', msg: (!answer.ok && answer.error) || 'unknown' });
  return undefined;
}

// The address box offers the homes on file while it is typed in.

const leastTyped = 3;
export const _sdPlaceT: { [at: number]: TypedSearch } = {};
export const _sdPlaceRows: { [at: number]: PlaceRow[] } = {};
export const _sdPlaceSel: { [at: number]: number } = {};

const boxOf = (at: number): HTMLInputElement | null => document.querySelector(`#sd_addr_${at}`);
const listOf = (at: number): HTMLElement | null => document.querySelector(`#sd_dd_${at}`);
const isOpen = (at: number): boolean => listOf(at)?.matches(':popover-open') ?? false;

export function _sdPlaceHide(at: number): void {
  _sdPlaceT[at]?.cancel();
  if (isOpen(at)) listOf(at)?.hidePopover();
  boxOf(at)?.setAttribute('aria-expanded', 'false');
}

export function _sdPlaceType(at: number): void {
  _sdHdrRefresh(at);
  const typed = boxOf(at)?.value.trim() ?? '';
  if (typed.length < leastTyped) return _sdPlaceHide(at);
  _sdPlaceT[at] ??= typedSearch(
    220,
    (q) => ask(dayPlace, { q }),
    (answer, q) => {
      if (boxOf(at)?.value.trim() === q) _sdPlaceShow(at, q, (answer.ok && answer.matches) || []);
    },
  );
  _sdPlaceT[at].search(typed);
}

export function _sdPlaceShow(at: number, typed: string, matches: readonly PlaceRow[]): void {
  const [list, box] = [listOf(at), boxOf(at)];
  if (!list || !box || document.activeElement !== box) return;
  const rows = (_sdPlaceRows[at] = matches.filter(({ id }) => id !== _sdStops[at]?.listingId));
  const entry = (index: number, sign: string, title: string, detail: string, isDim = false): Html => {
    const own = {
      id: `sd_dd_${at}_${index}`,
      class: isDim ? 'li muted' : 'li',
      role: 'option',
      onpointerenter: call('_sdPlaceHover', at, index),
      // Pressed and not clicked, so that the box keeps the focus.
      onpointerdown: call('_sdPlacePress', event, at, index),
    };
    return html`<div${attributes(own)}><span aria-hidden="true">${sign}</span><span class="two"><span class="cut">${title}</span><span class="cut">${detail}</span></span></div>`;
  };
  const found = rows.map(({ kind, label, sub, live }, index) => {
    const detail = [kind === 'listing' ? 'Listing' : 'Property', sub, live ? '' : 'not active'].filter(Boolean).join(' · ');
    return entry(index, kind === 'listing' ? '⌂' : '○', label, detail);
  });
  const why = rows.length ? 'Not one of these' : 'Nothing on file matches — the property and the listing are made for you';
  drawInto(list.id, html`${found}${entry(rows.length, '+', `Add “${typed}” as a new listing`, why, true)}`);
  if (!isOpen(at)) list.showPopover();
  box.setAttribute('aria-expanded', 'true');
  const { left, top } = placeFor(box.getBoundingClientRect(), list.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
  list.style.left = `${_zvZfix(left)}px`;
  list.style.top = `${_zvZfix(top)}px`;
  _sdPlaceHover(at, 0);
}

export function _sdPlaceHover(at: number, index: number): void {
  _sdPlaceSel[at] = index;
  for (const [place, option] of [...(listOf(at)?.children ?? [])].entries()) option.ariaSelected = String(place === index);
  boxOf(at)?.setAttribute('aria-activedescendant', `sd_dd_${at}_${index}`);
}

export function _sdPlacePress(press: PointerEvent, at: number, index: number): void {
  press.preventDefault();
  void _sdPlaceChoose(at, index);
}

/** False when the key was for the open list. */
export function _sdPlaceKey(press: KeyboardEvent, at: number): boolean {
  if (!isOpen(at)) return true;
  const [count, marked] = [(_sdPlaceRows[at]?.length ?? 0) + 1, _sdPlaceSel[at] ?? 0];
  if (press.key === 'ArrowDown') _sdPlaceHover(at, (marked + 1) % count);
  else if (press.key === 'ArrowUp') _sdPlaceHover(at, (marked + count - 1) % count);
  else if (press.key === 'Enter') void (_sdPlaceT[at]?.answers(boxOf(at)?.value.trim() ?? '') !== false && _sdPlaceChoose(at, marked));
  else if (press.key === 'Escape') _sdPlaceHide(at);
  else return true;
  press.preventDefault();
  press.stopPropagation();
  return false;
}

/** Takes an entry of the open list; the one after the last home makes a new one of what was typed. */
export async function _sdPlaceChoose(at: number, index: number): Promise<void> {
  const [place, typed] = [_sdPlaceRows[at]?.[index], boxOf(at)?.value.trim() ?? ''];
  _sdPlaceHide(at);
  if (place) return _sdApplyListing(at, place);
  const { id, town, listingId } = _sdCollect()[at] ?? {};
  // The town of a home that the stop was before says nothing of this one.
  const found = typed ? await _sdPlaceCreate(typed, listingId ? '' : town) : undefined;
  if (!found) return;
  const title = `${found.created ? 'Listing added' : 'Already on file'}: ${found.place.label || typed}`;
  const row = _sdCollect().findIndex((stop) => stop.id === id);
  await _sdApplyListing(row, found.place, title);
}
