// Questions that a buyer or a seller answers on a page of their own, and what becomes of the answers.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addNews, arrivals } from '#book/leads/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nextBuild, rooms, turns } from '#zones/hub/server/door.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { _roomUrl } from '#zones/hub/shared/addresses.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { BuyerNeed, Property } from '../../shared/home-records.ts';
import { homeKey, partsOf } from '../../shared/address-key.ts';
import { normalize } from '../../shared/find/plain-text.ts';
import { _ifMoney, homePrice } from '../../shared/home-price.ts';
import { _ifSpec, type IntakeForm, type IntakeKind } from '../../shared/intake.ts';
import { openAddressBook } from '../address-book.ts';
import { searches } from '../matching/searches.ts';

const openForMs = 60 * 86_400_000;
const mostOfSweep = 40;

/** Publishes a form for somebody; throws the service's sentence when it can't. */
export async function makeIntake(app: App, contact: Contact, kind: IntakeKind): Promise<IntakeForm> {
  const config = app.loadConfig();
  const { title, submit, fields, groups } = _ifSpec(kind);
  const id = newId('Intake-', 5);
  const name = displayName('contact', contact);
  const company = firstText(config, 'companyName', 'orgName');
  const payload: ZonePayload = {
    title,
    publishedAt: nextBuild(app, undefined),
    sharedBy: { name: ownName(config), company, email: config.userEmail ?? '' },
    companyName: company,
    contacts: [],
    blocks: [{ id: newId('b'), kind: 'form', title, fields, groups, submitLabel: submit, once: true, ref: id }],
  };
  const local = { id, entityType: 'intake_form', entityId: contact.id };
  const { room } = await app.use(rooms)._roomFnCall(config, { op: 'roomPublish', room: '', payload, local, quiet: true });
  if (!room) throw new Refusal('The zones service gave the form no address.');
  const url = _roomUrl(config, room, [title, name]);
  return app.store.put('intake_form', {
    id,
    kind,
    contactId: contact.id,
    roomToken: room,
    url,
    publishedAt: new Date(app.now()).toISOString(),
  });
}

const prices = new Set(['priceMax', 'priceMin', 'preApprovalAmount', 'hopedPrice']);

/** "We are a family of 5, so 4". */
const people = /\b(?:family|household) of \d+|\b\d+ (?:adults|children|kids|of us|people)\b/g;
/** "Built 1926, remodeled 2015". */
const laterWork = /\b(?:remodel|renovat|updat|redone|rebuilt|new )[^,;.]*/gi;

const isApproved = new RegExp(
  rawLines`
    ^\s*
    (?:y(?:es|ep|eah|up)?\b|already|pre-?\s?approved\b|(?:i am|we are|i['’]m|we['’]re)(?:\W*$| (?:already|(?:pre-?\s?)?approved)))|
    \b(?:was|were|been|got) (?:pre-?\s?)?approved\b
  `,
  'i',
);

/** They are asked for by the month. What stands behind a second amount is about that one. */
function feeByMonth(answer: string): number {
  const about = /^\D*[\d.,]+\D*/.exec(answer)?.[0] ?? '';
  const [, year, quarter] = /\b(?:(years?|yr|yearly|annual\w*)|(quarter\w*)|month\w*|mo)\b/i.exec(about) ?? [];
  const months = year ? 12 : quarter ? 3 : 1;
  return Math.round(_ifMoney(answer, false) / months);
}

function bathsIn(answer: string): number {
  const [, full = '', half = ''] = /(\d) full\W+(?:and )?(\d|an?) half/.exec(normalize(answer)) ?? [];
  return full ? Number(full) + (Number(half) || 1) / 2 : countIn(answer);
}

const countIn = (answer: string): number => Number(/\d+(?:\.\d+)?/.exec(normalize(answer).replaceAll(people, ' '))?.[0] ?? '');

/** In square feet, also of "2.1k" and "120 m²". */
function sizeIn(answer: string): number {
  if (/^\D*\d(?:\.\d+)?k\b/i.test(answer)) return _ifMoney(answer);
  const [, metres = ''] = /(\d[\d.,]*)\s*(?:m2|m²|sqm|sq\.? ?m\b|square met)/i.exec(answer) ?? [];
  const written = metres || (/\d[\d.,]*/.exec(answer)?.[0] ?? '');
  const size = Number(written.replace(/[.,](?=\d{3}(?!\d))/g, '').replace(/[.,]$/, ''));
  return Math.round(metres ? size * 10.764 : size);
}

