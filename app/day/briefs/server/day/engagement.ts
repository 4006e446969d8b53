/** What came of the mails to people, and when somebody was last written to. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _zvSendClass, directionOf, timeOf, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { type Addressed, addressesOf } from '#outreach/tracking/shared/engagement.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import type { PersonEngagement } from '../../shared/morning-brief.ts';

type Read = Pick<EmailTrack, 'openCount' | 'clickCount' | 'clickSuspect' | 'sentAt' | 'firstOpenAt' | 'lastOpenAt'>;

const wasOpened = (row: Read): boolean => genuineOpens(row) > 0;
const wasClicked = ({ clickCount, clickSuspect }: Read): boolean => Number(clickCount) > 0 && !clickSuspect;
const isReal = (row: AnyMail): boolean => _zvSendClass(row) !== 'unsent';

/** The engagement of one contact or lead. Each tracked mail and each message counts once, however it names the person. */
export async function engFor({ store }: App, person: Addressed & { id: string }): Promise<PersonEngagement> {
  const [ids, addresses] = [[person.id], addressesOf(person)];
  const mark = { contactId: ids, contactEmail: addresses, addr: addresses, email: addresses };
  const [tracked, own, synced] = await Promise.all([
    store.findAny('email_track', { contactId: ids, toKey: addresses }),
    store.findAny('email_send', mark) as Promise<AnyMail[]>,
    store.findAny('email', { contactId: ids, contactEmail: addresses, addr: addresses }) as Promise<AnyMail[]>,
  ]);
  const known = new Set(own.flatMap(({ messageId }) => messageId || []));
  // What the app sent comes back from the mailbox as a copy.
  const copies = synced.filter(({ messageId }) => !messageId || !known.has(messageId));
  const sent = [
    ...own.filter((row) => directionOf(row, 'email_send') === 'out' && isReal(row)),
    ...copies.filter((row) => directionOf(row, 'email') === 'out'),
  ].toSorted((a, b) => timeOf(a).localeCompare(timeOf(b)));
  const replies =
    own.filter((row) => directionOf(row, 'email_send') === 'in').length +
    copies.filter((row) => directionOf(row, 'email') === 'in' && isWritten(row)).length;
  const [opens, clicks, last] = [tracked.filter(wasOpened).length, tracked.filter(wasClicked).length, sent.at(-1)];
  return {
    opens,
    clicks,
    replies,
    sends: sent.length,
    lastOut: last ? timeOf(last) : '',
    lastSubject: (last?.subject ?? '').slice(0, 70),
    interest: opens * 2 + clicks * 6 + replies * 10,
  };
}

/** Every address in the fields that name whom a mail went to, in lower case. */
export function _addrsOf({ addr, contactEmail, to }: { addr?: unknown; contactEmail?: unknown; to?: unknown }): string[] {
  const found = [addr, contactEmail, to].flatMap((field) => String(field ?? '').match(/[^\s<>,;"'[\]]+@[^\s<>,;"'[\]]+/g) ?? []);
  return [...new Set(found.map((address) => address.toLowerCase()))];
}

/** When each account, address and mail domain was last written to, as ISO text. */
export interface LastTouch {
  byCompany: ReadonlyMap<string, string>;
  byAddress: ReadonlyMap<string, string>;
  byDomain: ReadonlyMap<string, string>;
}
export const lastTouch: Service<() => Promise<LastTouch>> = service('who was last written to');

const sendFields = [
  ...(['addr', 'contactEmail', 'to', 'status', 'kind', 'sequenceId', 'emlExportedAt', 'sentAt', 'messageId', 'via'] as const),
  ...(['direction', 'dir'] as const),
];

export function makeLastTouch(app: App): () => Promise<LastTouch> {
  const { store, use } = app;
  async function make(): Promise<LastTouch> {
    const [byCompany, byAddress, byDomain] = [new Map<string, string>(), new Map<string, string>(), new Map<string, string>()];
    const keep = (times: Map<string, string>, key: string, at: string): void => {
      if (key && at > (times.get(key) ?? '')) times.set(key, at);
    };
    const noteOut = (addresses: readonly string[], companyId: string, at: string): void => {
      keep(byCompany, companyId, at);
      for (const address of addresses) {
        keep(byAddress, address, at);
        const domain = _domainFromEmail(address);
        if (!isFreeMail(domain)) keep(byDomain, domain, at);
      }
    };
    // The index knows the account of each mail, and one address; a mail to several has the others in its row.
    const went = new Map<string, string[]>();
    await eachInSteps(await store.findLiteSoon('email_send', sendFields), (row) => {
      const mail = row as object as AnyMail;
      if (directionOf(mail, 'email_send') === 'out' && isReal(mail)) went.set(row.id, _addrsOf(row));
    });
    await eachInSteps(await use(mailIndex).mails(), ({ tbl, id, dir, addr, acct, at }) => {
      const addresses = tbl === 'email' ? [addr] : went.get(id);
      if (dir === 'out' && addresses) noteOut(addresses, acct, at);
    });
    return { byCompany, byAddress, byDomain };
  }
  const version = (): string => (['email', 'email_send', 'company'] as const).map((table) => store.tableVersion(table)).join('.');
  return keptBy(app, 'last touches', version, make);
}

export interface Engaged {
  opens: number;
  clicks: number;
  w: number;
}
export const engagedContacts: Service<() => Promise<ReadonlyMap<string, Engaged>>> = service('contacts that read their mails');
const leastWeight = 8;

/** Those who opened and clicked enough to be worth a word, from the tracked mails alone. */
export function makeEngagedContacts(app: App): () => Promise<ReadonlyMap<string, Engaged>> {
  const { store, use } = app;
  const fields = ['contactId', 'toKey', 'openCount', 'clickCount', 'clickSuspect', 'sentAt', 'firstOpenAt', 'lastOpenAt'] as const;
  async function make(): Promise<ReadonlyMap<string, Engaged>> {
    const names = await use(addressIndex)();
    const found = new Map<string, Engaged>();
    await eachInSteps(await store.findLiteSoon('email_track', fields), (row) => {
      const read = row as object as Read;
      const [opens, clicks] = [Number(wasOpened(read)), Number(wasClicked(read))];
      if (!opens && !clicks) return;
      const byAddress = names.withAddress(String(row.toKey ?? '')).flatMap(({ type, id }) => (type === 'contact' ? id : []));
      for (const id of new Set([String(row.contactId ?? ''), ...byAddress])) {
        const before = found.get(id) ?? { opens: 0, clicks: 0, w: 0 };
        found.set(id, { opens: before.opens + opens, clicks: before.clicks + clicks, w: before.w + opens * 2 + clicks * 6 });
      }
    });
    return new Map([...found].filter(([id, { w }]) => id && w >= leastWeight));
  }
  return keptBy(app, 'engaged contacts', () => `${store.tableVersion('email_track')}.${store.tableVersion('contact')}`, make);
}
