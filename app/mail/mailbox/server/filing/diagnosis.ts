import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { accountFilter, mailboxOf, primaryMailbox } from '../../shared/account-query.ts';
import { sentDiagnosis, stampedFor, traceMail } from '../../shared/diagnosis.ts';
import type { HiddenCause, LeftOut, SentDiagnosis, StampedRow, Trace } from '../../shared/diagnosis.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { _zvSendClass, directionOf, timeOf, type AnyMail, type MailTable } from '../../shared/message.ts';
import { inboxLists, mailFiling } from '../door.ts';
import { companyOf } from '../mail-index/describe.ts';
import { eachMail } from '../mail-index/sources.ts';
import type { MailContext } from './context.ts';
import { _matchEmailCompany } from './match-company.ts';
import { domainsOf } from './partner-domain.ts';
import { contactBucket, subjectOf } from './resolve.ts';

async function scanTbl(store: Store, table: MailTable, address: string): Promise<StampedRow[]> {
  const rows: StampedRow[] = [];
  await eachMail(store, table, ({ id, companyId, subject = '', from, fromAddr, addr, contactEmail, to, cc, bcc }) => {
    if (!companyId || ![from, fromAddr, addr, contactEmail, to, cc, bcc].join(' ').toLowerCase().includes(address)) return;
    const account = store.get('company', companyId) ?? store.get('partner', companyId) ?? {};
    rows.push({ table, id, companyId, company: firstText(account, 'companyName', 'name'), subject: subject.slice(0, 60) });
  });
  return rows;
}

function hiddenCauseOf({ deletedAt, isBounce, status }: AnyMail): HiddenCause {
  if (deletedAt) return 'deleted';
  if (isBounce) return 'bounce';
  return status?.toLowerCase() === 'discarded' ? 'discarded' : 'other';
}

function textsOf(row: AnyMail, ...fields: (keyof AnyMail)[]): Record<string, string> {
  return Object.fromEntries(fields.map((field) => [field, firstText(row, field)]));
}

function excludedSample(row: AnyMail, reason: LeftOut, hiddenCause: string): SentDiagnosis['samplesExcluded'][number] {
  const texts = textsOf(row, 'id', 'source', 'kind', 'accountEmail', 'inboxFolder', 'deletedAt', 'status');
  return {
    ...texts,
    reason,
    hiddenCause,
    subject: firstText(row, 'subject').slice(0, 60),
    isBounce: Boolean(row.isBounce),
    at: timeOf(row),
  };
}

function notSentSample(row: AnyMail, sendClass: string): SentDiagnosis['sampleNotSent'][number] {
  return {
    ...textsOf(row, 'id', 'kind', 'source', 'sequenceId', 'sentAt', 'via', 'emlExportedAt', 'createdAt'),
    sendClass,
    subject: firstText(row, 'subject').slice(0, 70),
    to: String(row.to || row.contactEmail || '').slice(0, 60),
    status: row.status || '(none)',
    messageId: row.messageId ? 'yes' : '',
  };
}

