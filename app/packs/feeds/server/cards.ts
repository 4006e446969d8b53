/** One listing of each service, as a card that all the rest reads. */
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _toNumber } from '#book/records/shared/typed-number.ts';
import { homeKey, streetOf } from '#packs/homes/shared/address-key.ts';
import { lotWords } from '#packs/homes/shared/lot-size.ts';
import type { FeedStyle, ListingCard } from '../shared/feeds.ts';

const mostPhotos = 12;

type Part = Fields | undefined;
const at = (record: Part, key: string): Fields => Object(record?.[key]) as Fields;
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/** A field as text. Where another can stand for it, a zero says nothing. */
const _mlsS = (record: Part, key: string, other?: string): string => {
  const said = text(record?.[key]);
  return other && (!said || said === '0') ? text(record?.[other]) : said;
};
const number = (record: Part, key: string, other?: string): number => _toNumber(_mlsS(record, key, other)) ?? 0;
export const _mlsDay = (value: unknown): string => /^\d{4}-\d{2}-\d{2}/.exec(text(value))?.[0] ?? '';
const joined = (...parts: string[]): string => parts.filter(Boolean).join(' ');
function unit(said: string): string {
  const number = said.replace(/^(?:(?:apt|apartment|unit|suite|ste)\b\.?)?\s*#?\s*/i, '');
  return number && !/^(?:0|n\/?a|none|-)$/i.test(number) ? `#${number}` : '';
}
/** Some services name the street alone, and each home of a building by its number beside it. */
const withUnit = (street: string, number: string): string =>
  street && number && !homeKey(street).endsWith(` ${homeKey(number)}`) ? `${street} ${number}` : street;
const zip = (said: string): string => said.slice(0, 5);

/** Some services send names of a fixed list without their spaces: `ActiveUnderContract`, `LakeOswego`; `McMinnville` has none. */
const spaced = (said: string): string =>
  said.includes(' ') ? said : said.replaceAll(/(?<!\b(?:Mc|Mac|De|Du|La|Le|Sea))(?<=\p{Ll})(?=\p{Lu})/gu, ' ');

/** Without a decimal, a service counts a half bath like a whole one: of 2.5 baths it says 3. */
function bathsOf(record: Fields): string {
  const [full, half] = [number(record, 'BathroomsFull'), number(record, 'BathroomsHalf')];
  const said = _mlsS(record, 'BathroomsTotalDecimal', 'BathroomsTotalInteger');
  return half && !number(record, 'BathroomsTotalDecimal') && said === String(full + half) ? String(full + half / 2) : said;
}

export function _mlsCardReso(record: Fields): ListingCard {
  const media = list(record['Media']).map((one) => Object(one) as Fields);
  const acres = _mlsS(record, 'LotSizeAcres');
  const flat = unit(_mlsS(record, 'UnitNumber'));
  const place = { city: spaced(_mlsS(record, 'City')), state: _mlsS(record, 'StateOrProvince'), zip: zip(_mlsS(record, 'PostalCode')) };
  return {
    address:
      withUnit(streetOf(_mlsS(record, 'UnparsedAddress'), place), flat) ||
      joined(
        _mlsS(record, 'StreetNumber'),
        _mlsS(record, 'StreetDirPrefix'),
        _mlsS(record, 'StreetName'),
        _mlsS(record, 'StreetSuffix'),
        _mlsS(record, 'StreetDirSuffix'),
        flat,
      ),
    ...place,
    price: number(record, 'ListPrice'),
    beds: _mlsS(record, 'BedroomsTotal'),
    baths: bathsOf(record),
    sqft: number(record, 'LivingArea', 'BuildingAreaTotal'),
    lotSize: Number(acres) ? lotWords(`${acres} ac`) : _mlsS(record, 'LotSizeArea'),
    yearBuilt: _mlsS(record, 'YearBuilt'),
    propertyType: spaced(_mlsS(record, 'PropertySubType', 'PropertyType')),
    status: spaced(_mlsS(record, 'StandardStatus', 'MlsStatus')),
    mls: _mlsS(record, 'ListingId', 'ListingKey'),
    dom: _mlsS(record, 'DaysOnMarket'),
    listedBy: _mlsS(record, 'ListAgentFullName'),
    listedOffice: _mlsS(record, 'ListOfficeName'),
    url: '',
    description: _mlsS(record, 'PublicRemarks'),
    photos: media
      .filter((one) => text(one['MediaURL']) && !/tour|video|audio|document/i.test(text(one['MediaCategory'])))
      .toSorted((a, b) => (Number(a['Order']) || 0) - (Number(b['Order']) || 0))
      .map((one) => text(one['MediaURL'])),
    closePrice: number(record, 'ClosePrice'),
    closeDate: _mlsDay(record['CloseDate']),
    listDate: _mlsDay(record['ListingContractDate']) || _mlsDay(record['OnMarketDate']),
    agentMlsId: _mlsS(record, 'ListAgentMlsId'),
    modified: _mlsS(record, 'ModificationTimestamp'),
  };
}

function repliersStatus(record: Fields): string {
  const last = _mlsS(record, 'lastStatus').toLowerCase();
  if (last === 'sld') return 'Closed';
  if (record['status'] === 'A') return 'Active';
  return ['ter', 'exp', 'sus', 'dft'].includes(last) ? 'Expired' : 'Off market';
}

export function _mlsCardRepliers(record: Fields, imagesUrl: string): ListingCard {
  const [address, details] = [at(record, 'address'), at(record, 'details')];
  const [agent] = list(record['agents']).map((one) => Object(one) as Fields);
  return {
    address: joined(
      _mlsS(address, 'streetNumber'),
      _mlsS(address, 'streetName'),
      _mlsS(address, 'streetSuffix'),
      unit(_mlsS(address, 'unitNumber')),
    ),
    city: _mlsS(address, 'city'),
    state: _mlsS(address, 'state'),
    zip: zip(_mlsS(address, 'zip')),
    price: number(record, 'listPrice'),
    beds: _mlsS(details, 'numBedrooms'),
    baths: _mlsS(details, 'numBathrooms'),
    // A range such as `1500-2000` counts by its first figure.
    sqft: number(details, 'sqft'),
    lotSize: '',
    yearBuilt: _mlsS(details, 'yearBuilt'),
    propertyType: _mlsS(details, 'propertyType') || _mlsS(record, 'type'),
    status: repliersStatus(record),
    mls: _mlsS(record, 'mlsNumber'),
    dom: _mlsS(record, 'daysOnMarket'),
    listedBy: _mlsS(agent, 'name'),
    listedOffice: _mlsS(at(record, 'office'), 'brokerageName'),
    url: '',
    description: _mlsS(details, 'description'),
    photos: list(record['images'])
      .map(text)
      .filter(Boolean)
      .slice(0, mostPhotos)
      .map((image) => (/^https?:/.test(image) ? image : `${imagesUrl}/${image.replace(/^\/+/, '')}`)),
    closePrice: number(record, 'soldPrice'),
    closeDate: _mlsDay(record['soldDate']),
    listDate: _mlsDay(record['listDate']),
    agentMlsId: _mlsS(agent, 'agentId'),
    modified: _mlsS(record, 'updatedOn'),
  };
}

/** The short forms by which SimplyRETS sorts homes that name no kind of their own. */
const homeKinds: { readonly [code: string]: string } = {
  RES: 'Residential',
  CND: 'Condominium',
  MLF: 'Multi-family',
  LND: 'Land',
  FRM: 'Farm',
  CRE: 'Commercial',
  RNT: 'Rental',
};

export function _mlsCardSimplyRets(record: Fields): ListingCard {
  const [address, property, mls] = [at(record, 'address'), at(record, 'property'), at(record, 'mls')];
  const [sales, agent] = [at(record, 'sales'), at(record, 'agent')];
  const fullBaths = text(property['bathsFull']);
  return {
    address:
      _mlsS(address, 'full') || joined(_mlsS(address, 'streetNumberText') || _mlsS(address, 'streetNumber'), _mlsS(address, 'streetName')),
    city: _mlsS(address, 'city'),
    state: _mlsS(address, 'state'),
    zip: zip(_mlsS(address, 'postalCode')),
    price: number(record, 'listPrice'),
    beds: _mlsS(property, 'bedrooms'),
    baths: fullBaths && String(Number(fullBaths) + (Number(property['bathsHalf']) || 0) / 2),
    sqft: number(property, 'area'),
    lotSize: _mlsS(property, 'lotSize'),
    yearBuilt: _mlsS(property, 'yearBuilt'),
    propertyType: spaced(_mlsS(property, 'subType')) || homeKinds[_mlsS(property, 'type')] || _mlsS(property, 'type'),
    status: spaced(_mlsS(mls, 'status')),
    mls: _mlsS(record, 'listingId', 'mlsId'),
    dom: _mlsS(mls, 'daysOnMarket'),
    listedBy: joined(_mlsS(agent, 'firstName'), _mlsS(agent, 'lastName')),
    listedOffice: _mlsS(at(record, 'office'), 'name'),
    url: '',
    description: _mlsS(record, 'remarks'),
    photos: list(record['photos']).map(text).filter(Boolean).slice(0, mostPhotos),
    closePrice: number(sales, 'closePrice'),
    closeDate: _mlsDay(sales['closeDate']),
    listDate: _mlsDay(record['listDate']),
    agentMlsId: _mlsS(agent, 'id'),
    modified: _mlsS(record, 'modified'),
  };
}

/** A home that was let closes like one that was sold, but its rent is no price. */
const isLease = (record: Fields): boolean =>
  /\blease\b|^rnt$/i.test(spaced(_mlsS(record, 'PropertyType')) || _mlsS(at(record, 'property'), 'type'));

export function _mlsCard(style: FeedStyle, record: unknown, imagesUrl: string): ListingCard {
  const fields = Object(record) as Fields;
  if (style === 'repliers') return _mlsCardRepliers(fields, imagesUrl);
  const card = style === 'reso' ? _mlsCardReso(fields) : _mlsCardSimplyRets(fields);
  return card.status === 'Closed' && isLease(fields) ? { ...card, status: 'Leased', closePrice: 0 } : card;
}
