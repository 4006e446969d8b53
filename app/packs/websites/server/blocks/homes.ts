import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { lineOf, streetOf } from '#packs/homes/shared/address-key.ts';
import { BP_ACTIVE_RE, isSoldStatus, listingStatus, spokenFor } from '#packs/homes/shared/listing.ts';
import { _phOrderOf, showsHome } from '#packs/homes/shared/photos.ts';
import { dayKey, num, str } from '#packs/registry/shared/fields.ts';
import type { Block } from '../../shared/website.ts';
import { grouped, hoursText, html, slugify, type Markup } from '../text.ts';
import { countField, dayRow, photoButton } from './general.ts';
import {
  commonFields,
  dots,
  form,
  formFields,
  kind,
  nothing,
  section,
  standardFields,
  within,
  type BlockKind,
  type ExtraPage,
  type LoadContext,
  type Render,
} from './kind.ts';

const listings = tableName('on_market');
const properties = tableName('property');
const openHouses = tableName('open_house');

/** What the public sees of a listing: the lockbox, the seller, the commission and the notes are no part of it. */
export interface Home {
  id: string;
  slug: string;
  name: string;
  address: string;
  zip: string;
  price: number;
  status: string;
  mls: string;
  beds: string;
  baths: string;
  sqft: number;
  year: string;
  type: string;
  description: string;
  listDate: string;
  photos: string[];
}

const isOffMarket = (status: string): boolean => BP_ACTIVE_RE.test(status) || /\b(?:rented|draft)/i.test(status);
const titleOf = ({ name, address }: Home): string => address || name;
const bySize = new Intl.Collator('en', { numeric: true });

/** One reading a build, however many blocks ask. */
function once<Value>({ cache }: LoadContext, key: string, read: () => Value): Value {
  if (!cache.has(key)) cache.set(key, read());
  return cache.get(key) as Value;
}
const allListings = (context: LoadContext): Promise<AnyRecord[]> => once(context, 'listings', () => context.store.find(listings));

/** Feeds and colleagues bring homes that others sell, which a site must not claim as the user's. */
async function ownOf({ isOwnHome }: LoadContext, found: readonly AnyRecord[]): Promise<AnyRecord[]> {
  const own: AnyRecord[] = [];
  for (const listing of found) if (!isOwnHome || (await isOwnHome(listing))) own.push(listing);
  return own;
}

/** The property of each listing, by the reference or by the name that it holds. */
async function propertiesOf({ store }: LoadContext, homes: readonly AnyRecord[]): Promise<(home: AnyRecord) => AnyRecord | undefined> {
  const named = (home: AnyRecord): string => readRef(home['propertyRef'])?.[1] ?? str(home['property']);
  const wanted = [...new Set(homes.map(named).filter(Boolean))];
  const byId = new Map(store.findLeanIds(properties, wanted).map((property) => [property.id, property]));
  const names = wanted.filter((one) => !byId.has(one));
  const found = names.length ? await store.findAny(properties, { name: names }) : [];
  const byName = new Map(found.map((property) => [str(property['name']), property]));
  return (home) => byId.get(named(home)) ?? byName.get(named(home));
}

/** Those that the agent put in order come first, the cover before all; the others go by their file names. */
async function photosOf({ store }: LoadContext, homes: readonly AnyRecord[]): Promise<Map<string, string[]>> {
  const documents = homes.length ? await store.findAny('document', { entityId: homes.map(({ id }) => id) }) : [];
  const photos = documents
    .filter((document) => document.entityType === listings && showsHome(document))
    .toSorted((a, b) => bySize.compare(a.filename ?? a.name ?? '', b.filename ?? b.name ?? ''));
  const byHome = Map.groupBy(photos, ({ entityId = '' }) => entityId);
  return new Map(
    homes.map((home) => {
      const order = new Map(_phOrderOf(home).map((id, at) => [id, at]));
      const place = ({ id }: { id: string }): number => order.get(id) ?? order.size;
      const list = (byHome.get(home.id) ?? []).toSorted((a, b) => place(a) - place(b));
      return [home.id, list.slice(0, 24).map((photo) => `doc:${photo.id}`)];
    }),
  );
}

/** The slug of each listing is its own within one build. */
function slugFor(context: LoadContext, listing: AnyRecord): string {
  const taken = once(context, 'listing slugs', () => new Map<string, string>());
  const known = [...taken].find(([, id]) => id === listing.id)?.[0];
  if (known) return known;
  const wanted = slugify(str(listing['name']) || `${str(listing['address'])} ${str(listing['city'])}`) || 'home';
  const slug = taken.has(wanted) ? `${wanted}-${slugify(listing.id.slice(-6))}` : wanted;
  taken.set(slug, listing.id);
  return slug;
}

