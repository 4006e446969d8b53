import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import type { Answered } from '#core/server/feature.ts';
import { tokenHash } from '#core/server/http/secret.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { named, type Accepted, type NotSent } from '#mail/mailbox/shared/outgoing.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Customer } from '#team/usage/shared/usage-report.ts';
import { forCustomer, type Message } from '../shared/mail-merge.ts';
import {
  connectCompanyEmail,
  mailCustomers,
  ownerCustomers,
  unsubscribeCustomer,
  type CompanyChannel,
  type MailedCustomers,
  type NotMailed,
} from '../shared/owner-routes.ts';
import { ownerAnswer } from './secret.ts';

const usualName = 'zovira';

/** The mailbox from which the owner writes to customers. */
export function _companyEmailCfg({ companyEmail = {} }: Config): { address: string; appPassword: string; fromName: string } {
  const { address = '', appPassword = '', fromName = usualName } = companyEmail;
  return { address: address.trim(), appPassword, fromName };
}

export interface CompanyMail {
  to: string | string[];
  subject: string;
  html?: string;
  text?: string;
}

export async function _sendCompanyEmail(app: App, { to, subject, html = '', text = '' }: CompanyMail): Promise<Accepted | NotSent> {
  const { address, appPassword, fromName } = _companyEmailCfg(app.loadConfig());
  if (!address || !appPassword)
    return { ok: false, error: 'Company email is not connected. Add the address + Gmail app password in the owner dashboard.' };
  const recipients = [to].flat().filter(Boolean);
  if (!recipients.length) return { ok: false, error: 'No recipients' };
  const message = { from: named(address, fromName), to: recipients, subject: subject || '(no subject)', html, text };
  try {
    return await app.use(sending)._smtpSendGmail({ email: address, appPassword }, message);
  } catch (error) {
    return { ok: false, error: reasonOf(error) || 'send failed' };
  }
}

function channelOf(config: Config): CompanyChannel {
  const { address, appPassword, fromName } = _companyEmailCfg(config);
  return { connected: Boolean(address && appPassword), address, fromName };
}

const text = z.string().max(200_000);
/** Where a mail to customers is on its way: a second press waits for it. */
const mailing = new WeakSet<App>();
/** The same words within a week are the same mail, sent again after something failed. */
const sameMailMs = 7 * 86_400_000;

/** Writes to each person once, however many computers they have. */
async function mailAll(app: App, mail: Message, installIds?: readonly string[]): Promise<MailedCustomers> {
  const { store } = app;
  const lastMail = tokenHash(JSON.stringify(mail));
  const failed: NotMailed[] = [];
  const skipped: NotMailed[] = [];
  let sent = 0;
  const chosen = installIds && new Set(installIds);
  const all = Map.groupBy(await store.find('customer'), ({ id, email }) => plainAddress(email) || id);
  const people = [...all.values()].filter((listed) => !chosen || listed.some(({ installId }) => chosen.has(installId)));
  for (const [done, listed] of people.entries()) {
    app.broadcast({ type: 'customers_mailed', done, of: people.length });
    // Somebody may have opted out since the list was read.
    const own = listed.flatMap(({ id }) => store.get('customer', id) ?? []);
    const written = own.map((customer) => forCustomer(mail, customer));
    const [message] = written.toSorted((a, b) => a.missing.length - b.missing.length);
    if (!message) continue;
    const { email, installId } = own[0]!;
    const hasIt = own.some((one) => one.lastMail === lastMail && app.now() - Date.parse(one.lastEmailedAt) < sameMailMs);
    const why =
      (!email && 'no address') ||
      (own.some(({ unsubscribed }) => unsubscribed) && 'unsubscribed') ||
      (message.missing.length > 0 && `nothing for ${message.missing.join(', ')}`) ||
      (hasIt && 'has this email already') ||
      (await whyNoMail(app, email));
    if (why) {
      skipped.push({ email: email || installId, why });
      continue;
    }
    const note = async (fields: (one: Customer) => Partial<Customer>): Promise<void> => {
      for (const one of own) await store.patch('customer', one.id, fields(one));
    };
    // Noted before it leaves, so that a stop in between sends it to nobody twice.
    await note(({ emailCount }) => ({ emailCount: emailCount + 1, lastEmailedAt: new Date(app.now()).toISOString(), lastMail }));
    const { subject, html, text } = message;
    const answer = await _sendCompanyEmail(app, { to: email, subject, html, text });
    if (answer.ok) sent += 1;
    else {
      failed.push({ email, why: answer.error });
      await note(({ emailCount, lastEmailedAt, lastMail: before }) => ({ emailCount, lastEmailedAt, lastMail: before }));
    }
    await pause();
  }
  return { ok: true, sent, failed, skipped };
}

export const companyMailRoutes: Answered[] = [
  ownerAnswer(ownerCustomers, {}, async (_, { store, loadConfig }) => ({
    ok: true,
    customers: await store.find('customer'),
    channel: channelOf(loadConfig()),
  })),
  ownerAnswer(
    connectCompanyEmail,
    { address: z.string().trim().max(320), fromName: z.string().trim().max(100), appPassword: z.string().max(200) },
    async ({ address, fromName, appPassword }, app) => {
      const before = _companyEmailCfg(app.loadConfig());
      // An empty field keeps the password of the same mailbox.
      const password = appPassword.replace(/\s/g, '') || (plainAddress(address) === plainAddress(before.address) ? before.appPassword : '');
      const tested = address && password ? await app.use(sending)._smtpTestGmail(address, password) : undefined;
      if (tested && !tested.ok) return refuse(400, tested.error ?? 'The mailbox refused this password.');
      await app.saveConfig({ companyEmail: { address, fromName, appPassword: password } });
      return { ok: true, connected: Boolean(tested) };
    },
  ),
  ownerAnswer(unsubscribeCustomer, { id: z.string(), unsubscribed: z.boolean() }, async ({ id, unsubscribed }, app, ownerSecret) => {
    const customer = app.store.get('customer', id);
    if (!customer) return refuse(404, 'This customer is no longer here.');
    const address = plainAddress(customer.email);
    for (const one of await app.store.find('customer'))
      if (one.id === id || (address && plainAddress(one.email) === address)) await app.store.patch('customer', one.id, { unsubscribed });
    try {
      const purpose = 'Tell the cloud who wants no more mail from the maker';
      await app.use(transport).ask(purpose, 'onboardLeave', { ownerSecret, address, hasLeft: unsubscribed });
    } catch (error) {
      const still = unsubscribed
        ? 'Kept here, but the emails to new sign-ups may still reach them'
        : 'Kept here, but the emails to new sign-ups stay paused';
      return refuse(502, `${still}: ${reasonOf(error)}`);
    }
    return { ok: true };
  }),
  ownerAnswer(
    mailCustomers,
    {
      subject: text,
      category: z.string().max(100),
      html: text.optional(),
      text: text.optional(),
      installIds: z.array(z.string()).optional(),
    },
    async ({ subject, html, text: words, installIds }, app) => {
      if (!channelOf(app.loadConfig()).connected)
        return refuse(409, 'Company email is not connected. Add the address + Gmail app password in the owner dashboard.');
      if (mailing.has(app)) return refuse(409, 'Another mail to customers is still going out. Wait until it is done.');
      mailing.add(app);
      try {
        return await mailAll(app, { subject, ...(html !== undefined ? { html } : { text: words ?? '' }) }, installIds);
      } finally {
        mailing.delete(app);
      }
    },
  ),
];
