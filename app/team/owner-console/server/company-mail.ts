import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import type { Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { Accepted, NotSent } from '#mail/mailbox/shared/outgoing.ts';
import { forCustomer } from '../shared/mail-merge.ts';
import {
  connectCompanyEmail,
  mailCustomers,
  ownerCustomers,
  unsubscribeCustomer,
  type CompanyChannel,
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
  const from = fromName ? `${fromName} <${address}>` : address;
  const message = { from, to: recipients, subject: subject || '(no subject)', html, text };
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
      const password = appPassword.replace(/\s/g, '') || (address === before.address ? before.appPassword : '');
      const tested = address && password ? await app.use(sending)._smtpTestGmail(address, password) : undefined;
      if (tested && !tested.ok) return refuse(400, tested.error ?? 'The mailbox refused this password.');
      await app.saveConfig({ companyEmail: { address, fromName, appPassword: password } });
      return { ok: true, connected: Boolean(tested) };
    },
  ),
  ownerAnswer(unsubscribeCustomer, { id: z.string(), unsubscribed: z.boolean() }, async ({ id, unsubscribed }, { store }) => {
    if (!store.get('customer', id)) return refuse(404, 'This customer is no longer here.');
    await store.patch('customer', id, { unsubscribed });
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
      const chosen = installIds && new Set(installIds);
      const failed: NotMailed[] = [];
      const skipped: NotMailed[] = [];
      let sent = 0;
      for (const customer of await app.store.find('customer')) {
        const { id, email, installId } = customer;
        if (chosen && !chosen.has(installId)) continue;
        const { missing, ...message } = forCustomer({ subject, ...(html !== undefined ? { html } : { text: words ?? '' }) }, customer);
        const why = !email
          ? 'no address'
          : customer.unsubscribed
            ? 'unsubscribed'
            : missing.length
              ? `nothing for ${missing.join(', ')}`
              : '';
        if (why) {
          skipped.push({ email: email || installId, why });
          continue;
        }
        const answer = await _sendCompanyEmail(app, { to: email, ...message });
        if (answer.ok) {
          sent += 1;
          const now = app.store.get('customer', id);
          const emailCount = (now?.emailCount ?? 0) + 1;
          if (now) await app.store.patch('customer', id, { emailCount, lastEmailedAt: new Date(app.now()).toISOString() });
        } else failed.push({ email, why: answer.error });
        await pause();
      }
      return { ok: true, sent, failed, skipped };
    },
  ),
];
