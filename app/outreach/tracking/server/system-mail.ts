import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { NotSent } from '#mail/mailbox/shared/outgoing.ts';
import { whyHeld } from '#outreach/sequences/server/door.ts';
import type { SystemMail } from '../shared/hosted.ts';
import { postTo, type Failed } from './cloud-call.ts';

export async function askRelay<Answer extends { ok: true }>(app: App, config: Config, fields: object): Promise<Answer | Failed> {
  const url = address(config, 'systemEmailUrl');
  if (!url) return { ok: false, error: 'System email relay not configured' };
  const { installId = '', userEmail = '', appToken: token = '' } = config;
  return postTo<Answer>(
    app,
    url,
    { installId, email: userEmail.toLowerCase(), token, ...fields },
    'System email (invites, receipts)',
    'Relay',
  );
}

/** Today's allowance is used up, or the relay's own mail server has trouble: neither is this mail's fault. */
const passing: readonly (number | undefined)[] = [429, 502];

/** The relay checks the message; nothing is tried twice here. */
export async function _sendSystemEmail(app: App, config: Config, mail: SystemMail): Promise<{ ok: true } | NotSent> {
  const held = await whyHeld(app, mail);
  if (held) return { ok: false, error: held, outcome: 'held' };
  const {
    to,
    subject,
    html = '',
    text = '',
    fromName = '',
    fromEmail = '',
    replyTo = '',
    kind = 'system',
    attachments,
    files,
    headers,
  } = mail;
  const extras = { attachments: attachments?.slice(0, 4), files, headers: typeof headers === 'object' ? headers : undefined };
  const answer = await askRelay(app, config, { to, subject, html, text, fromName, fromEmail, replyTo, kind, ...extras });
  if (answer.ok) return { ok: true };
  const { error, status, unheard } = answer;
  return { ok: false, error, ...((unheard || passing.includes(status)) && { outcome: 'later', isOffline: true }) };
}
