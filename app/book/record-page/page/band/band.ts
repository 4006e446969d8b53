import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { headActions } from '#core/page/head-actions.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { avatar, logoTile } from '#core/page/kit/portrait.ts';
import { row } from '#core/page/kit/rows.ts';
import type { TableName } from '#core/shared/records.ts';
import { joinAddress } from '#book/records/shared/address-line.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { isCoreType } from '../core/core-types.ts';
import { _ccStatusBadge } from '../header/contact-status.ts';
import { customerPill } from '../header/customer.ts';
import { faceSlot, logoSlot, photoSlot } from '../images/slot.ts';
import { openRecord, type PageState } from '../page-state.ts';
import { markFieldSources } from '../sources/field-sources.ts';
import { ownAddress, propertyOf } from './address.ts';
import { designOf, loadCoreDesigns } from './design.ts';
import { type Fact, factsOf } from './facts.ts';
import { glyphOf } from './glyph.ts';
import { bandLookButton } from './look/menu.ts';
import { statCells, statsOf, writeStats } from './stats.ts';

/** Addresses of the properties that records name; empty while one is asked for, and for good when it can't be read. */
const properties = new Map<string, string>();

async function readProperty(type: string, id: string): Promise<void> {
  const answer = await ask(oneRecord, { type: type as TableName, id });
  if (!answer.ok) return;
  const { record } = answer;
  properties.set(
    `${type}:${id}`,
    joinAddress(
      firstText(record, 'address', 'street', 'name'),
      firstText(record, 'city'),
      firstText(record, 'state'),
      firstText(record, 'zip'),
    ),
  );
  const place = document.getElementById('edRecordHead');
  const state = openRecord();
  if (place && state) redrawHeader(place, state);
}

export function addressOf({ type, record }: PageState): string {
  const own = ownAddress(type, record);
  const property = own ? undefined : propertyOf(record);
  if (!property) return own;
  const known = properties.get(property.join(':'));
  if (known === undefined) {
    properties.set(property.join(':'), '');
    void readProperty(...property);
  }
  return known ?? '';
}

function pictureOf(record: PageState['record']): string | undefined {
  return firstText(record, 'companyLogo', 'logo', 'photo', 'photoUrl') || undefined;
}

/** The picture of a record, which is also the place to set it. */
function markOf({ type, id, record, scope }: PageState, name: string): Html {
  const picture = (type === 'contact' && on._zvContactPicture(id)) || pictureOf(record);
  const isOwn = scope !== 'room';
  if (type === 'contact' || type === 'lead') {
    const face = avatar({ name, picture, size: 44 });
    if (!isOwn) return face;
    return type === 'contact' ? photoSlot(face, id, name) : faceSlot(face, type, id, firstText(record, 'photo') !== '');
  }
  if (type === 'company' || type === 'partner' || type === 'vendor' || picture) {
    const logo = logoTile({ name, picture, size: 44 });
    return isOwn ? logoSlot(logo, type, id, type === 'company' ? 'companyLogo' : 'logo') : logo;
  }
  const glyph = html`<span class="glyph">${icon(glyphOf(type, on._edtDef(type)))}</span>`;
  return isOwn && !isCoreType(type) ? logoSlot(glyph, type, id, 'logo') : glyph;
}

function fact({ text, opens }: Fact, at: number): Html {
  const own = opens && { type: 'button', class: 'fact cut', title: `Open ${text}`, onclick: call('_openEntityPage', ...opens) };
  return html`${at > 0 && html`<i></i>`}${own ? html`<button${attributes(own)}>${text}</button>` : html`<span class="cut">${text}</span>`}`;
}

/** The parts of a contact's head that are known by name. */
const contactParts = { name: 'contactFullName', facts: 'contactJobTitle', address: 'contactAddress' };
const partsOf = (type: string): Partial<typeof contactParts> => (type === 'contact' ? contactParts : {});

function address({ type, id }: PageState, text: string): Html | '' {
  const [street, ...rest] = text.split(', ');
  const onMap = iconButton({ label: 'Show on the map', icon: 'place', small: true, press: call('_geoMapPop', type, id, text) });
  return (
    text &&
    html`<address${attributes({ id: partsOf(type).address })}>${street}${rest.length > 0 && html`<br />${rest.join(', ')}`}${onMap}</address>`
  );
}

