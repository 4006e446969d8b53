import type { App } from '#core/server/app.ts';
import { phrase } from '#core/shared/phrase.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { deals } from '#book/deals/server/door.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { _oppStageOf, isClosing, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fieldFormats } from '#book/records/server/door.ts';
import { isAiProtected } from '../../shared/protected-fields.ts';
import { plainStatus } from '../queries/derived.ts';
import { accountFor } from './arguments.ts';
import { saysNothing, storedKeys, valueMeant } from './field-rules.ts';

/** By a name's letters alone. The empty field is the reason, for a win or a loss as the stage has it. */
const _OPP_FIELDS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    name: 'name title dealname opportunityname',
    stage: 'stage dealstage status dealstatus',
    amount: 'amount value dealvalue dealsize',
    closeDate: 'closedate close closingdate expectedclose expectedclosedate',
    nextStep: 'nextstep nextsteps',
    nextStepDate: 'nextstepdate',
    probability: 'probability',
    forecastCategory: 'forecast forecastcategory',
    product: 'product products',
    owner: 'owner dealowner nam',
    source: 'source leadsource',
    company: 'company companyname account accountname',
    contactId: 'contactid',
    contactName: 'contactname contact primarycontact maincontact',
    wonReason: 'wonreason winreason',
    lostReason: 'lostreason lossreason',
    '': 'reason closereason winlossreason',
  }).flatMap(([field, names]) => names.split(' ').map((name) => [name, field])),
);

/** The field of a deal that a name such as "deal value" means, if any. */
export const dealFieldOf = (name: string): string | undefined => _OPP_FIELDS.get(name.toLowerCase().replace(/[^a-z]/g, '')) || undefined;

/** `YYYY-MM-DD`; empty for no text, null for one that is no date. A date without a year is this year's. */
export function _oppDate(given: unknown, now: Date = new Date()): string | null {
  const written = text(given);
  if (!written) return '';
  const year = now.getFullYear();
  return (
    readDay(/^\d{4}-\d\d-\d\d/.exec(written)?.[0] ?? written) || readDay(`${written} ${year}`) || readDay(`${written}/${year}`) || null
  );
}

/** The day that words such as "next Friday" or "in two weeks" are for; null where they say anything else. */
export function dayInWords(given: unknown, now: Date): string | null {
  const { phrase = '', date = null } = extractDate(text(given), now) ?? {};
  return phrase && phrase.length === text(given).length ? date : null;
}

const halfYear = 183 * 86_400_000;

/** In December, a deal that closes "Jan 15" closes in the year to come; in January, one that is closed "Dec 30" did in the last. */
function dealDay(given: unknown, now: Date, isClosed: boolean): string | null {
  const day = _oppDate(given, now) ?? dayInWords(given, now);
  if (!day || /\d{4}/.test(text(given))) return day;
  const inYear = (away: number): string | null => _oppDate(given, new Date(now.getFullYear() + away, 0, 1));
  if (isClosed && day > localDay(now)) return inYear(-1) || day;
  return Date.parse(day) < now.getTime() - halfYear ? inYear(1) : day;
}

/** The value as it is to be stored; undefined for one that the field can't hold. */
function valueFor(field: string, value: unknown, now: Date, isClosed: boolean): unknown {
  if (field === 'stage') return _oppStageOf(value) || undefined;
  if (field === 'amount') return wholeAmount(value);
  if (field === 'closeDate' || field === 'nextStepDate') return dealDay(value, now, isClosed && field === 'closeDate') ?? undefined;
  if (field !== 'probability') return typeof value === 'string' ? value.slice(0, 2000) : value;
  const written = text(value).replace(/ ?(?:%|percent)$/i, '');
  const share = Number(written || NaN) * (/^0?\.\d+$/.test(text(value)) ? 100 : 1);
  return Number.isFinite(share) ? Math.round(Math.min(100, Math.max(0, share)) * 100) / 100 : undefined;
}

/** "On hold" is no stage: users have a status of their own for it. */
const isOwnStatus = (name: string, value: unknown): boolean =>
  /status/i.test(name) && !_oppStageOf(value) && !plainStatus.test(text(value));

/** The fields of a deal as a model named and wrote them, and the words for those that can't be used. */
export function readDealFields(input: Fields, stage: string | undefined, now: Date): { updates: Fields; refusals: string[] } {
  const named = Object.entries(input).map(([name, value]) => ({
    name,
    value,
    field: isOwnStatus(name, value) ? name : (_OPP_FIELDS.get(name.toLowerCase().replace(/[^a-z]/g, '')) ?? name),
  }));
  const becomes = _oppStageOf(named.find(({ field }) => field === 'stage')?.value) || stage || '';
  const isLost = /lost/i.test(becomes);
  const updates: { [field: string]: unknown } = {};
  const refusals: string[] = [];
  for (const { name, value, field: mapped } of named) {
    const field = mapped || (isLost ? 'lostReason' : 'wonReason');
    const read = valueFor(field, value, now, isClosing(becomes));
    if (field !== 'contactId' && isAiProtected(field)) refusals.push(`${name} (protected)`);
    else if (read !== undefined) updates[field] = read;
    else refusals.push(`${field} "${cellText(value)}"${field === 'stage' ? ` (one of: ${OPP_STAGES.join(', ')})` : ''}`);
  }
  return { updates, refusals };
}

