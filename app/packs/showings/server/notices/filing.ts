// What the service for booking showings mails about a showing becomes one record of it, which later mails keep current.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { mailIndex, mailReading } from '#mail/mailbox/server/door.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import { contactIndex, listingAgents, listings, places, type FoundListing } from '#packs/homes/server/door.ts';
import { _siteAddrKey, _siteNorm, partsOf } from '#packs/homes/shared/address-key.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { propertyIdOf } from '#packs/homes/shared/listing.ts';
import { linkShowing } from '../day-records.ts';
import { _stIsShowingTime, isNoticed, parseNotice, type ParsedNotice } from '../../shared/notice.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The mail that was there before the pack has been looked through. */
    showingNoticesRead: boolean;
  }
}

export interface ShowingNotices {
  /** Whether the Showings type has the fields that a notice fills; gives it those it lacks. */
  _stEnsureShowingFields(): Promise<boolean>;
  /** Files a mail when it is a notice; gives the record's id. */
  file(mail: Email): Promise<string | undefined>;
  /** Once, what came before there was a type for it. */
  catchUp(): Promise<void>;
}
export const showingNotices: Service<ShowingNotices> = service('notices of showings');

const type = 'showing';
const bySystem = { actor: 'system', onlyChanges: true };
const noticeFields = ['listingAgent', 'showingStatus', 'mlsNumber', 'confirmation'];
const plain = (value: unknown): string => text(value).toLowerCase().replaceAll(/\s+/g, ' ');

/** Whether the user brings the buyer, which decides on which side of the table a notice lands. */
export async function _stIAmBuyerAgent(
  app: App,
  config: Config,
  { agentEmail, agentName }: Pick<ParsedNotice, 'agentEmail' | 'agentName'>,
): Promise<{ yes: boolean; me: Contact | undefined }> {
  const me = await app.use(listings)._bzMe(config);
  const managed = app.use(listingAgents)._lsManaged(config);
  const addresses = [config.userEmail, config.zevirAgent?.email, me?.email, ...managed.map(({ email }) => email)].map(plain);
  const names = [me && personName(me), ...managed.map(({ name }) => name)].map(plain);
  const isOne = (known: readonly string[], given: string): boolean => given !== '' && known.includes(given);
  return { yes: isOne(addresses, plain(agentEmail)) || isOne(names, plain(agentName)), me };
}

