import { hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptBy, watchFields, type TableWatch } from '#core/server/perf/table-watch.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Store } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { _mailHappened, type AnyMail, type MailTable, wasSent } from '../../shared/message.ts';
import { mailFiling } from '../door.ts';
import { companyFields } from '../filing/company-maps.ts';
import { contactAt, contactFields, filingSettings, partnerSites, ruleFields, type MailContext } from '../filing/context.ts';
import { bareMessageId } from '../sync/stored-mail.ts';

// What the index is worked out from: the light fields of each mail, and the context that files it.

const mailFields = `messageId inReplyTo references from fromAddr to cc bcc addr email subject
  dir direction kind status source via accountEmail sequenceId emlExportedAt
  sentAt date at createdAt companyId contactId contactEmail mailClass listUnsub
  inboxUnread inboxFolder inboxGroup inboxHidden inboxArchived inboxDone deletedAt isBounce flagColor triaged syncedFromInstall`.split(
  /\s+/,
);

export interface SourceMail extends AnyMail {
  /** The mailbox's copy of a mail that the app sent and has on file itself. */
  isOwnCopy?: true;
}

/** A Message-ID is stored as it came, with or without its angle brackets. */
export function messageIdForms(messageId: unknown): string[] {
  const bare = bareMessageId(String(messageId ?? ''));
  return bare ? [bare, `<${bare}>`] : [];
}

/** A mail's light fields, in one order whichever way they were read; one that holds nothing is absent. */
function sourceMail(id: string, valueOf: (field: string, at: number) => unknown): SourceMail {
  const mail: Record<string, unknown> = { id };
  for (const [at, field] of mailFields.entries()) {
    const value = valueOf(field, at) ?? '';
    if (value !== '') mail[field] = value;
  }
  return mail as unknown as SourceMail;
}

const everyMail = (store: Store, table: MailTable, work: (mail: SourceMail) => unknown): Promise<void> =>
  store.eachCells(
    table,
    mailFields.map((field) => [field]),
    (text) => {
      const [id, ...cells] = JSON.parse(text) as [string, ...unknown[]];
      return work(sourceMail(id, (_, at) => cells[at]));
    },
  );

/** The Message-IDs of the mail that this install sent: of all of it, or of those among some. What a colleague sent may have come to the user, too. */
async function ownSends(store: Store, among?: readonly AnyMail[]): Promise<Set<string>> {
  const known = new Set<string>();
  function note(send: AnyMail): void {
    if (send.messageId && !send.syncedFromInstall && _mailHappened(send)) known.add(bareMessageId(String(send.messageId)));
  }
  if (among) (await store.findAny('email_send', { messageId: among.flatMap((mail) => messageIdForms(mail.messageId)) })).forEach(note);
  else await everyMail(store, 'email_send', note);
  return known;
}

/** Whoever writes to themselves alone has both sent and received it. */
function cameToOneself(mail: SourceMail): boolean {
  const own = plainAddress(mail.accountEmail);
  return !wasSent(mail) && _emailHeaderAddrs([mail.to, mail.cc].flat().join(', ')).every(({ email }) => email === own);
}

/** Does something, in steps, with each mail of a table in its order, or with those of them that have these ids. */
export async function eachMail(
  store: Store,
  table: MailTable,
  work: (mail: SourceMail) => unknown,
  ids?: readonly string[],
): Promise<void> {
  const some = ids && (await leanMails(store, table, ids));
  const sent = table === 'email' ? await ownSends(store, some) : new Set();
  function tell(mail: SourceMail): void {
    const isCopy = mail.messageId && sent.has(bareMessageId(String(mail.messageId))) && !cameToOneself(mail);
    work(isCopy ? { ...mail, isOwnCopy: true } : mail);
  }
  if (some) await eachInSteps(some, (mail) => tell(sourceMail(mail.id, (field) => mail[field as keyof AnyMail])));
  else await everyMail(store, table, tell);
}

/** Each may be a mail with its whole text, which is read to get at its fields. */
const rowsAtOnce = 50;

