/** What leaves the computer for an event's page and its mail. Everything is cut to size here, and nothing unknown passes. */
import type { App } from '#core/server/app.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import type { Config } from '#core/shared/config.ts';
import { address } from '#core/shared/addresses.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { ownName } from '#core/shared/self.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { MailToWrite } from '#mail/mailbox/shared/outgoing.ts';
import { usualKit } from '#insight/reports/shared/brand-kit.ts';
import type { EventRecord } from '../shared/event.ts';
import {
  blockKinds,
  fieldTypes,
  type BlockKind,
  type EventBrand,
  type FormField,
  type HostGroup,
  longest,
  mostPartners,
  mostPictures,
  type PageBlock,
  sentKey,
} from '../shared/page-design.ts';
import { isLive, pageTitle } from '../shared/room.ts';
import type { EventPartner, PageHosts, TeamPerson } from '../shared/routes.ts';
import { eventRecords } from './door.ts';
import { partnerTypes } from './partner-order.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The name that the mail of events bears. */
    eventFromName: string;
    /** Ends the ids of events on guests' calendars. */
    eventCalendarDomain: string;
  }
}

const plainAddress = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/;
const bareLink = /^https?:\/\/[^\s"'<>]+$/i;
function link(value: unknown): string {
  const address = wholeAddress(text(value));
  return bareLink.test(address) ? address.slice(0, 500) : '';
}

function image(value: unknown, most = 220_000): string {
  const given = text(value);
  if (/^https:\/\/[^\s"'<>]+$/i.test(given)) return given;
  return given.length <= most && /^data:image\/(?:png|jpe?g|webp|gif);base64,[\w+/=]+$/i.test(given) ? given : '';
}

/** Where answers to the event's mail go first: its own address, else the user's. */
export function _evReplyToFor(event: EventRecord, { userEmail = '' }: Config): string {
  const own = [event.replyTo, userEmail].map((one) => firstAddress(text(one)));
  return own.find((one) => plainAddress.test(one)) ?? '';
}

export function _evReplyToListFor(event: EventRecord, config: Config): string {
  const also = Array.isArray(event.replyAlso) ? event.replyAlso : [];
  const all = [_evReplyToFor(event, config), ...also].map((one) => text(one).toLowerCase()).filter((one) => plainAddress.test(one));
  return [...new Set(all)].slice(0, 8).join(', ');
}

/**
 * The partners that are linked to the event: as many as its page names, or `most`. Who was put on it last stands last, and
 * takes nobody's place on the page.
 */
export async function _evPartnersFor(app: App, eventId: string, most: number = mostPartners): Promise<EventPartner[]> {
  const { store } = app;
  const linked = store.getLinked(eventId);
  const records = partnerTypes(app).flatMap((type) =>
    linked.flatMap((id) => {
      const record = store.get(type, id);
      const name = record ? firstText(record, 'name', 'companyName').slice(0, 120) : '';
      return record && name ? { type, name, record } : [];
    }),
  );
  const { partnerOrder = [] } = app.use(eventRecords).byId(eventId)?.rec ?? {};
  // Who stands in no order was on the event before it had one.
  const place = ({ record }: (typeof records)[number]): number => partnerOrder.indexOf(record.id);
  const since = ({ record }: (typeof records)[number]): string => firstText(record, 'createdAt');
  return records
    .toSorted((a, b) => place(a) - place(b) || since(a).localeCompare(since(b)))
    .slice(0, most)
    .map(({ type, name, record }) => {
      const url = wholeAddress(firstText(record, 'url', 'website', 'companyUrl')).slice(0, 300);
      const email = firstText(record, 'email', 'contactEmail').toLowerCase();
      return { id: record.id, type, name, url, logo: partnerLogo(app, record, url), email };
    });
}

/** Its own picture, else its website's icon. */
function partnerLogo(app: App, record: AnyRecord, url: string): string {
  const logo = firstText(record, 'logoUrl', 'logo', 'logoBase64');
  const isLogo =
    logo.length <= 300_000 && (/^https:\/\/\S+$/i.test(logo) || /^data:image\/(?:png|jpe?g|webp|svg\+xml);base64,/i.test(logo));
  if (isLogo) return logo;
  const host = URL.parse(url)?.hostname;
  return host ? `${address(app.loadConfig(), 'faviconUrl')}?domain=${encodeURIComponent(host)}&sz=128` : '';
}

const colour = (value: unknown): string => (/^#[0-9a-f]{6}$/i.test(text(value)) ? text(value) : '');

/** The look of the event: its kit's, else the usual one's, with the accent that was picked for it alone. */
export async function _evBrandFor({ store }: App, event: EventRecord): Promise<EventBrand> {
  const kits = await store.find('brand');
  const kit = kits.find(({ id }) => id === event.brandKitId) ?? kits.find(({ isDefault }) => isDefault);
  return {
    primary: colour(kit?.primaryColor) || usualKit.primaryColor,
    accent: colour(event.themeAccent) || colour(kit?.accentColor) || usualKit.primaryColor,
    font: text(kit?.fontFamily).slice(0, 200) || usualKit.fontFamily,
    logo: text(kit?.logoBase64),
    footer: text(kit?.footerText).slice(0, 300),
    ...(kit && { kitId: kit.id, kitName: text(kit.name) }),
  };
}

type Given = { readonly [field: string]: unknown };
const rowsOf = (value: unknown, most: number): Given[] =>
  Array.isArray(value) ? value.slice(0, most).filter((row) => row && typeof row === 'object') : [];
const cut = (value: unknown, most: number): string =>
  (value === null || value === undefined || typeof value === 'object' ? '' : String(value)).slice(0, most);

const contents: { readonly [Kind in BlockKind]?: (block: Given) => object } = {
  text: ({ text: words, useDescription }) => ({ text: cut(words, longest.text), useDescription: useDescription === true }),
  agenda: ({ rows }) => ({
    rows: rowsOf(rows, 40).map(({ time, item, who }) => ({
      time: cut(time, longest.time),
      item: cut(item, longest.item),
      who: cut(who, longest.who),
    })),
  }),
  speakers: ({ people }) => ({
    people: rowsOf(people, 24).map(({ name, title, company, linkedin, photo, blurb }) => ({
      name: cut(name, longest.name),
      title: cut(title, longest.title),
      company: cut(company, longest.company),
      linkedin: link(linkedin),
      photo: image(photo, 90_000),
      blurb: cut(blurb, longest.blurb),
    })),
  }),
  faq: ({ items }) => ({ items: rowsOf(items, 30).map(({ q, a }) => ({ q: cut(q, longest.q), a: cut(a, longest.a) })) }),
  gallery: ({ images }) => ({
    images: (Array.isArray(images) ? images : [])
      .map((one) => image(one, 260_000))
      .filter(Boolean)
      .slice(0, mostPictures),
  }),
  video: ({ url }) => ({ url: link(url) }),
  button: ({ label, url }) => ({ label: cut(label, longest.label), url: link(url) }),
  closing: ({ text: words }) => ({ text: cut(words, longest.closing) }),
};

export function _evBlocksClean(list: unknown): PageBlock[] {
  const known = rowsOf(list, 40).filter(({ kind }) => blockKinds.includes(kind as BlockKind));
  return known.map((block, at) => ({
    id: cut(block['id'], 24) || `b${at}`,
    kind: block['kind'],
    on: block['on'] !== false,
    ...(block['title'] ? { title: cut(block['title'], longest.title) } : {}),
    ...contents[block['kind'] as BlockKind]?.(block),
  })) as PageBlock[];
}

export function _evFormFieldsClean(list: unknown): FormField[] {
  const fields = new Map<string, FormField>();
  for (const given of rowsOf(list, 20)) {
    const label = text(given['label']).slice(0, longest.question);
    const key = sentKey(text(given['key']) || label);
    if (!label || !key || fields.has(key)) continue;
    const type = fieldTypes.find((one) => one === given['type']) ?? 'text';
    const choices = Array.isArray(given['options']) ? given['options'].map(text) : text(given['options']).split(/[,\n]/);
    const options = choices.map((one) => one.trim().slice(0, 60)).filter(Boolean);
    fields.set(key, {
      key,
      label,
      type,
      required: given['required'] === true,
      ...(type === 'select' && { options: options.slice(0, 30) }),
    });
  }
  return [...fields.values()];
}

/** Guests see the organization that runs the event, and never the product. */
export function _evFromName(config: Config): string {
  const own = text(config.eventFromName);
  if (own) return own.slice(0, 120);
  const domain = text(config.userEmail).split('@')[1] ?? '';
  const ofDomain = isFreeMail(domain) ? '' : (domain.split('.')[0] ?? '').replace(/^./, (first) => first.toUpperCase());
  const name =
    firstText(config, 'orgName', 'companyName', 'company', 'userCompany') || ownName(config) || firstText(config, 'fromName') || ofDomain;
  if (!name) return 'Events';
  return (/\bevents?\b/i.test(name) ? name : `${name} Events`).slice(0, 120);
}

export function _evFromNameFor(event: EventRecord, config: Config): string {
  return text(event.fromName).slice(0, 120) || _evFromName(config);
}

/** Who invites in guests' calendars, which take a change from nobody else: the mailbox, whoever carries the mail. */
export function organizerOf({ use }: App, config: Config): string {
  return use(sending).leavesFrom(config, {}) || (config.userEmail ?? '');
}

/** How an event's mail leaves from the user's own mailbox: under the event's name, and answered to whom it names. */
export function eventSender(event: EventRecord, config: Config): Pick<MailToWrite, 'fromName' | 'headers'> {
  const replyTo = text(event.replyTo) || event.replyAlso?.length ? _evReplyToListFor(event, config) : '';
  return { fromName: _evFromNameFor(event, config), ...(replyTo && { headers: { 'Reply-To': replyTo } }) };
}

/** The people who are linked to the event; a guest whose contact was linked is none of them, unless they were given a role. */
export async function eventTeam({ store }: App, event: EventRecord): Promise<TeamPerson[]> {
  const roles = event.teamRoles ?? {};
  const guests = await store.find('lead', { eventId: event.id });
  const isGuest = (id: string, email: string): boolean =>
    !roles[id] && guests.some((guest) => guest.contactId === id || (email && comparable(guest.email) === comparable(email)));
  return store.getLinked(event.id).flatMap((id) => {
    const [type, record] =
      (
        [
          ['contact', store.get('contact', id)],
          ['partner', store.get(tableName('partner'), id)],
        ] as const
      ).find(([, found]) => found) ?? [];
    const email = record ? firstText(record, 'email', 'contactEmail').toLowerCase() : '';
    // A partner without a first name is a firm, and stands among the partners.
    if (!type || !record || isGuest(id, email) || (type === 'partner' && !firstText(record, 'firstName') && !roles[id])) return [];
    const title = firstText(record, 'jobTitle', 'title');
    return [
      {
        id,
        type,
        name: displayName(type, record),
        email,
        title,
        company: firstText(record, 'company', 'companyName'),
        role: roles[id] ?? '',
      },
    ];
  });
}

/** The hosts as the page names them, side by side: the user's own people, then those of each partner. */
export async function pageHostsOf(app: App, event: EventRecord): Promise<PageHosts> {
  const config = app.loadConfig();
  const hosts = (await eventTeam(app, event)).filter(({ role }) => role !== 'support');
  const partners = await _evPartnersFor(app, event.id);
  const ownDomain = text(config.userEmail).split('@')[1] ?? '';
  const orgName = firstText(config, 'orgName', 'companyName', 'company', 'userCompany');
  const isOwn = ({ email, company }: TeamPerson): boolean =>
    Boolean(ownDomain && !isFreeMail(ownDomain) && email.endsWith(`@${ownDomain}`)) ||
    (orgName !== '' && comparable(company) === comparable(orgName));
  const sideOf = (host: TeamPerson): string => (isOwn(host) || !host.company ? 'org' : host.company);
  const groups = Map.groupBy(hosts, sideOf);
  const hostGroups = [...groups].map(([side, people]): HostGroup => {
    const partner = partners.find(({ name }) => comparable(name) === comparable(side));
    const own = { name: orgName, logo: orgLogo(config), url: '' };
    const { name, logo, url } = side === 'org' ? own : { name: side, logo: partner?.logo ?? '', url: partner?.url ?? '' };
    return { side, name, logo, url, people: people.map((one) => ({ name: one.name, title: one.title })) };
  });
  return {
    hosts: hosts.map(({ name, title, company }) => ({ name, title, company: company || orgName })),
    hostGroups: hostGroups.toSorted((a, b) => Number(b.side === 'org') - Number(a.side === 'org')),
    hostLogos: Object.fromEntries(hostGroups.flatMap(({ name, logo }) => (name && logo ? [[name, logo]] : []))),
  };
}

export function orgLogo(config: Config): string {
  const logo = firstText(config, 'orgLogoUrl', 'orgLogo', 'orgLogoPng');
  return /^https:\/\/|^data:image\//i.test(logo) ? logo : '';
}

/** The live pages that name somebody as a host, a speaker or in a text. */
export async function pagesNaming(names: (shown: object) => boolean, app: App): Promise<string[]> {
  const titles: string[] = [];
  for (const room of (app.loadConfig().eventRooms ?? []).filter(isLive)) {
    const event = app.use(eventRecords).byId(room.eventId ?? '')?.rec as EventRecord | undefined;
    if (event && names({ blocks: event.pageBlocks, text: event.description, team: await eventTeam(app, event) }))
      titles.push(pageTitle(event));
  }
  return titles;
}