/** One change in words. */
export function changeOf(field: string, before: unknown, after: unknown): string {
  return `${field}: ${cellText(before) || '(empty)'} → ${cellText(after) || '(empty)'}`;
}

/** Whom a deal's new contact is, by their id or as they are called at its account. */
async function contactMeant({ store, use }: App, wanted: string, accountId: string): Promise<Contact | undefined> {
  const account = accountWith(store, accountId);
  const staff = account && !store.get('contact', wanted) ? await use(people).around(account.type, { id: account.id }) : [];
  const called = comparableName(wanted);
  const whole = staff.filter((person) => comparableName(displayName('contact', person)) === called);
  const found = whole.length ? whole : staff.filter(({ firstName }) => comparableName(firstName) === called);
  return store.get('contact', wanted) ?? (found.length === 1 ? found[0] : undefined);
}

/** What names an account or a person says so in each of a deal's fields for them; gives the words for those that nobody knows. */
async function nameLinked(app: App, deal: Opportunity, updates: { [field: string]: unknown }): Promise<string[]> {
  const [id, name, contact] = [
    text(updates['companyId']),
    text(updates['company']),
    text(updates['contactId']) || text(updates['contactName']),
  ];
  const found = await accountFor(app, { ...deal }, { id, name });
  const account = typeof found === 'string' ? undefined : found;
  const refusals: string[] = [];
  if (account) Object.assign(updates, { companyId: account.id, company: account.name });
  if (account?.type === 'partner') delete updates['company'];
  if (typeof found === 'string') {
    delete updates['companyId'];
    delete updates['company'];
    refusals.push(`${id ? 'companyId' : 'company'} "${id || name}" (${found})`);
  }
  const person = contact && (await contactMeant(app, contact, account?.id ?? (deal.companyId || deal.partnerId || '')));
  if (person)
    Object.assign(updates, { contactId: person.id, contactName: displayName('contact', person), contactEmail: person.email ?? '' });
  else if (contact) {
    delete updates['contactId'];
    delete updates['contactName'];
    refusals.push(`contact "${contact}" (give contactId, from search_records)`);
  }
  return refusals;
}

interface DealUpdated {
  ok: boolean;
  msg: string;
  updates: Fields;
  /** Each change in words. */
  changes?: string[];
}

export async function _aiUpdateOpportunity(app: App, id: string, input: Fields): Promise<DealUpdated> {
  const deal = app.store.get('opportunity', id);
  if (!deal)
    return { ok: false, msg: `Opportunity not found: ${id} -- search_records with record_type "opportunity" gives the id.`, updates: {} };
  const keyOf = storedKeys(app, 'opportunity');
  const named = Object.entries(input).map(
    ([name, value]) => [keyOf(name), valueMeant(app, 'opportunity', keyOf(name), value), value] as const,
  );
  const meant = Object.fromEntries(named.filter(([, value]) => value !== undefined));
  const { updates: given, refusals } = readDealFields(meant, deal.stage, new Date(app.now()));
  for (const [name, value, written] of named) if (value === undefined) refusals.push(`${name} "${cellText(written)}" (${saysNothing})`);
  const updates: Fields = {};
  // The user's own fields hold days and amounts too.
  for (const [field, value] of Object.entries(given)) {
    const read = app.use(fieldFormats).readTyped('opportunity', { [field]: value }, deal);
    if (typeof read === 'string') refusals.push(read);
    else Object.assign(updates, read);
  }
  refusals.push(...(await nameLinked(app, deal, updates as { [field: string]: unknown })));
  const refused = refusals.join('; ');
  if (!Object.keys(updates).length)
    return { ok: false, msg: `Nothing to change on ${deal.name || id}${phrase(' -- could not use: ', refused)}`, updates };

  const saved = await app.api(updateDeal, { action: 'update', oppId: id, updates }).catch(() => ({ ok: false as const, error: '' }));
  if (!saved.ok) return { ok: false, msg: `Could not update ${deal.name || id}: ${saved.error || 'the save failed'}`, updates: {} };
  if (saved.closedWon) await app.use(deals).ownNamed(saved.opp);
  const [before, after]: Fields[] = [{ ...deal }, { ...saved.opp }];
  const changes = Object.keys(updates).map((field) => changeOf(field, before?.[field], after?.[field]));
  return {
    ok: true,
    msg: `✓ Updated ${deal.name || 'the deal'}${phrase(' (', deal.company, ')')}: ${changes.join('; ')}${phrase('. Not changed: ', refused)}`,
    updates,
    changes,
  };
}