/** Reads mails by their ids, a few at a time. */
export async function readInSteps<Row>(ids: readonly string[], read: (some: string[]) => Row[]): Promise<Row[]> {
  const rows: Row[] = [];
  for (let from = 0; from < ids.length; from += rowsAtOnce) {
    rows.push(...read(ids.slice(from, from + rowsAtOnce)));
    await pause();
  }
  return rows;
}

export function leanMails(store: Store, table: MailTable, ids: readonly string[]): Promise<AnyMail[]> {
  return readInSteps(ids, (some) => store.findLeanIds(table, some));
}

export interface IndexContext extends MailContext {
  /** The ids of the open leads by address: their mail has a bucket of its own. */
  _mxLd: { get(address: string): string | undefined };
  /** The addresses whose mail Reply Triage lists: those of contacts, and of leads that are not converted. */
  _mxPeople: { has(address: string): boolean };
  /** The same for two contexts that describe every mail alike. */
  sig: string;
}

const leadFields = ['email', 'converted', 'contactId', 'status'] as const;
const closedLead = /^(?:converted|disqualified|unqualified|lost|closed|rejected|cancell?ed)$/i;

/** What of each table decides where mail goes. */
export const filingFields: Readonly<Record<'company' | 'partner' | 'contact' | 'email_rule' | 'lead', readonly string[]>> = {
  company: companyFields,
  partner: [...companyFields, ...partnerSites],
  contact: contactFields,
  email_rule: ruleFields,
  lead: leadFields,
};

async function digest(texts: string[]): Promise<string> {
  const sorted = await sortInSteps(texts, (a, b) => (a < b ? -1 : 1));
  return hash('sha1', sorted.join()).slice(0, 12);
}

interface Leads {
  /** The first that is open, by address. */
  open: ReadonlyMap<string, string>;
  /** The addresses of all that are not converted. */
  waiting: ReadonlySet<string>;
  signature: string;
}

async function readLeads(store: Store): Promise<Leads> {
  const open = new Map<string, string>();
  const waiting = new Set<string>();
  await eachInSteps(await store.findLiteSoon('lead', leadFields), ({ id, email, converted, contactId, status }) => {
    const address = plainAddress(email);
    if (!address || converted) return;
    waiting.add(address);
    if (!contactId && !closedLead.test(String(status)) && !open.has(address)) open.set(address, id);
  });
  const signature = `L${await digest([...open].map((entry) => entry.join('=')))}|P${await digest([...waiting])}`;
  return { open, waiting, signature };
}

export interface IndexContexts extends Pick<TableWatch, 'noteWrite'> {
  /** What of the configuration can move a mail. */
  settings(): string;
  /** Changes with each write that could move a mail. */
  stamp(): string;
  now(): Promise<IndexContext>;
}

export function makeIndexContexts(app: App): IndexContexts {
  const { store, use } = app;
  const [{ version, noteWrite }, ofLeads] = [watchFields(store, filingFields), watchFields(store, { lead: leadFields })];
  let known = { version: -1, settings: '' };
  function settings(): string {
    const version = app.config.version();
    if (known.version !== version) known = { version, settings: filingSettings(app.loadConfig()) };
    return known.settings;
  }
  const leads = keptBy(app, 'leads of mail', ofLeads.version, () => readLeads(store));
  return {
    noteWrite(write) {
      noteWrite(write);
      ofLeads.noteWrite(write);
    },
    settings,
    stamp: () => `${version()}.${settings()}`,
    async now() {
      const [context, { open, waiting, signature }] = [await use(mailFiling)._mailCtxCached(app.loadConfig()), await leads()];
      return {
        ...context,
        // Whose lead is a contact already is no lead any more.
        _mxLd: { get: (address) => (contactAt(address, context) ? undefined : open.get(address)) },
        _mxPeople: { has: (address) => Boolean(contactAt(address, context)) || waiting.has(address) },
        sig: `${context._rsig}|${signature}`,
      };
    },
  };
}