function approvalIn(answer: string): string {
  // "Yes, but we haven't got the letter" is a yes.
  if (/^\s*(?:no|not|nope|nah|n)\b|^(?!\s*y).*(?:n[’']t|\b(?:am|are|been|have) not)\b/i.test(answer)) return 'No';
  return isApproved.test(answer) ? 'Yes' : answer.trim();
}

/** An answer in somebody's own words as its field keeps it; empty for none. */
export function valueOf(field: string, answer: string): string | number {
  if (prices.has(field)) return homePrice(answer, field === 'priceMin' ? 'least' : 'most') || '';
  if (field === 'hoaFee') return feeByMonth(answer) || '';
  if (field === 'yearBuilt') return /\b(?:1[6-9]|20)\d\d(?!\d)/.exec(answer.replace(laterWork, ''))?.[0] ?? answer.trim();
  if (field.startsWith('sqft')) return sizeIn(answer) || '';
  if (field.startsWith('baths')) return bathsIn(answer) || '';
  if (field.startsWith('beds')) return countIn(answer) || '';
  return field === 'preApproved' ? approvalIn(answer) : answer.trim();
}

/** Fills what is empty; what the agent has written stays, and the note on the person holds every answer. */
const filling = (record: object, wishes: { [field: string]: string | number }): object =>
  Object.fromEntries(Object.entries(wishes).filter(([field, value]) => value !== '' && !firstText(record, field)));

export async function _ifApply(app: App, form: IntakeForm, { fields = {}, at }: Act): Promise<{ ok: boolean }> {
  const contact = app.store.get('contact', form.contactId ?? '');
  if (!contact) return { ok: false };
  const { keys, title } = _ifSpec(form.kind);
  const answered = Object.entries(fields).filter(([, answer]) => answer.trim());
  const wishes = Object.fromEntries(
    answered.flatMap(([question, answer]) => (keys[question] ? [[keys[question], valueOf(keys[question], answer)]] : [])),
  );
  if (form.kind === 'seller') await fileHome(app, contact, wishes);
  else await fileSearch(app, contact, wishes);
  const lines = answered.map(([question, answer]) => `${question}\n${answer.trim()}`);
  const note = { title, text: [title, ...lines].join('\n\n'), date: at, system: true, kind: 'intake_form', source: form.id };
  const filed = await app.use(notes).addNoteToEntity('contact', contact.id, note);
  if (!filed) return { ok: false };
  const news = { title: `${displayName('contact', contact)} answered your questions`, sub: title, entityId: contact.id };
  addNews(app.use(arrivals), { kind: 'lead', at: new Date(app.now()).toISOString(), entityType: 'contact', ...news });
  return { ok: true };
}

async function fileSearch(app: App, contact: Contact, wishes: { [field: string]: string | number }): Promise<void> {
  const { _bnNeedsForContact, _bnCreateFor } = app.use(searches);
  const [need] = await _bnNeedsForContact(contact.id);
  if (need) await app.store.patch('buyer_need', need.id, filling(need, wishes) as Partial<BuyerNeed>);
  else await _bnCreateFor(contact, wishes);
}

/** The rest of a seller's answers is for the talk about the sale, and stands in the note. */
const ofHome = new Set(['address', 'city', 'propertyType', 'beds', 'baths', 'sqft', 'yearBuilt', 'hoaFee']);

/** Which of a seller's homes they tell of: people write an address their own way, but know its number. */
function homeMeant(owned: readonly Property[], address: string): Property | undefined {
  const numberOf = (street: string): string => /\d+/.exec(street)?.[0] ?? '';
  const { street } = partsOf(address);
  if (!numberOf(street)) return owned.length === 1 ? owned[0] : undefined;
  const streetOf = (home: Property): string => firstText(home, 'address', 'name');
  return (
    owned.find((home) => homeKey(streetOf(home)) === homeKey(street)) ??
    owned.find((home) => numberOf(streetOf(home)) === numberOf(street)) ??
    owned.find((home) => !numberOf(streetOf(home)))
  );
}

async function fileHome(app: App, contact: Contact, wishes: { [field: string]: string | number }): Promise<void> {
  const facts = Object.fromEntries(Object.entries(wishes).filter(([field]) => ofHome.has(field)));
  const address = text(facts['address']);
  const own = homeMeant(await app.store.find('property', { ownerRef: `contact:${contact.id}` }), address);
  if (own) await app.store.patch('property', own.id, filling(own, facts) as Partial<Property>);
  else if (address) await sellersHome(app, contact, facts);
}

/** The home at a seller's address: the one on file there, with what it lacked, else a new one. */
export async function sellersHome(app: App, seller: Contact, facts: { [field: string]: string | number }): Promise<Property> {
  const { store } = app;
  const address = text(facts['address']);
  const { street, ...town } = partsOf(address);
  // Who writes the whole address has named the town; a service of listings will tell them apart, and is to find the home.
  const place = Object.fromEntries(Object.entries(town).flatMap(([field, said]) => (said ? [[field, said]] : [])));
  const told: { [field: string]: string | number } & { address: string } = { ...place, ...facts, address: street };
  const homes = await openAddressBook(app);
  const known = store.get('property', homes.find(street, { city: text(told['city']), zip: text(told['zip']) }) ?? '');
  const owner = { owner: displayName('contact', seller), ownerRef: `contact:${seller.id}` };
  // A county's roll names them its own way: "ODELL WALTER & ANN".
  const isNamed = comparableName(known?.owner)
    .split(/[^\p{L}'-]+/u)
    .includes(comparableName(seller.lastName) || '-');
  const isTheirs = known && !text(known.ownerRef) && (!text(known.owner) || isNamed);
  if (known) await homes.fill(known, { ...told, ...(isTheirs && owner) }, 'a new seller');
  const home = known ?? (await store.put('property', { id: newId('Property-'), name: street, ...told, ...owner }));
  await store.link(home.id, seller.id);
  return home;
}

export type PulledForm = { ok: true; applied: number } | { ok: false; error: string };

/** Files a form's new answers. One that can't be filed now is asked for again. */
export function _ifPull(app: App, config: Config, { id }: Pick<IntakeForm, 'id'>): Promise<PulledForm> {
  return app.use(turns)(`intake ${id}`, () => pull(app, config, id));
}
async function pull(app: App, config: Config, id: string): Promise<PulledForm> {
  const form = app.store.get('intake_form', id);
  if (!form?.roomToken) return { ok: false, error: 'This form is not published.' };
  let items: Act[];
  try {
    ({ items = [] } = await app
      .use(rooms)
      ._roomFnCall(config, { op: 'roomActivity', room: form.roomToken, since: form.lastPulledAt ?? '' }));
  } catch (error) {
    return { ok: false, error: reasonOf(error) || 'sync failed' };
  }
  let applied = 0;
  const seen = { ...form.seen };
  for (const item of items.filter(({ kind, fields }) => kind === 'form' && fields).toSorted((a, b) => a.at.localeCompare(b.at))) {
    const key = `${item.at}|${item.name ?? ''}`;
    if (Object.hasOwn(seen, key)) continue;
    const filed = await _ifApply(app, form, item).catch(
      (error: unknown) => (app.log(`[intake-form] an answer waits: ${reasonOf(error)}`), { ok: false }),
    );
    // The next pull asks from here, and so brings this one again.
    if (!filed.ok) break;
    seen[key] = 1;
    applied += 1;
    await app.store.patch('intake_form', id, { seen, lastPulledAt: item.at }, { actor: 'zone' });
  }
  if (applied) app.log(`[intake-form] ${applied} answer(s) filed for ${form.kind} ${form.contactId}`);
  return { ok: true, applied };
}

export async function _ifSweep(app: App): Promise<void> {
  const config = app.loadConfig();
  const since = app.now() - openForMs;
  const open = (await app.store.find('intake_form')).filter(
    ({ roomToken, closedAt, publishedAt, createdAt }) => roomToken && !closedAt && Date.parse(publishedAt || createdAt || '') > since,
  );
  for (const form of open.slice(0, mostOfSweep)) await _ifPull(app, config, form);
}