async function diagnoseSent({ store, loadConfig }: App, acctQ: string): Promise<SentDiagnosis> {
  const acctOk = accountFilter(acctQ, primaryMailbox(loadConfig()));
  const found: SentDiagnosis = {
    bySource: {},
    byKind: {},
    byAccount: {},
    excluded: { account: 0, foldered: 0, hidden: 0, archived: 0, done: 0 },
    hiddenBreakdown: { deleted: 0, bounce: 0, discarded: 0, other: 0 },
    samplesExcluded: [],
    byClass: {},
    draftsFiltered: 0,
    shown: 0,
    sampleNotSent: [],
  };
  const count = (tally: Record<string, number>, key = ''): number => (tally[key] = (Object.hasOwn(tally, key) ? tally[key]! : 0) + 1);
  await eachMail(store, 'email_send', (row) => {
    count(found.bySource, row.source);
    count(found.byKind, row.kind);
    count(found.byAccount, row.accountEmail);
    const reasons: [LeftOut, unknown][] = [
      ['account', !acctOk(mailboxOf(row))],
      ['foldered', row.inboxFolder],
      // A colleague's mail stands on its account alone.
      ['hidden', row.inboxHidden || row.deletedAt || row.syncedFromInstall],
      ['archived', row.inboxArchived],
      ['done', row.inboxDone],
    ];
    const [reason] = reasons.find(([, holds]) => holds) ?? [];
    if (reason) {
      const cause = reason === 'hidden' ? hiddenCauseOf(row) : '';
      count(found.excluded, reason);
      if (cause) count(found.hiddenBreakdown, cause);
      if (found.samplesExcluded.length < 25) found.samplesExcluded.push(excludedSample(row, reason, cause));
      return;
    }
    const sendClass = _zvSendClass(row);
    count(found.byClass, sendClass);
    found[sendClass === 'unsent' ? 'draftsFiltered' : 'shown'] += 1;
    if (sendClass !== 'sent' && found.sampleNotSent.length < 40) found.sampleNotSent.push(notSentSample(row, sendClass));
  });
  return found;
}

function contactStamp(mail: AnyMail, dir: 'in' | 'out', context: MailContext): Trace | undefined {
  for (const field of ['contactEmail', dir === 'out' ? 'to' : 'from', 'addr'] as const) {
    for (const { email: address } of _emailHeaderAddrs(mail[field])) {
      const found = contactBucket(address, context);
      if (found) return { companyId: found.id, via: 'contact stamp', field, address, contactId: found.contact.id };
    }
  }
  return undefined;
}

export function traceOne(mail: AnyMail, dir: 'in' | 'out', context: MailContext): Trace {
  if (mail.companyId) return { companyId: mail.companyId, via: 'companyId stamp on row' };
  const stamp = contactStamp(mail, dir, context);
  if (stamp) return stamp;
  const { ruleMap, maps, ownDoms } = context;
  const addr = String(mail.contactEmail || (dir === 'out' ? mail.to || mail.addr || mail.from : mail.from || mail.addr) || '');
  for (const domain of domainsOf(_domainFromEmail(addr)))
    for (const [via, byDomain] of [['learned rule', ruleMap] as const, ['company URL domain', maps.domainMap] as const])
      if (byDomain.has(domain)) return { companyId: byDomain.get(domain)!, via, domain };
  const companyId = _matchEmailCompany(addr, subjectOf(mail, context), ruleMap, maps.domainMap, maps.nameList, ownDoms);
  return companyId ? { companyId, via: 'name/subject match', addr } : { companyId: '', via: 'unmatched' };
}

function _resolveCo(store: Store, { contactId }: AnyMail): string {
  return (contactId && store.get('contact', contactId)?.companyId) || '';
}

export const diagnosisRoutes: Answered[] = [
  answer(stampedFor, { address: z.string().trim().toLowerCase().min(1, 'Name an address.') }, async ({ address }, { store, use }) => {
    const rows = [...(await scanTbl(store, 'email_send', address)), ...(await scanTbl(store, 'email', address))];
    return { ok: true, rows, accounts: await use(inboxLists).accountCounts(rows.map(({ companyId }) => companyId)) };
  }),
  answer(sentDiagnosis, { acct: z.string().optional() }, async ({ acct = '' }, app) => ({ ok: true, ...(await diagnoseSent(app, acct)) })),
  answer(traceMail, { id: z.string() }, async ({ id }, { store, use, loadConfig }) => {
    const sent = store.get('email_send', id);
    const mail = sent ?? store.get('email', id);
    if (!mail) return refuse(404, 'This email is not on file any more.');
    const dir = directionOf(mail, sent ? 'email_send' : 'email');
    const context = await use(mailFiling)._mailCtxCached(loadConfig());
    return {
      ok: true,
      ...traceOne(mail, dir, context),
      filedUnder: companyOf(mail, dir, context),
      contactCompanyId: _resolveCo(store, mail),
    };
  }),
];
