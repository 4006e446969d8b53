/** Where the installed lines of work keep a highlighted text: on one of their records, or as the address that it is. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose, type ContextItem, selectionGroups } from '#core/page/context-menu.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { button, empty, facts, field, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { type AnyRecord, type TableName, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { oneRecord, recordList, saveRecord } from '#book/records/shared/record-routes.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import type { PackPlace } from '#packs/registry/shared/pack.ts';
import { type PlaceMatch, resolvePlace } from '../../shared/mail-clips.ts';
import { _placeLooksAddr, type StreetAddress } from '../../shared/street-address.ts';
import { _inboxClipField } from './account.ts';
import { _evtCtxSelText } from './pressed.ts';

function placeItem(text: string): ContextItem[] {
  const { place, engage } = on._packPlaces ?? {};
  if (!place?.type || !_placeLooksAddr(text)) return [];
  const labels = [engage?.label, place.label].filter(Boolean).join(' or ');
  const label = `Find or add this address${labels && ` — ${labels}`}…`;
  return [{ group: selectionGroups.packs, label, icon: 'home', run: _placeClipOpen }];
}

/** The items of the installed packs; none without a pack. */
export function packItems(text: string): ContextItem[] {
  const clips = on._packClips.map(({ key, label = 'Save to a record', icon = '' }): ContextItem => {
    return { group: selectionGroups.packs, label: `${label}…`, icon: isIcon(icon) ? icon : 'pencil', run: () => _packClipOpen(key) };
  });
  return [...placeItem(text), ...clips];
}

export let _placeClip: { addr: StreetAddress; matches: PlaceMatch[]; P: PackPlace; text: string } | null = null;

export function _placePartsHtml({ street, unit, city, state, zip }: StreetAddress): Html {
  const parts = Object.entries({ Street: street, Unit: unit, City: city, State: state, Zip: zip }).filter(([, part]) => part);
  const missing = !city && !state && html`<p class="soon">no city or state read — add them after it is created</p>`;
  return html`${parts.length > 0 && facts(parts)}${missing}`;
}

function placeBody({ addr, matches, P: { place, engage } }: NonNullable<typeof _placeClip>): Html {
  // A home and its listing have one name.
  const labelOf = (type: string): string => capital((type === engage?.type ? engage : place).label || 'Record');
  const known = ({ type, id, name }: PlaceMatch): Html =>
    row({ title: name, detail: `${labelOf(type)} on file at this address`, press: call('_placeOpen', type, id) });
  return html`${field({ label: 'Address', value: addr.line, input: call('_placeReRead'), more: { id: 'placeLine' } })}
    <div id="placeParts">${_placePartsHtml(addr)}</div>${matches.map(known)}
    <p class="lead-acts">${button({ label: 'To the account', press: call('_placeAsAccount') })}<span class="grow"></span>
      ${button({ label: `Add ${place.label}`, ...(!engage && { kind: 'primary' }), press: call('_placeCreate', false) })}
      ${engage && button({ label: `Add ${engage.label}`, kind: 'primary', press: call('_placeCreate', true) })}</p>`;
}

/** Reads the selection as an address, and shows what can be made of it. */
export async function _placeClipOpen(): Promise<void> {
  const [P, text] = [on._packPlaces, _evtCtxSelText];
  if (!P?.place) return;
  if (!text) return void showToast({ kind: 'warning', title: 'Highlight the address first' });
  _zvCtxClose();
  const answer = await ask(resolvePlace, { text, types: [P.place.type, P.engage?.type ?? []].flat() });
  if (!answer.ok) {
    const msg = 'A street number and a street name are what it looks for.';
    return void showToast({ kind: 'info', title: 'That does not read as an address', msg });
  }
  _placeClip = { addr: answer.addr, matches: answer.matches, P, text };
  on._roomMiniModal('This address', placeBody(_placeClip));
}

export function _placeOpen(type: string, id: string): Promise<void> {
  on._roomCloseMini();
  return on._openEntityPage(type, id);
}

let pause: ReturnType<typeof setTimeout> | undefined;

async function readAgain(): Promise<void> {
  const text = typed('placeLine');
  const answer = text ? await ask(resolvePlace, { text, types: [] }) : undefined;
  if (!answer?.ok || !_placeClip || text !== typed('placeLine')) return;
  _placeClip.addr = answer.addr;
  drawInto('placeParts', _placePartsHtml(answer.addr));
}

/** Reads the corrected line once its typing pauses. */
export function _placeReRead(): void {
  clearTimeout(pause);
  pause = setTimeout(() => void readAgain(), 350);
}

/** What a new record says of an address: in the fields that its pack names, else in those of the usual names. */
function _placeFields({ fields = {} }: PackPlace['place'], addr: StreetAddress): Record<string, string> {
  // The town has fields of its own: a home is known by its street and house number.
  const home = [addr.street, addr.unit && `#${addr.unit}`].filter(Boolean).join(' ');
  const parts = Object.entries({ ...addr, name: home, address: home }).filter(([part, text]) => text && part !== 'line');
  return Object.fromEntries(parts.map(([part, text]) => [fields[part] ?? part, text]));
}

async function create(what: PackPlace['place'], addr: StreetAddress): Promise<AnyRecord> {
  const saved = await ask(saveRecord, { type: tableName(what.type), record: _placeFields(what, addr) });
  if (!saved.ok) throw new Error(saved.error || 'could not create the record');
  return saved.record;
}

/** The building that is on file at an address; what is joined to it makes no second one. */
async function placeAt({ type }: PackPlace['place'], { line }: StreetAddress): Promise<string | undefined> {
  const answer = await ask(resolvePlace, { text: line, types: [type] });
  return answer.ok ? answer.matches[0]?.id : undefined;
}

