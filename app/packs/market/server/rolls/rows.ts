// One row of a county's roll, and what it says of a home.
import { unaccented } from '#core/shared/searched.ts';
import { homeKey, streetOf, TOWN_WORDS } from '#packs/homes/shared/address-key.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import type { County, CountyRole, CountySource, RoleMap } from '../../shared/county.ts';
import { _ctyDateWin, type Attributes } from './layer.ts';
import { oneLine } from './owner-names.ts';
import { _ctyFieldList, addressFieldsOf, fieldOf } from './roles.ts';

const dayMs = 86_400_000;
/** Further from its deed a price belongs to another sale. */
const CTY_PRICE_SLACK_DAYS = 120;

/** A number has lost the zeros at its front, whether it holds a zip alone or the four digits behind it too; 0 is none. */
export function zipText(value: unknown): string {
  if (typeof value !== 'number') return oneLine(value);
  return value > 0 ? String(value).padStart(value > 99_999 ? 9 : 5, '0') : '';
}
/** The five digits of a US zip, or nothing; what they are is quoted into clauses. */
export const _ctyZip = (value: unknown): string => /^\D*(\d{5})/.exec(zipText(value))?.[1] ?? '';
/** A place's name as a clause may quote it. */
export const _ctySqlCity = (town: unknown): string =>
  unaccented(oneLine(town))
    .toUpperCase()
    .replace(/[^A-Z0-9 .'\-#&/]/g, '')
    .trim()
    .replaceAll("'", "''");
/** A town as each roll may write it: "ST HELENS", "ST. HELENS" or "SAINT HELENS". */
export function sqlTowns(town: unknown): string[] {
  const written = _ctySqlCity(town);
  const [, first = '', rest = ''] = /^([A-Z]+)\.?( .+)$/.exec(written) ?? [];
  const word = Object.entries(TOWN_WORDS).find((forms) => forms.includes(first.toLowerCase()));
  if (!word) return written ? [written] : [];
  const [short, long] = word.map((one) => one.toUpperCase());
  return [short, `${short}.`, long].map((one) => `${one}${rest}`);
}
export const _ctyDays = (days: unknown): number => Math.min(Math.max(Math.round(Number(days)) || 30, 1), 730);

/** Between the values of several fields: owners are parted as within one field, and a home's number and street by a blank. */
const between: { [Role in CountyRole]?: string } = { owner: '/', address: ' ' };

/** What a role holds in a row, of all its fields. */
export function _ctyVal(row: Attributes, map: RoleMap, role: CountyRole): string {
  const values = _ctyFieldList(map[role]).map((field) => oneLine(row[field]));
  return values.filter(Boolean).join(between[role] ?? ', ');
}

/** 0 for what is no date. Days and months past their range roll over. */
export function _ctySaleMs(value: unknown): number {
  const text = oneLine(value);
  if (/^-?\d+(\.\d+)?$/.test(text) && Math.abs(Number(text)) > 100_000_000_000) return Number(text);
  const [, month, date, year] = /^(\d{1,2})\/(\d{1,2})\/(\d{4})$/.exec(text) ?? [];
  if (year) return Date.UTC(Number(year), Number(month) - 1, Number(date));
  const parts = /^(\d{4})-(\d{2})-(\d{2})/.exec(text) ?? /^((?:19|20)\d{2})(\d{2})(\d{2})$/.exec(text);
  return parts ? Date.UTC(Number(parts[1]), Number(parts[2]) - 1, Number(parts[3])) : 0;
}
/** The same for whatever a date field holds; times before 1970 are dates too. */
export const _ctyWhenMs = (value: unknown): number =>
  typeof value === 'number' && !/^(?:19|20)\d{6}$/.test(String(value)) ? value : _ctySaleMs(value);

type RowText = Exclude<CountyRole, 'mailCity' | 'deedDate' | 'address'>;
/** A row by what its fields mean; nothing in it is judged. */
export interface CountyRow extends Record<RowText | 'fullAddress' | 'state', string> {
  /** 0 when there is none. */
  deedMs: number;
}

/** The home's address with the number of its flat, which some rolls have in both places. */
function addressIn(row: Attributes, map: RoleMap, town: { city: string; zip: string; state: string }): string {
  const { street, unit } = addressFieldsOf(map);
  const line = _ctyVal(row, { address: [...street] }, 'address');
  const flat = oneLine(row[unit]).replace(/^#\s*/, '');
  if (!line || !/[1-9]|^[a-z]$/i.test(flat) || homeKey(line).endsWith(` ${homeKey(flat)}`)) return line;
  return `${_ctyStreet(line, town.city, town.zip, town.state)} ${/^[a-z]+\b.*\d/i.test(flat) ? flat : `#${flat}`}`;
}

export function _ctyMapRow({ map, state }: Pick<County, 'map' | 'state'>, row: Attributes): CountyRow {
  const value = (role: CountyRole): string => _ctyVal(row, map, role);
  const [city, zip] = [value('city'), _ctyZip(value('zip'))];
  return {
    parcel: value('parcel'),
    owner: value('owner'),
    mail: value('mail'),
    fullAddress: addressIn(row, map, { city, zip, state }),
    city,
    zip,
    state,
    deedMs: _ctyWhenMs(row[fieldOf(map, 'deedDate')]),
    deedNumber: value('deedNumber'),
    saleDate: value('saleDate') || value('deedDate'),
    salePrice: value('salePrice'),
    yearBuilt: value('yearBuilt'),
    sqft: value('sqft'),
    lot: value('lot'),
    subdivision: value('subdivision'),
    use: value('use'),
    value: value('value'),
    lat: value('lat'),
    lon: value('lon'),
  };
}

/** The street of an address that may have its town and zip run in at the end; a unit stays. */
export function _ctyStreet(full: string, city: string, zip: string, state: string = ''): string {
  const [own, town] = [_ctyZip(zip), oneLine(city)];
  const line = streetOf(oneLine(full), { city: town, state, zip: own });
  const street = own && line.endsWith(own) ? line.slice(0, -own.length).trim() : line.replace(/ \d{5}(?:-\d{4})?$/, '');
  return (town && street.toUpperCase().endsWith(town.toUpperCase()) ? street.slice(0, -town.length) : street).replace(/[,\s]+$/, '');
}

/** Whether an address has a house number, as "N6543 County Rd" has; land without one is written "0 Main St" or "5th St". */
export const isNumbered = (street: string): boolean => /^(?:[nsew](?=\d{2}))?0*[1-9]\d*(?!\d|(?:st|nd|rd|th)\b)/i.test(street);

/** The price that belongs to the deed. A roll's prices lag its deeds, so most rows have none or an older one. */
export function _ctyPrice({
  salePrice,
  saleDate,
  deedMs,
}: Pick<CountyRow, 'salePrice' | 'saleDate' | 'deedMs'>): { price: number; at: string } | undefined {
  const [price, soldMs] = [_bzNum(salePrice), _ctyWhenMs(saleDate)];
  if (!price || !soldMs || !deedMs || Math.abs(soldMs - deedMs) > CTY_PRICE_SLACK_DAYS * dayMs) return undefined;
  return { price, at: dayOf(soldMs) };
}
export const dayOf = (ms: number): string => (ms ? new Date(ms).toISOString().slice(0, 10) : '');

/** Whether a parcel is a home, as far as its roll can tell. */
export function isHome(map: RoleMap, { use, yearBuilt, sqft }: Pick<CountyRow, 'use' | 'yearBuilt' | 'sqft'>): boolean {
  if (
    /\b(?:VAC(?:ANT)?|COMM(?:ERCIAL)?|INDUST|OFFICE|RETAIL|WAREHOUSE|CHURCH|SCHOOL|HOTEL|FARM|AGRI|TIMBER|EXEMPT|UTILITY|PARKING)/i.test(
      use,
    )
  )
    return false;
  const built = [fieldOf(map, 'yearBuilt') && _bzNum(yearBuilt), fieldOf(map, 'sqft') && _bzNum(sqft)].filter((known) => known !== '');
  return built.length === 0 || built.some(Boolean) || /\b(?:RES|SINGLE|SFR|CONDO|TOWNH|DUPLEX|DWELL)/i.test(use);
}

/** What selects the homes in a zip; empty where the county can't name it. */
export function zipIs({ map, longZips }: Pick<County, 'map' | 'longZips'>, value: unknown): string {
  const [field, zip] = [fieldOf(map, 'zip'), _ctyZip(value)];
  if (!field || !zip) return '';
  return longZips ? `${field} LIKE '${zip}%'` : `${field} = '${zip}'`;
}

/** The homes of a source's patch that changed hands in its window. */
export function _ctyWhere(county: County, { days, zips = [], cities = [] }: Partial<CountySource>, nowMs: number): string {
  const span = _ctyDays(days);
  const dated = fieldOf(county.map, 'deedDate');
  if (!dated)
    throw new Error(`This county has no field saying when a home changed hands, so there is no such thing as the last ${span} days on it.`);
  const list = (given: readonly unknown[], clean: (value: unknown) => string | string[]): string[] => [
    ...new Set((Array.isArray(given) ? given : []).flatMap(clean).filter(Boolean)),
  ];
  const within = (field: string, values: readonly string[]): string =>
    field && values.length ? `${field} IN (${values.map((one) => `'${one}'`).join(',')})` : '';
  const [wanted, city] = [list(zips, _ctyZip), fieldOf(county.map, 'city')];
  const patch = [
    ...(county.longZips ? wanted.map((zip) => zipIs(county, zip)) : [within(fieldOf(county.map, 'zip'), wanted)]),
    within(city && `UPPER(${city})`, list(cities, sqlTowns)),
  ].filter(Boolean);
  return [_ctyDateWin(county, dated, nowMs - span * dayMs, nowMs + dayMs), patch.length && `(${patch.join(' OR ')})`]
    .filter(Boolean)
    .join(' AND ');
}