/** Up to its town. A unit may stand behind a comma of its own, and is another home than its neighbour. */
const streetIn = (address: string): string =>
  address.includes(',')
    ? /^[^,]*(?:,\s*(?:#|(?:apt|apartment|unit|ste|suite|no)\b)[^,]*)?/i.exec(address)![0].replace(',', '').trim()
    : partsOf(address).street;

/** The home on file at an address; none where two towns have one and the notice doesn't tell which. */
async function homeAt(app: App, address: string): Promise<{ listingId: string; listingType: string; propertyId: string } | undefined> {
  const street = streetIn(address);
  const key = _siteAddrKey(street);
  if (!key) return undefined;
  const found = (await app.use(places).like(street)).filter(({ label }) => _siteAddrKey(label) === key);
  const town = ({ sub }: { sub: string }): string => _siteNorm(sub.split(/[,·]/)[0]!);
  const inTown = found.filter((place) => town(place) && _siteNorm(address).includes(town(place)));
  const homes = inTown.length ? inTown : new Set(found.map(town)).size > 1 ? [] : found;
  const listing = homes.filter(({ kind }) => kind === 'listing').toSorted((a, b) => Number(b.live) - Number(a.live))[0];
  const property = homes.find(({ kind }) => kind === 'property');
  if (!listing) return property && { listingId: '', listingType: '', propertyId: property.id };
  const record = app.use(listings)._bzFindListing(listing.id);
  return { listingId: listing.id, listingType: listing.type, propertyId: record ? propertyIdOf(record) : '' };
}

export function makeShowingNotices(app: App): ShowingNotices {
  const { store } = app;
  let _stFieldsDone = false;

  async function _stEnsureShowingFields(): Promise<boolean> {
    if (_stFieldsDone) return true;
    const types = app.use(customTypes);
    const showing = types.all().get(type);
    if (!showing) return false;
    try {
      const isMissing = noticeFields.some((field) => !showing.fields?.includes(field)) || !showing.fieldTypes?.['listingAgent'];
      if (isMissing) {
        await types.change((all) => {
          const now = all.get(type);
          if (!now) return;
          const fields = [...new Set([...(now.fields ?? []), ...noticeFields])];
          all.set(type, { ...now, fields, fieldTypes: { listingAgent: 'ref:contact', ...now.fieldTypes } });
        });
        app.log('[showings] Showings type gained listingAgent + status fields');
      }
      return (_stFieldsDone = true);
    } catch (error) {
      app.log(`[showings] fields of notices not added: ${reasonOf(error)}`);
      return false;
    }
  }

  /** An agent as a record names one, with their contact where there is one. */
  async function named(field: string, name: string, email: string): Promise<object> {
    const index = await app.use(contactIndex)();
    const sameName = index.byName(name);
    const id = (email && index.byEmail(email)) || (sameName.length === 1 ? sameName[0] : undefined);
    const contact = id ? store.get('contact', id) : null;
    const shown = (contact && personName(contact)) || name || email;
    return shown ? { [field]: shown, ...(contact && { [`${field}Ref`]: `contact:${contact.id}` }) } : {};
  }

  /** The showing that an earlier mail told of: not each names the agent, the number or the former day. */
  async function toldBefore({ status, date, formerDate, ...notice }: ParsedNotice, label: string): Promise<string | undefined> {
    const isMoved = status === 'Rescheduled';
    const isSame = (showing: Showing): boolean => {
      const [number, agent] = [firstText(showing, 'confirmation'), plain(showing.buyerAgent)];
      if (number && notice.confirmation) return number === notice.confirmation;
      if (agent && notice.agentName) return agent === plain(notice.agentName);
      return isMoved || !notice.time || showing.showingTime === notice.time;
    };
    const onDay = await store.find(type, { showingDate: (isMoved && formerDate) || date });
    const home = _siteAddrKey(label);
    const found = onDay.filter((showing) => isNoticed(showing) && _siteAddrKey(text(showing.property)) === home && isSame(showing));
    return found.length === 1 ? found[0]!.id : undefined;
  }

  /** Who sells the home: whom the mail or the listing names, else the user, unless they bring the buyer. */
  async function sellerOf(notice: ParsedNotice, listing: FoundListing | undefined): Promise<{ name: string; email: string }> {
    const { listingAgent: told } = notice;
    if (told.name || told.email) return told;
    const carries = listing && app.use(listingAgents)._lsListingAgent(listing);
    if (carries?.name) return carries;
    const config = app.loadConfig();
    const { yes: isBuyers, me } = await _stIAmBuyerAgent(app, config, notice);
    if (isBuyers) return told;
    return { name: me ? personName(me) : text(config.userName), email: text(me?.email) || text(config.userEmail) };
  }

  /** The showing that a notice tells of, by its number or by its home, day and agent. */
  async function showingOf(notice: ParsedNotice, label: string): Promise<string> {
    const { date, time, confirmation, agentName, agentEmail } = notice;
    const key = confirmation || [_siteAddrKey(label), date, agentEmail || plain(agentName) || time].join('|');
    const made = `Shw-${createHash('sha256').update(`notice|${key}`).digest('hex').slice(0, 16)}`;
    return store.get(type, made) ? made : ((await toldBefore(notice, label)) ?? made);
  }

  async function fieldsOf(notice: ParsedNotice, label: string): Promise<object> {
    const { address, date, time, status, mlsNumber, confirmation, agentName, agentEmail, agentPhone } = notice;
    const home = await homeAt(app, address);
    const listing = home?.listingId ? app.use(listings)._bzFindListing(home.listingId) : undefined;
    const seller = await sellerOf(notice, listing);
    return {
      property: label,
      ...(listing && { listing: label, listingId: listing.id, listingRef: `${listing._type}:${listing.id}` }),
      ...(home?.propertyId && { propertyRef: `property:${home.propertyId}` }),
      showingDate: date,
      ...(time && { showingTime: time }),
      ...(status && { showingStatus: status }),
      ...(mlsNumber && { mlsNumber }),
      ...(confirmation && { confirmation }),
      ...(await named('listingAgent', seller.name, seller.email)),
      ...(await named('buyerAgent', agentName, agentEmail)),
      ...(agentPhone && { buyerAgentPhone: agentPhone }),
    };
  }

  async function file(mail: Email): Promise<string | undefined> {
    if (!_stIsShowingTime(mail) || !(await _stEnsureShowingFields())) return undefined;
    const body = text(mail.body) || app.use(mailReading).textOfHtml(text(mail.html));
    const notice = parseNotice(text(mail.subject), body, text(mail.date));
    if (!notice.address || !notice.date) return undefined;
    const label = streetIn(notice.address);
    const id = await showingOf(notice, label);
    const stored = store.get(type, id) as AnyRecord | null;
    // The service also asks for feedback and sends reports.
    if (!notice.status && !/appointment details/i.test(body)) return stored?.id;
    // A first sync may bring an appointment's mails in any order: the newest tells how it stands, and tells it once.
    const noticeAt = text(mail.date);
    if (stored && text(stored['noticeAt']) >= noticeAt) return id;
    const who = notice.agentName || notice.agentEmail || text(stored?.['buyerAgent']) || 'a showing';
    const fields = { name: `${label} — ${who}`, ...(await fieldsOf(notice, label)), noticeAt, emailId: mail.id, id };
    await store.put(type, { ...stored, ...fields }, bySystem);
    await linkShowing(app, fields);
    return id;
  }

  async function catchUp(): Promise<void> {
    if (app.loadConfig().showingNoticesRead || !app.use(customTypes).all().has(type)) return;
    const fitting: string[] = [];
    await eachInSteps(await app.use(mailIndex).mails(), ({ tbl, dir, gone, subject, addr, id }) => {
      if (tbl === 'email' && dir === 'in' && !gone && (/showing|appointment/i.test(subject) || addr.endsWith('showingtime.com')))
        fitting.push(id);
    });
    for (const id of fitting.toReversed()) {
      await pause();
      const mail = store.get('email', id);
      if (mail) await file(mail);
    }
    await app.saveConfig({ showingNoticesRead: true });
  }

  return { _stEnsureShowingFields, file, catchUp };
}
