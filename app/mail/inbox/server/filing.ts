/** Filing mail under an account by hand, and what the inbox learns from that. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainBrand, domainName } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { filingRules, squashed, squashedNames } from '#mail/filing/server/door.ts';
import { mailFiling, mailIndex } from '#mail/mailbox/server/door.ts';
import { comesFrom } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { fileMessages, matchCompany, pinMessages, renameLabel, type Filed } from '../shared/routes.ts';
import { domainOf } from '../shared/turns/names.ts';
import { conversations } from './conversations.ts';
import { accountAt, filingContext } from './lists.ts';
import { changeMail, messageIds, noAccount, noMail } from './mail.ts';
import { placesOf } from './messages.ts';

type Learned = Pick<Filed, 'learned' | 'partnerDomains' | 'alsoFiled'>;

/** A rule that is corrected so soon was a mistake, and what it filed follows. Later, an account's earlier mail stays its own. */
const mistakeMs = 24 * 3_600_000;

/** Files the waiting mail of a domain under an account, and from now on what comes from there; gives how much mail was filed. */
export async function teachDomain(app: App, domain: string, companyId: string, isPartner: boolean): Promise<number> {
  const { store, use, now } = app;
  const old = store.getAll('email_rule').find((rule) => rule.companyId && rule.domain?.toLowerCase() === domain);
  const isMistake = old && old.companyId !== companyId && now() - Date.parse(old.updatedAt ?? '') < mistakeMs;
  const misfiled = (isMistake ? await use(mailIndex).mails() : []).filter(
    ({ addr, acct, contact }) => acct === old?.companyId && comesFrom(addr, domain) && !contact,
  );
  // Before the rule: once that stands, this mail no longer counts as waiting.
  const { filed } = await use(filingRules).fileDomain(domain, companyId);
  await store.put('email_rule', { id: old?.id ?? newId('rule_'), domain, companyId, ...(isPartner && { kind: 'partner' }) });
  const ids = misfiled.map(({ id }) => id);
  const { updated } = await changeMail(app, ids, (mail) => !mail.companyPinned && { companyId });
  return filed + updated;
}

/**
 * A firm's whole domain, where the account bears its name and no other has it. Of a help desk's, each firm has a part alone. A
 * part that was taught before is taught anew.
 */
async function domainOfFirm(app: App, domain: string, companyId: string): Promise<string> {
  const { dom } = _domainBrand(domain);
  const context = await filingContext(app);
  const [word, known] = [squashed(domainName(dom)), accountAt(context, dom)];
  const isNamesake = squashedNames(accountWith(app.store, companyId)?.name).some((name) => name.includes(word));
  return isNamesake && (!known || known === companyId) && !context.ruleMap.has(domain) ? dom : domain;
}

/** Remembers the other parties of some mail. A domain where anybody has an address, or the user's own, tells no account. */
async function remember(app: App, ids: string[], companyId: string, isPartner: boolean): Promise<Learned> {
  const rules = app.use(filingRules);
  const [own, partners] = [_ownMailDomains(app.loadConfig()), await rules.partnerDomains()];
  const learned: Learned = { learned: 0, partnerDomains: [], alsoFiled: 0 };
  for (const domain of new Set((await placesOf(app, ids)).map(({ addr }) => domainOf(addr)))) {
    const names = [domain, _domainBrand(domain).dom];
    if (!domain || names.some((name) => isFreeMail(name) || own.has(name))) continue;
    if (names.some((name) => partners.has(name))) {
      learned.partnerDomains.push(domain);
      continue;
    }
    learned.alsoFiled += await teachDomain(app, await domainOfFirm(app, domain, companyId), companyId, isPartner);
    learned.learned += 1;
  }
  return learned;
}

/** What the user wrote in the conversations of some mail, and goes where that goes: what no account has, and all where nothing received stays behind. */
async function ownAnswers(app: App, ids: string[]): Promise<string[]> {
  const [threadOf, given] = [await app.use(conversations).threads(), new Set(ids)];
  const answers: string[] = [];
  for (const thread of new Set(ids.map(threadOf))) {
    const { in: received = [], out: sent = [] } = Object.groupBy(await placesOf(app, thread), ({ dir }) => dir);
    const left = received.every(({ id }) => given.has(id)) ? received.map(({ acct }) => acct) : [];
    answers.push(...sent.filter(({ acct }) => !acct || left.includes(acct)).map(({ id }) => id));
  }
  return answers;
}

async function renameAccount({ store }: App, id: string, name: string): Promise<{ name: string; unchanged: boolean } | undefined> {
  const account = accountWith(store, id);
  if (account && account.name !== name) await store.patch(account.type, id, { companyName: name, name });
  return account && { name, unchanged: account.name === name };
}

const flag = z.boolean().optional();

export const filingRoutes: Answered[] = [
  answer(fileMessages, { messageIds, companyId: z.string(), learnDomain: flag, partner: flag }, async (sent, app) => {
    const { messageIds: ids, companyId } = sent;
    const account = accountWith(app.store, companyId);
    if (!account) return noAccount();
    const answers = await ownAnswers(app, ids);
    // A pin to another account gives way to the user's newer word.
    const { found } = await changeMail(app, ids, (mail) => mail.companyId !== companyId && { companyId, companyPinned: undefined });
    if (!found) return noMail();
    await changeMail(app, answers, (mail) => !mail.companyPinned && { companyId });
    const isPartner = sent.partner === true || account.type === 'partner';
    const learned = sent.learnDomain ? await remember(app, ids, companyId, isPartner) : { learned: 0, partnerDomains: [], alsoFiled: 0 };
    return { ok: true, updated: found, ...learned };
  }),
  answer(pinMessages, { companyId: z.string(), msgIds: messageIds }, async ({ companyId, msgIds }, app) => {
    const account = accountWith(app.store, companyId);
    if (!account) return noAccount();
    const { found } = await changeMail(app, msgIds, () => ({ companyId, companyPinned: true }));
    return found ? { ok: true, company: account.name, count: found } : noMail();
  }),
  answer(
    renameLabel,
    { domain: z.string(), label: z.string().trim().max(80), renameCompany: z.boolean(), companyId: z.string() },
    async (sent, app) => {
      const [domain, { label }] = [sent.domain.trim().toLowerCase(), sent];
      // A blank label resets the label, and never takes an account's name away.
      const company = label && sent.renameCompany ? await renameAccount(app, sent.companyId, label) : undefined;
      if (!domain && !company && label)
        return refuse(400, 'This account has no mail domain to label. Tick the box to rename the account itself.');
      const { domainLabels = {} } = await app.saveConfig(({ domainLabels: before = {} }) => {
        const others = Object.entries(before).filter(([one]) => one !== domain);
        return { domainLabels: Object.fromEntries(domain && label ? [...others, [domain, label]] : others) };
      });
      return { ok: true, domainLabels, ...(company && { company }) };
    },
  ),
  answer(
    matchCompany,
    { from: z.string(), to: z.string(), subject: z.string(), direction: z.enum(['inbound', 'outbound']) },
    async ({ direction, ...mail }, app) => {
      const context = await app.use(mailFiling)._mailCtxCached(app.loadConfig());
      const companyId = app.use(mailFiling)._mailResolveCompanyMemo({ id: '', ...mail }, direction === 'inbound' ? 'in' : 'out', context);
      return { ok: true, companyId, companyName: context.maps.byId.get(companyId)?.name ?? '' };
    },
  ),
];
