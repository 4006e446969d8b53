import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { mailFiling, mailIndex } from '#mail/mailbox/server/door.ts';
import { plainAddress } from '#mail/mailbox/shared/account-query.ts';
import { comesFrom } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFirms } from '#mail/mailbox/shared/free-mail.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import type { AppliedPlan, PartnerPlan } from '../shared/partner-plan.ts';

/** Does the same with each item and counts those for which `work` says that it changed something. One that fails is passed over. */
export async function countDone<Item>(app: App, items: Iterable<Item>, work: (item: Item) => Promise<unknown>): Promise<number> {
  let done = 0;
  for (const item of items) {
    await pause();
    if (await work(item).catch((error: Error) => app.log(`[mail] a record was left as it is: ${error.message}`))) done += 1;
  }
  return done;
}

/** Old sent rows carry a bucket's key, such as `__unmatched__`, where they have no company. */
const isFiled = ({ companyId }: AnyMail): boolean => Boolean(companyId) && !String(companyId).startsWith('__');

/** When an account learns a domain, the mail from there that waits joins it. What is another account's stays where it is. */
export async function fileDomain(app: App, domain: string, companyId: string): Promise<{ filed: number; contactIds: string[] }> {
  const { store, use } = app;
  const site = plainAddress(domain);
  if (site.indexOf('.') < 1 || !companyId) return { filed: 0, contactIds: [] };
  const waiting = (await use(mailIndex).mails()).filter(({ addr, acct }) => comesFrom(addr, site) && (!acct || acct === companyId));
  const contactIds = new Set<string>();
  const filed = await countDone(app, waiting, async ({ tbl, id, bok }) => {
    const mail = store.get(tbl, id);
    if (!mail || isFiled(mail)) return false;
    await store.patch(tbl, id, { companyId });
    if (mail.contactId) contactIds.add(String(mail.contactId));
    // The mailbox's copy of what was sent from here is no second mail to the user.
    return bok;
  });
  return { filed, contactIds: [...contactIds] };
}

const siteOf = (account: object): string => ownDomain(firstText(account, 'companyUrl', 'url', 'website'));

/** Whether somebody at an account has an address at a domain. */
async function hasPeopleAt({ store }: App, domain: string, account: Write): Promise<boolean> {
  const people = await store.find(
    'contact',
    account.table === 'partner' ? { partnerId: account.record.id } : { companyId: account.record.id },
  );
  return people.some((person) => addressesHeld(person).some((address) => comesFrom(address, domain)));
}

/**
 * People keep the addresses of an account that was merged into another, and often those of a website that was replaced: the
 * domain tells of that account from now on.
 */
export async function keepDomain(app: App, write: Write): Promise<void> {
  const { action, table, record, previous = {}, actor } = write;
  if (table !== 'company' && table !== 'partner') return;
  const [domain, into] = action === 'delete' ? [siteOf(record), write.into] : [siteOf(previous), record.id];
  const isLeft = action === 'delete' || (_domainBrand(domain).dom !== _domainBrand(siteOf(record)).dom && actor !== 'sync');
  if (!into || !isLeft || !isFirms(domain)) return;
  const { ruleMap, maps } = await app.use(mailFiling).accountContext(app.loadConfig());
  // A rule may outlive its account.
  const isTaught = maps.byId.has(ruleMap.get(domain) ?? '');
  if (isTaught || maps.domainAll.get(domain)?.some((id) => id !== record.id)) return;
  // A website may also have been wrong.
  if (action === 'update' && !(await hasPeopleAt(app, domain, write))) return;
  const kind = table === 'partner' && { kind: 'partner' };
  const reason = action === 'delete' ? 'merge' : 'new website';
  await app.store.put('email_rule', { id: newId('rule_'), domain, companyId: into, ...kind }, { actor: 'system', reason });
}

export async function planForPartners({ store, use, loadConfig }: App): Promise<PartnerPlan> {
  const filing = use(mailFiling);
  const context = await filing._mailCtxCached(loadConfig());
  const plan: PartnerPlan = { rules: [], people: [], mail: [] };
  if (!context.partnerDoms.size) return plan;
  const isAtPartner = (address: string): boolean => filing.partnerAt(address, context) !== '';
  const isCustomer = (id: unknown): boolean => context.maps.byId.get(String(id))?.isPartner === false;

  for (const { id, kind, domain = '', companyId } of await store.find('email_rule')) {
    if (kind !== 'partner' && isCustomer(companyId) && isAtPartner(domain)) plan.rules.push({ id, domain });
  }
  await eachInSteps(context.ctByEmail, ([email, { id, companyId }]) => {
    if (isCustomer(companyId) && isAtPartner(email)) plan.people.push({ id, email });
  });
  await eachInSteps(await use(mailIndex).mails(), ({ tbl, id, addr, acct, gone }) => {
    const mail = !gone && isAtPartner(addr) && store.get(tbl, id);
    const toId = mail && !mail.companyPinned && filing.aboutFor(mail, context);
    if (toId && toId !== acct) plan.mail.push({ table: tbl, id, toId });
  });
  return plan;
}

export async function apply(app: App): Promise<AppliedPlan> {
  const { store } = app;
  const plan = await planForPartners(app);
  const why = { reason: 'a partner’s domain is no customer’s' };
  const rules = await countDone(app, plan.rules, ({ id }) => store.remove('email_rule', id, why).then(() => true));
  const people = await countDone(app, plan.people, async ({ id }) => {
    const former = store.get('contact', id)?.companyId;
    const changed = await store.patch('contact', id, { companyId: '', companyName: '', company: '' } as Partial<Contact>, why);
    if (former) await store.unlink(former, id);
    return changed;
  });
  const mail = await countDone(app, plan.mail, ({ table, id, toId }) => store.patch(table, id, { companyId: toId }, why));
  return { ...plan, applied: { rules, people, mail } };
}
