/** The homes that the user can text about, and the facts of one that a buyer asks for first. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isCarried } from '#book/records/shared/carried.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { homeSummary, textableHomes, type Home } from '#outreach/texts/shared/routes.ts';
import { lotWords } from '../shared/lot-size.ts';

const properties = tableName('property');

function valueOf(record: object | null, ...fields: string[]): string {
  return fields.map((field) => firstText(record ?? {}, field)).find((value) => value && value.toLowerCase() !== 'n/a') ?? '';
}
const numberIn = (text: string): number => readAmount(text) ?? (Number.parseFloat(text.replace(/[^\d.]/g, '')) || 0);
const grouped = (number: number): string => Math.round(number).toLocaleString('en-US');
const propertyIdOf = (listing: object | null): string => /^property:(.+)/.exec(valueOf(listing, 'propertyRef'))?.[1] ?? '';
const addressOf = (listing: object | null): string => valueOf(listing, 'property', 'name').replace(/ — Listing$/, '');

function listingTypes(app: App): TableName[] {
  return [...app.use(customTypes).all()].flatMap(([type, definition]) => (isCarried(definition) && isTableName(type) ? type : []));
}

/** The listings, then the properties that none of them is about. */
async function listHomes(app: App): Promise<Home[]> {
  const homes: Home[] = [];
  for (const type of listingTypes(app))
    await eachInSteps(await app.store.findLiteSoon(type, ['property', 'name', 'propertyRef']), (listing) =>
      homes.push({ id: listing.id, type, label: addressOf(listing), propertyId: propertyIdOf(listing) }),
    );
  const listed = new Set(homes.map(({ propertyId }) => propertyId));
  await eachInSteps(await app.store.findLiteSoon(properties, ['address', 'name']), (property) => {
    if (!listed.has(property.id)) homes.push({ id: property.id, type: properties, label: valueOf(property, 'address', 'name') });
  });
  return homes;
}

function factsOf(property: object | null): string {
  const [sqft, lot, built] = [numberIn(valueOf(property, 'sqft')), valueOf(property, 'lotSize'), valueOf(property, 'yearBuilt')];
  const facts = [
    phrase('', valueOf(property, 'beds'), ' bed'),
    phrase('', valueOf(property, 'baths'), ' bath'),
    sqft > 0 && `${grouped(sqft)} sq ft`,
    numberIn(lot) > 0 && `${lotWords(lot).replace(/\bac(?:res?)?$/i, 'acre')} lot`,
    numberIn(built) > 1800 && `built ${built}`,
    valueOf(property, 'propertyType'),
  ];
  return facts.filter(Boolean).join(' · ');
}

function priceOf(listing: object | null): string {
  const [price, status] = [numberIn(valueOf(listing, 'listPrice', 'price')), valueOf(listing, 'listingStatus', 'status')];
  if (!price) return '';
  return /sold|closed/i.test(status) ? `Sold $${grouped(price)}` : `Listed at $${grouped(price)}${phrase(' · ', status)}`;
}

/** A listing's showing instructions are the agent's own note, and never part of it. */
function _smsHomeSummary({ store }: App, type: string, id: string): { text: string; address: string } {
  const listing = type !== properties && isTableName(type) ? store.get(type, id) : null;
  const property = store.get(properties, type === properties ? id : propertyIdOf(listing));
  if (!listing && !property) throw new Refusal('That home is not on file.');
  const address = valueOf(property, 'address') || addressOf(listing);
  const place = [address, valueOf(property, 'city'), valueOf(property, 'state')].filter(Boolean).join(', ');
  const lines = [place, factsOf(property), priceOf(listing), phrase('MLS ', valueOf(listing, 'mlsNumber'))];
  return { text: lines.filter(Boolean).join('\n'), address };
}

const id = z.string();

export const answerTexts: Answered[] = [
  answer(textableHomes, {}, async (_, app) => ({ ok: true, homes: await listHomes(app) })),
  answer(homeSummary, { type: id, id }, ({ type, id: home }, app) => ({ ok: true, ..._smsHomeSummary(app, type, home) })),
];
