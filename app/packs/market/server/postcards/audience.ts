// Who gets the cards of a mailing: the owners of an area's homes, one row a mailbox.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { toCsv } from '#book/records/shared/sheet-files.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { homeKey } from '#packs/homes/shared/address-key.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import type { County } from '../../shared/county.ts';
import type { Scope } from '../../shared/neighbourhood.ts';
import type { Audience, AudienceSummary, Filters } from '../../shared/postcard.ts';
import { _nbhKey, _nbhLabel, _nbhWhere } from '../areas/hoods.ts';
import { _mktAreas } from '../areas/market.ts';
import { _ctyGeocode } from '../pull/owners.ts';
import { readRows, type RowsAsked } from '../rolls/layer.ts';
import { _mlrAddressee, type OwnerKind } from '../rolls/owner-names.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { livesElsewhere, _mlrAddress, _mlrLayerFields, _mlrPlan, _mlrPlanFields, type Post } from '../rolls/post.ts';
import { _ctyFieldList } from '../rolls/roles.ts';
import { _ctyMapRow, _ctyStreet, _ctyZip, isHome } from '../rolls/rows.ts';
import { countyOfHome, _ctySources, _ctySrcCounty } from '../rolls/sources.ts';
import { _lsHomeFor } from './home.ts';

/** One mailing reads no more homes than these. */
export const MLR_READ_MAX = 5000;

/** One card, that is one mailbox. */
export interface MailingRow extends Omit<Post, 'ok' | 'careOf'> {
  name: string;
  company: string;
  kind: OwnerKind;
  /** Whether the owner's post goes elsewhere than the home; absent where nobody can tell. */
  away: boolean | undefined;
  /** The homes that this owner has here. */
  homes: number;
  properties: string[];
}
export interface Reached {
  rows: MailingRow[];
  summary: AudienceSummary;
}

const keptMs = 10 * 60_000;
const mostKept = 4;
const lately = new WeakMap<App, Map<string, { at: number; answer: Promise<unknown> }>>();

/** Does the same work once in ten minutes: a card is drawn anew at each change of its words, and the county is asked only for others. */
function once<Answer>(app: App, key: string, work: () => Promise<Answer>): Promise<Answer> {
  const kept = lately.get(app) ?? new Map<string, { at: number; answer: Promise<unknown> }>();
  lately.set(app, kept);
  const known = kept.get(key);
  if (known && app.now() - known.at < keptMs) return known.answer as Promise<Answer>;
  const answer = work();
  kept.delete(key);
  kept.set(key, { at: app.now(), answer });
  for (const oldest of [...kept.keys()].slice(0, -mostKept)) kept.delete(oldest);
  answer.catch(() => kept.delete(key));
  return answer;
}

/** The area that a card is about, or that gets it. */
export function _mlrScope(app: App, { mode, key, source, zip }: Audience): { county: County; scope: Scope; label: string } {
  const config = app.loadConfig();
  if (mode === 'zip') {
    const county = _ctySrcCounty(_ctySources(config).find(({ id }) => id === source));
    if (!county) throw new Refusal('Pick the county in which that zip lies. It must be one that you watch.');
    if (!/^\d{5}$/.test(zip.trim())) throw new Refusal('Type the zip the cards go to, in five digits.');
    const scope: Scope = { kind: 'zip', value: _ctyZip(zip), zip: _ctyZip(zip), city: '' };
    return { county, scope, label: _nbhLabel(scope) };
  }
  const area = _mktAreas(config).find(({ county, scope }) => _nbhKey(county, scope) === key);
  if (!area) throw new Refusal('Pick an area of your patch.');
  return { county: area.county, scope: area.scope, label: _nbhLabel(area.scope) };
}

/** The homes around a listing, on the roll of the county in which it stands. */
async function aroundListing(
  app: App,
  { listingId, feet }: Audience,
): Promise<{ county: County; asked: Pick<RowsAsked, 'where' | 'around'>; own: string }> {
  const home = _lsHomeFor(app, listingId);
  if (!home) throw new Refusal('Pick the listing that the cards go around.');
  const property = home.prop ?? {};
  const zip = _ctyZip(firstText(property, 'zip'));
  const { county } = countyOfHome(app.loadConfig(), property);
  if (!county) throw new Refusal('Watch the county of this home first: its roll tells who lives around it.');
  const street = firstText(property, 'address') || firstText(home.lst, 'property');
  const [lat, lon] = [_bzNum(firstText(property, 'lat', 'latitude')), _bzNum(firstText(property, 'lon', 'lng', 'longitude'))];
  const line = [street, firstText(property, 'city'), `${firstText(property, 'state') || county.state} ${zip}`.trim()];
  const whole = line.filter(Boolean).join(', ');
  const point = lat && lon ? { x: lon, y: lat } : street && (await once(app, whole, () => _ctyGeocode(app, whole, street)));
  if (!point) throw new Refusal('This home could not be placed on the map. Check its address, with its town and zip.');
  return { county, asked: { where: '1=1', around: { x: point.x, y: point.y, feet } }, own: homeKey(street) };
}

/** "P.O. BOX 12" and "POB 12" are one, too. */
const mailboxKey = (line: string): string => homeKey(line).replace(/^(?:p ?o ?b(?:ox)?|post office box)\b/, 'po box');