const added = (label: string): string => `${capital(label || 'Record')} added`;

async function createBoth({ place, engage }: PackPlace, addr: StreetAddress, withEngage: boolean): Promise<void> {
  if (!withEngage || !engage?.type) {
    const { id } = await create(place, addr);
    showToast({ kind: 'success', title: added(place.label), msg: addr.line });
    return on._openEntityPage(place.type, id);
  }
  const onFile = await placeAt(place, addr);
  const placeId = onFile ?? (await create(place, addr)).id;
  const joined = await create(engage, addr).catch(() => {
    const label = engage.label || 'record';
    throw new Error(onFile ? `the ${label} could not be made` : `the building was created but the ${label} was not`);
  });
  if (engage.ref) {
    const pointer = { entityType: tableName(engage.type), entityId: joined.id, key: engage.ref, refType: place.type, refId: placeId };
    const linked = await ask(setRef, pointer);
    if (!linked.ok) throw new Error(`both were created, but not linked: ${linked.error}`);
  }
  showToast({
    kind: 'success',
    title: added(engage.label),
    msg: `${addr.line} — linked to the ${place.label || 'record'}`,
  });
  await on._openEntityPage(engage.type, joined.id);
}

/** Makes the record of an address and, with `withEngage`, the one that is joined to it. */
export async function _placeCreate(withEngage: boolean): Promise<void> {
  const clip = _placeClip;
  if (!clip?.addr.line) return;
  clearTimeout(pause);
  await readAgain();
  // A second press finds nothing left to make.
  if (clip !== _placeClip) return;
  _placeClip = null;
  on._roomCloseMini();
  try {
    await createBoth(clip.P, clip.addr, withEngage);
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not add it', msg: (error as Error).message });
  }
}

export async function _placeAsAccount(): Promise<void> {
  const line = typed('placeLine') || _placeClip?.addr.line || _evtCtxSelText;
  on._roomCloseMini();
  await _inboxClipField('companyAddress', line);
}

interface Choice {
  type: string;
  id: string;
  label: string;
  sub: string;
}
export let _packClip: { key: string; field: string; rows: Choice[]; text: string } | null = null;
const mostDrawn = 60;

/** Offers the records of a save target. */
export async function _packClipOpen(key: string): Promise<void> {
  const [target, text] = [on._packClips.find((one) => one.key === key), _evtCtxSelText];
  if (!target) return;
  if (!text) return void showToast({ kind: 'warning', title: 'Highlight the text first' });
  _zvCtxClose();
  const rows: Choice[] = [];
  for (const type of target.types) {
    const answer = await ask(recordList, { type: type as TableName });
    for (const record of 'records' in answer ? answer.records : []) {
      const label = firstText(record, 'name', 'address', 'title') || record.id;
      rows.push({ type, id: record.id, label, sub: firstText(record, 'listingStatus', 'status', 'city', 'town', 'showingDate') });
    }
  }
  if (!rows.length) return void showToast({ kind: 'info', title: target.empty || 'Nothing on file yet.' });
  rows.sort((a, b) => a.label.localeCompare(b.label));
  _packClip = { key, field: target.field, rows, text };
  const quoted = `“${text.slice(0, 300)}${text.length > 300 ? '…' : ''}”`;
  const find = field({
    label: 'Find one',
    bare: true,
    input: call('_packClipFilter', value),
    more: { id: 'packClipFind', placeholder: 'Find one', autofocus: true },
  });
  on._roomMiniModal(target.title || 'Pick a record', html`<p class="muted">${quoted}</p>${find}<div id="packClipList" class="wide"></div>`);
  _packClipFilter('');
}

export function _packClipFilter(text: string = typed('packClipFind')): void {
  const wanted = text.trim().toLowerCase();
  const found = (_packClip?.rows ?? []).filter(({ label, sub }) => `${label} ${sub}`.toLowerCase().includes(wanted));
  const one = ({ type, id, label, sub }: Choice): Html => row({ title: label, detail: sub, press: call('_packClipPick', type, id) });
  const more = found.length > mostDrawn && html`<p class="hint">and ${found.length - mostDrawn} more — type to narrow it</p>`;
  drawInto('packClipList', found.length ? html`${found.slice(0, mostDrawn).map(one)}${more}` : empty({ text: 'Nothing matches that.' }));
}

const flat = (text: string): string => text.replace(/\s+/g, ' ').trim();
const day = localFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' });

/** Adds the selection, dated, to the record that was picked. It replaces nothing, and says nothing twice. */
export async function _packClipPick(type: string, id: string): Promise<void> {
  const clip = _packClip;
  if (!clip?.text || !clip.field || !type || !id) return;
  on._roomCloseMini();
  const read = await ask(oneRecord, { type: type as TableName, id });
  if (!read.ok) return void showToast({ kind: 'error', title: 'Could not open that record', msg: read.error });
  const before = firstText(read.record, clip.field).trimEnd();
  if (flat(before).includes(flat(clip.text))) {
    showToast({ kind: 'info', title: 'Already on that record', msg: 'That text is there already — opening it…' });
    return on._openEntityPage(type, id);
  }
  const added = `From an email, ${day.format(new Date())}:\n${clip.text}`;
  const record = { id, [clip.field]: before ? `${before}\n\n${added}` : added };
  const saved = await ask(saveRecord, { type: type as TableName, record, existing: true });
  if (!saved.ok) return void showToast({ kind: 'error', title: 'Could not save that', msg: saved.error || 'could not save' });
  showToast({ kind: 'success', title: 'Saved', msg: 'Added to the record — opening it…' });
  await on._openEntityPage(type, id);
}
