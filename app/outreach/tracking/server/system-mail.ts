import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { whyHeld } from '#outreach/sequences/server/door.ts';
import { postTo, type Failed } from './cloud-call.ts';
import type { SystemMailer } from './door.ts';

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

const againMs = 10 * 60_000;

/** The relay checks the message; nothing is tried twice here. */
export function makeSystemMailer(app: App): SystemMailer {
  /** Mails that got no answer and may have gone, by their words. Who sends one again within minutes means the same mail. */
  const unconfirmed = new Map<string, { once: string; at: number }>();

  return {
    async _sendSystemEmail(config, mail) {
      const held = await whyHeld(app, mail);
      if (held) return { ok: false, error: held, outcome: 'held' };
      const { to, subject, html = '', text = '', fromName = '', fromEmail = '', replyTo = '', kind = 'system' } = mail;
      const { attachments, files, headers } = mail;
      const words = JSON.stringify([kind, to, subject, text || html]);
      const before = unconfirmed.get(words);
      const once = before && app.now() - before.at < againMs ? before.once : randomUUID();
      const extras = { attachments: attachments?.slice(0, 4), files, headers: typeof headers === 'object' ? headers : undefined };
      const answer = await askRelay(app, config, { to, subject, html, text, fromName, fromEmail, replyTo, kind, once, ...extras });
      unconfirmed.delete(words);
      if (answer.ok) return { ok: true };
      const { error, status, unheard } = answer;
      if (status === undefined) unconfirmed.set(words, { once, at: app.now() });
      if (unheard || passing.includes(status)) return { ok: false, error, outcome: 'later', isOffline: true };
      // Where there is no relay, nothing can have gone.
      const mayHaveGone = status === undefined && address(config, 'systemEmailUrl');
      return { ok: false, error, ...(mayHaveGone && { outcome: 'unknown' }) };
    },
  };
}