const noneLeft = (): AudienceSummary['left'] => ({ public: 0, unnamed: 0, abroad: 0, incomplete: 0, filtered: 0 });

export async function _mlrAudience(app: App, audience: Audience, filters: Filters): Promise<Reached> {
  let place: { county: County; asked: Pick<RowsAsked, 'where' | 'around'>; own: string };
  if (audience.mode === 'around') place = await aroundListing(app, audience);
  else {
    const { county, scope, label } = _mlrScope(app, audience);
    const where = _nbhWhere(county, scope);
    if (!where) throw new Refusal(`${county.name} has no field that names ${label}.`);
    place = { county, asked: { where }, own: '' };
  }
  const { county, asked, own } = place;
  const plan = _mlrPlan(county, await _mlrLayerFields(app, county));
  const fields = [...new Set([..._mlrPlanFields(county, plan), ..._ctyFieldList(county.map.use)])];
  const query = { ...asked, fields, most: MLR_READ_MAX };
  const { rows, more } = await once(app, JSON.stringify([county.url, query]), () => readRows(app, county, query));

  const left = noneLeft();
  const byMailbox = new Map<string, MailingRow>();
  await eachInSteps(rows, (attributes) => {
    const row = _ctyMapRow(county, attributes);
    const street = _ctyStreet(row.fullAddress, row.city, row.zip, row.state);
    if (own && homeKey(street) === own) return;
    if (filters.homesOnly && !isHome(county.map, row)) return void (left.filtered += 1);
    const post = _mlrAddress(attributes, plan);
    const { kind, name, company } = _mlrAddressee(county, row.owner, post.ok ? post.careOf : '');
    if (kind === 'public') return void (left.public += 1);
    if (kind === 'unknown') return void (left.unnamed += 1);
    if (!post.ok) return void (left[post.why] += 1);
    if (filters.skipCompanies && kind === 'company') return void (left.filtered += 1);
    const away = plan.ownerOnly ? undefined : livesElsewhere(post, row);
    const { line1, line2, city, state, zip, zip4 } = post;
    const key = `${mailboxKey(`${line1} ${line2}`)}|${zip}`;
    const known = byMailbox.get(key);
    const property = _ctyTitle(street || line1);
    if (!known) {
      byMailbox.set(key, { name, company, line1, line2, city, state, zip, zip4, kind, away, homes: 1, properties: [property] });
      return;
    }
    known.homes += 1;
    known.properties.push(property);
    // Who lives in one of their homes is no absent owner.
    known.away = known.away === false || away === false ? false : (known.away ?? away);
  });
  const all = [...byMailbox.values()];
  const wanted = {
    everyone: () => true,
    'live-there': ({ away }: MailingRow) => away === false,
    away: ({ away }: MailingRow) => away === true,
  };
  const reached = all.filter(wanted[filters.who]);
  left.filtered += all.reduce((sum, { homes }) => sum + homes, 0) - reached.reduce((sum, { homes }) => sum + homes, 0);
  return { rows: reached, summary: _mlrPublicAud(reached, left, more) };
}

function _mlrPublicAud(rows: readonly MailingRow[], left: AudienceSummary['left'], more: boolean): AudienceSummary {
  const count = (test: (row: MailingRow) => boolean): number => rows.filter(test).length;
  const homes = rows.reduce((sum, row) => sum + row.homes, 0);
  const away = count((row) => row.away === true);
  const words = [
    rows.length ? `${counted(rows.length, 'mailbox', 'mailboxes')} for ${counted(homes, 'home')}` : 'Nobody would get this card.',
    away && `${counted(away, 'owner')} ${away === 1 ? 'lives' : 'live'} elsewhere`,
    more && `only the first ${MLR_READ_MAX.toLocaleString('en-US')} homes there are read`,
  ];
  return {
    cards: rows.length,
    homes,
    away,
    liveThere: count((row) => row.away === false),
    companies: count(({ kind }) => kind === 'company'),
    left,
    more,
    words: words.filter(Boolean).join(' · '),
  };
}

/** The address on the back of a card, line by line. */
export function _mlrToBlock(row: MailingRow | undefined, orResident: boolean): string {
  if (!row) return '';
  const { name, company, line1, line2, city, state, zip, zip4 } = row;
  const last = `${city} ${state} ${zip}${zip4 && `-${zip4}`}`;
  const lines = [name, orResident && 'or current resident', company, line1, line2, last].filter((line) => typeof line === 'string' && line);
  return `<div class="to">${lines.map((line) => xmlText(String(line))).join('<br>')}</div>`;
}

const headings = 'Name Name2 Company Address1 Address2 City State Zip Zip4 OwnerType LivesThere HomesOwnedHere Property'.split(' ');

/** The list from which a print shop addresses the cards. */
export function _mlrCsv(rows: readonly MailingRow[], orResident: boolean): string {
  return toCsv({
    name: 'mailing-list',
    headings,
    rows: rows.map(({ name, company, line1, line2, city, state, zip, zip4, kind, away, homes, properties }) => [
      name,
      orResident ? 'or Current Resident' : '',
      company,
      line1,
      line2,
      city,
      state,
      zip,
      zip4,
      kind,
      away === undefined ? '' : away ? 'no' : 'yes',
      homes,
      properties.join('; '),
    ]),
  });
}
