/** The mail to whoever has no zovira yet: nothing else tells them of a share. */
import type { App } from '#core/server/app.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { mailButton, mailPage, makersSite } from '#zones/mails/shared/markup.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { _senderIdentity } from './graph.ts';

async function mailTo(app: App, to: string, { title }: SharedRoom, message: string): Promise<string[]> {
  const config = app.loadConfig();
  const { name, email } = _senderIdentity(config);
  const subject = `${name || email} shared ${title} with you`;
  const how = `Open zovira and verify ${to} as your sharing address. The account then waits for you under Shares.`;
  const paragraphs = [`${subject}.`, message, how].filter(Boolean);
  const body = paragraphs.map((text) => `<p>${xmlText(text).replace(/\r?\n/g, '<br>')}</p>`).join('');
  const html = mailPage(body + mailButton('Get zovira', makersSite), 'share_invite');
  const mail = {
    purpose: 'personal' as const,
    to,
    subject,
    text: paragraphs.join('\n\n'),
    html,
    fromName: name,
    replyTo: email,
    kind: 'invite',
  };
  const sent = await app.use(systemMail)._sendSystemEmail(config, mail);
  return sent.ok ? [] : [`${to}: ${sent.error}`];
}

/** Gives the reasons of the mails that did not go. */
export async function invite(app: App, addresses: readonly string[], room: SharedRoom, message: string = ''): Promise<string[]> {
  return (await Promise.all(addresses.map((to) => mailTo(app, to, room, message)))).flat();
}