/** The map stands behind the band's right end, where maps are switched on and the type's design wants one. */
function map(state: PageState, where: string): Html | '' {
  if (!where || !on._mkOn?.() || designOf(state.type)?.headMap === 'off') return '';
  const zoom = html`<span class="zoom">${iconButton({ label: 'Closer', icon: 'plus', small: true, press: call('_rcxZoom', 'rcxMap', -1) })}${iconButton({ label: 'Farther', icon: 'minus', small: true, press: call('_rcxZoom', 'rcxMap', 1) })}</span>`;
  return html`<div class="map" id="rcxMap" data-address="${where}"></div>${zoom}`;
}

/** Fills the map once the band stands in the page. */
export function drawMap(root: ParentNode): void {
  const place = root.querySelector<HTMLElement>('#rcxMap');
  if (place && !place.childElementCount) void on._mkPlace?.('rcxMap', place.dataset['address'] ?? '', { noZoom: true, padLeft: 0.2 });
}

/** What the record's own head offers, beside the row of buttons above it. */
function actions({ type, id, scope, record }: PageState, name: string): Html | '' {
  if (scope === 'room') return '';
  const offered = headActions({ type, id, record }).filter(Boolean);
  const title = 'All that is on file about this account, told in one piece';
  const report = button({ label: 'Report', icon: 'file', small: true, press: call('_companyReport', id, name), more: { title } });
  const isAccount = type === 'company' && on._zvUiMode() !== 'life';
  return isAccount || offered.length ? html`<span class="rcx-acts">${offered}${isAccount && report}</span>` : '';
}

function writeBand(state: PageState): Html {
  const { type, id, record } = state;
  const name = displayName(type, record) || id;
  const design = designOf(type);
  const hero = statsOf(type).map(({ key }) => key);
  const facts = factsOf(record, { name, hero, ...(design?.sub && { sub: design.sub }) });
  const where = addressOf(state);
  const pill = type === 'contact' ? _ccStatusBadge(firstText(record, 'status')) : type === 'company' && customerPill(id);
  const mark = markOf(state, name);
  const hasGlyph = mark.text.includes('<span class="glyph"');
  const parts = partsOf(type);
  const line =
    facts.length > 0 &&
    html`<p${attributes({ id: parts.facts })}>${!hasGlyph && icon(glyphOf(type, on._edtDef(type)), 's')}${facts.map(fact)}</p>`;
  return html`<div class="rc-band ${design?.band === 'slim' && 'slim'}" data-zv-pick="1" data-rc-accent="${design?.accent}">${mark}
    <div class="grow"><h1><span${attributes({ id: parts.name, class: 'edFlowName cut' })}>${name}</span>${pill}</h1>${line}</div>${actions(state, name)}${address(state, where)}${map(state, where)}${bandLookButton()}</div>`;
}

function staysInCard(type: string): boolean {
  return on._edInlineEdit || designOf(type)?.band === 'card';
}

/** The band as it stands in the details card: while cards are arranged, and where the type's design keeps it there. */
export function bandInCard(section: string, { type, id, record }: Pick<PageState, 'type' | 'id' | 'record'>): Html | '' {
  if (!/(^account|_details)$/.test(section) || !staysInCard(type)) return '';
  const state = { type, id, record, signals: on._entityDetailState?.signals ?? null };
  const name = displayName(type, record) || id;
  const facts = factsOf(record, { name }).map(({ text }) => text);
  const stats = statCells(state);
  const mark = type === 'contact' ? avatar({ name, picture: pictureOf(record) }) : logoTile({ name, picture: pictureOf(record) });
  return html`${row({ mark, title: name, detail: facts.join(', ') })}${stats.length > 0 && html`<dl class="slim">${stats}</dl>`}`;
}

/** What the head of a record's page holds: the band and the stats under it, unless its design keeps them in the card. */
export function writeHeader(state: PageState): Html {
  void loadCoreDesigns();
  if (staysInCard(state.type)) return html``;
  return html`${writeBand(state)}${writeStats(state)}`;
}

export function redrawHeader(place: Element, state: PageState): void {
  place.innerHTML = writeHeader(state).text;
  markFieldSources(place, state.type);
  drawMap(place);
}
