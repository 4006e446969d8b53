/** The homes that a buyer starred or asked to see; on a home, the people who did. */
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, figure, row, sectionHead } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { InterestedPerson, InterestHome } from '../../shared/buyer-zone.ts';
import { packCards } from '../../shared/pack-cards.ts';
import { ticksFor } from '../matches/ticks.ts';
import { _cfavWhen, type CardInterest, type Interest, interestFor } from './read.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    cfav?: CardInterest | undefined;
  }
}
const scope = '#zfavWrap';
const [star, arrow] = [
  ['★', 'soon'],
  ['→', 'accent'],
] as const;
const mark = ([glyph, tone]: typeof star | typeof arrow): Html => html`<span class="zi-mark ${tone}" aria-hidden="true">${glyph}</span>`;

export function _cfavList(rows: readonly InterestHome[], none: string, icon: typeof star | typeof arrow): Html {
  if (!rows.length) return html`<p class="card-note muted">${none}</p>`;
  return html`${rows.map(({ listingId, type, address, price, at, who }) =>
    row({
      mark: mark(icon),
      title: html`<span class="cut">${address || listingId}${phrase(' · ', price)}</span>`,
      detail: who,
      figure: at && figure(_cfavWhen(at), 'muted'),
      ...(listingId && { press: call('_cfavOpen', listingId, type) }),
    }),
  )}`;
}

export async function _cfavOpen(listingId: string, type: string): Promise<void> {
  if (!type) return void on.showToast({ kind: 'info', title: 'That home is not on file here' });
  await on._openEntityPage(type, listingId);
}

function ofBuyer({ zones }: Interest): Html {
  if (!zones.length) return empty({ text: 'They have no Rudi Zadu yet. On one, they star the homes they like.' });
  return html`${zones.map(
    ({ name, starred, requested }) => html`${zones.length > 1 && sectionHead({ title: name })}
    ${_cfavList(starred, 'No home starred yet.', star)}${requested.length > 0 && html`${sectionHead({ title: 'Asked to see', count: requested.length })}${_cfavList(requested, '', arrow)}`}`,
  )}`;
}

function personRow({ id, name, email, starred, zones, requestedAt }: InterestedPerson, ticked: ReadonlySet<string>): Html {
  const box = attributes({
    type: 'checkbox',
    class: 'chk lb-chk',
    'aria-label': name,
    'data-cid': id,
    'data-email': email,
    'data-name': name,
    checked: ticked.has(id),
    disabled: !id,
    title: !id && 'Not on a contact record',
    onchange: call('_lbOnCheck', scope),
  });
  return row({
    mark: html`<input${box} />${mark(starred ? star : arrow)}`,
    title: name,
    detail: `${zones.join(', ')}${requestedAt && ` · asked to see it ${_cfavWhen(requestedAt)}`}`,
    figure: email && html`<span class="muted">${email}</span>`,
    ...(id && { press: call('_openEntityPage', 'contact', id) }),
  });
}

export function _ziListingHtml({ people }: Interest, listingId = ''): Html {
  const none =
    'Nobody has starred this home yet. When a buyer stars it on their Rudi Zadu, or asks to see it, they land here — whichever zone they did it from.';
  if (!people.length) return empty({ text: none });
  const ticked = ticksFor(
    scope,
    listingId,
    people.map(({ id }) => id),
  );
  return html`${on._lbBarHtml(scope)}${people.map((person) => personRow(person, ticked))}`;
}

registerSection({
  type: 'contact_favorites',
  label: 'Favorites',
  desc: 'On a buyer: the homes they starred or asked to see. On a listing: the people who did, to write to',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 4 },
  fits: ['contact', 'carried'],
  tables: ['buyer_zone'],
  loadEntity: async (context) => ({ cfav: await interestFor(context) }),
  renderEntity: ({ cfav, id }) =>
    cfav ? html`<div id="zfavWrap">${cfav.listing ? _ziListingHtml(cfav.d, id) : ofBuyer(cfav.d)}</div>` : '',
  afterRender({ cfav, type, id }) {
    if (cfav?.listing) on._lbHome(type, id, scope);
  },
  count: ({ cfav }) => cfav && (cfav.listing ? cfav.d.people.length : cfav.d.zones.reduce((sum, { starred }) => sum + starred.length, 0)),
});
packCards.add('contact_favorites');