async function cardsOf(context: LoadContext, chosen: readonly AnyRecord[]): Promise<Home[]> {
  const [propertyOf, photos] = await Promise.all([propertiesOf(context, chosen), photosOf(context, chosen)]);
  return chosen.map((listing) => {
    const property: Partial<AnyRecord> = propertyOf(listing) ?? {};
    const placed = (field: string): string => firstText(property, field) || firstText(listing, field);
    const fact = (field: string): string => firstText(listing, field) || firstText(property, field);
    const town = { city: placed('city'), state: placed('state'), zip: placed('zip') };
    const street = lineOf(streetOf(placed('address') || str(property['name']), town), propertyOf(listing) ?? listing);
    // A town alone says of no home which it is.
    const address = street && [street, town.city, town.state].filter(Boolean).join(', ');
    return {
      id: listing.id,
      slug: slugFor(context, listing),
      name: str(listing['name']) || address,
      address,
      zip: town.zip,
      // What was asked is over once a home is sold.
      price: (isSoldStatus(listingStatus(listing)) && num(listing['soldPrice'])) || num(listing['listPrice']),
      status: listingStatus(listing),
      mls: str(listing['mlsNumber']),
      beds: fact('beds'),
      baths: fact('baths'),
      sqft: num(fact('sqft')),
      year: firstText(property, 'yearBuilt'),
      type: firstText(property, 'propertyType') || str(listing['listingType']),
      description: str(listing['description']).slice(0, 4000),
      listDate: dayKey(listing['listDate']),
      photos: photos.get(listing.id) ?? [],
    };
  });
}

const area = (sqft: number, unit: string): string => (sqft ? grouped(sqft) + unit : '');
const statusTag = (status: string): Markup | false =>
  status !== '' && html`<span class="${isSoldStatus(status) ? 'tag success' : 'tag'}">${status}</span>`;

function homeCard(home: Home, hasPage: boolean, R: Render): Markup {
  const photo = R.img(home.photos[0]);
  const facts = dots(home.beds && `${home.beds} bd`, home.baths && `${home.baths} ba`, area(home.sqft, ' sq ft'));
  const image = photo ? html`<img src="${photo}" alt="${home.address}" loading="lazy">` : html`<span class="no-photo"></span>`;
  const content = html`${image}${statusTag(home.status)}<span class="card-text"><b class="price">${R.money(home.price)}</b><b>${titleOf(home)}</b><span>${facts}</span></span>`;
  return hasPage
    ? html`<a class="card" href="${R.href(`/listings/${home.slug}/`)}">${content}</a>`
    : html`<div class="card">${content}</div>`;
}

function homePage(home: Home, back: LoadContext['page']): ExtraPage {
  const { price, beds, description, photos, status } = home;
  const title = titleOf(home);
  const priced = price ? `$${grouped(price)}` : '';
  return {
    id: home.id,
    slug: `listings/${home.slug}`,
    title,
    description: dots(priced, beds && `${beds} bedrooms`, description.slice(0, 140)),
    ...(photos[0] && { image: photos[0] }),
    structured: { '@context': 'https://schema.org', '@type': 'SingleFamilyResidence', name: home.name, address: home.address },
    render(R) {
      const facts = [
        ['Price', R.money(price)],
        ['Beds', beds],
        ['Baths', home.baths],
        ['Sq ft', area(home.sqft, '')],
        ['Built', home.year],
        ['Type', home.type],
        ['MLS', home.mls],
      ].filter(([, value]) => value);
      const shown = photos.map((photo, at) => photoButton(R, photo, `${title}, photo ${at + 1}`));
      const more = shown.length > 3 && html`<h2>All photos</h2><div class="photos">${shown.slice(3)}</div>`;
      const ask = form(R, { button: 'Send', thanks: 'Thanks! I will be in touch soon.' }, 'listing_question', standardFields, {
        title: `Ask about ${title}`,
      });
      return html`<section class="band"><div class="wrap">${statusTag(status)}<h1>${title}</h1><dl class="facts">${facts.map(
        ([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`,
      )}</dl>${shown.length > 0 && html`<div class="photos first">${shown.slice(0, 3)}</div>`}<div class="prose">${R.md(description)}</div>${more}${
        ask && html`<h2>Ask about this home</h2>${ask}`
      }<p><a href="${R.pageHref(back)}">← All homes</a></p></div></section>`;
    },
  };
}

async function shownHomes(context: LoadContext, block: Block): Promise<Home[]> {
  const isShown = (status: string): boolean =>
    !isSoldStatus(status) && !isOffMarket(status) && (block['which'] === 'all' || !spokenFor.test(status));
  const chosen = (await allListings(context))
    .filter((listing) => isShown(listingStatus(listing)))
    .slice(0, within(block['count'], 1, 60, 12));
  const homes = await cardsOf(context, chosen);
  const { extraPages, page } = context;
  const isNew = ({ id }: Home): boolean => !extraPages.some((one) => one.id === id);
  if (block['pages'] !== false) extraPages.push(...homes.filter(isNew).map((home) => homePage(home, page)));
  return homes;
}

interface OpenHouse {
  date: string;
  when: string;
  address: string;
}

export const homes: { [kind: string]: BlockKind } = {
  listings: kind<Home[]>({
    label: 'Listings',
    desc: 'The homes for sale on file, each with a page of its own',
    group: 'Real estate',
    needs: ['on_market'],
    fields: [
      ...commonFields,
      {
        key: 'which',
        label: 'Which',
        type: 'select',
        options: [
          ['active', 'For sale'],
          ['all', 'For sale and pending'],
        ],
      },
      countField(12),
      { key: 'pages', label: 'A page for each home', type: 'toggle' },
    ],
    defaults: { heading: 'Homes for sale', which: 'active', count: 12, pages: true },
    load: shownHomes,
    render(block, found, R) {
      if (!found.length) return nothing(block, R, 'No homes for sale. Add a listing in zovira to show it here.');
      return section(block, html`<div class="cards">${found.map((home) => homeCard(home, block['pages'] !== false, R))}</div>`);
    },
  }),
  sold_homes: kind<Home[]>({
    label: 'Sold homes',
    desc: 'What you have sold',
    group: 'Real estate',
    needs: ['on_market'],
    fields: [...commonFields, countField(6)],
    defaults: { heading: 'Recently sold', count: 6 },
    async load(context, block) {
      const soldOn = (listing: AnyRecord): string => dayKey(firstText(listing, 'closeDate', 'soldDate'));
      const closed = (await allListings(context)).filter((listing) => isSoldStatus(listingStatus(listing)));
      const sold = (await ownOf(context, closed)).toSorted((a, b) => soldOn(b).localeCompare(soldOn(a)));
      return cardsOf(context, sold.slice(0, within(block['count'], 1, 60, 6)));
    },
    render(block, found, R) {
      if (!found.length) return nothing(block, R, 'No sold homes yet. A listing whose status is Sold shows here.');
      return section(block, html`<div class="cards">${found.map((home) => homeCard(home, false, R))}</div>`);
    },
  }),
  open_houses: kind<OpenHouse[]>({
    label: 'Open houses',
    desc: 'The next open houses of your listings',
    group: 'Real estate',
    needs: ['open_house', 'on_market'],
    fields: [...commonFields, countField(6)],
    defaults: { heading: 'Open houses', count: 6 },
    async load(context, block) {
      const coming = (await context.store.find(openHouses))
        .map((record) => ({ record, date: dayKey(firstText(record, 'openHouseDate', 'date')) }))
        .filter(({ record, date }) => date >= context.today && !/cancel/i.test(firstText(record, 'status')))
        .toSorted((a, b) => a.date.localeCompare(b.date));
      const listingId = (record: AnyRecord): string => firstText(record, 'listingRef', 'listing').replace(/^[a-z_\d]+:/, '');
      const ids = new Set(coming.map(({ record }) => listingId(record)));
      const open = (await allListings(context)).filter(
        (listing) => ids.has(listing.id) && !isSoldStatus(listingStatus(listing)) && !isOffMarket(listingStatus(listing)),
      );
      const byId = new Map((await cardsOf(context, await ownOf(context, open))).map((home) => [home.id, home]));
      return coming
        .flatMap(({ record, date }) => {
          const home = byId.get(listingId(record));
          const when = firstText(record, 'time') || hoursText(record);
          return home ? [{ date, when, address: titleOf(home) }] : [];
        })
        .slice(0, within(block['count'], 1, 60, 6));
    },
    render(block, coming, R) {
      if (!coming.length) return nothing(block, R, 'No coming open houses. Plan one in zovira to show it here.');
      return section(block, html`<ul class="days">${coming.map(({ date, when, address }) => dayRow(R, date, address, when))}</ul>`);
    },
  }),
  home_value: {
    label: 'Home value form',
    desc: 'Owners ask what their home is worth',
    group: 'Real estate',
    form: 'home_valuation',
    needs: ['on_market'],
    fields: [...commonFields, ...formFields],
    defaults: { heading: 'What is your home worth?', button: 'Ask for a value' },
    render(block, _, R) {
      const drawn = form(R, block, 'home_valuation', [{ label: 'Address of the home', required: true }, ...standardFields]);
      return drawn && section(block, drawn);
    },
  },
};
