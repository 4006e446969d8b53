/** The mail to whoever has no zovira yet: nothing else tells them of a share. */
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { mailButton, mailPage, makersSite } from '#zones/mails/shared/markup.ts';
import { hasAccepted, hasDeclined, isStopped, takesPart } from '../../shared/room-rules.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { shareKeys } from '../door.ts';
import { _senderIdentity } from './graph.ts';

interface Invitation {
  roomId: string;
  to: string;
  message: string;
  /** The sharing service could not be asked whether they have zovira. Who has it needs no mail. */
  isUnsure: boolean;
}

/** Gives why the mail can't go; throws while it only waits for a connection. */
async function mailTo(app: App, { to, message }: Invitation, { title }: SharedRoom): Promise<string> {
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
  if (!sent.ok && sent.outcome === 'later') throw new Error(sent.error);
  return sent.ok ? '' : `${to}: ${sent.error}`;
}

/** Whoever has answered needs no invitation any more. */
export function isAwaited(room: SharedRoom, email: string): boolean {
  const known = room.collaborators?.find((one) => plainAddress(one.email) === email);
  return known ? !hasAccepted(known) && !hasDeclined(known) : !takesPart(room, email);
}

async function inviteOne(invitation: Invitation, app: App): Promise<string> {
  const { roomId, to, isUnsure } = invitation;
  const room = app.store.get('shared_room', roomId);
  if (!room || isStopped(room) || !isAwaited(room, to)) return '';
  const hasZovira = isUnsure && (await app.use(shareKeys)._e2eFetchPubKeys(to)).length > 0;
  return hasZovira ? '' : mailTo(app, invitation, room);
}

/** Who is invited without a connection hears of it later. */
export const laterInvitation: Retried<Invitation> = { kind: 'invitation to a shared account', attempt: inviteOne };

/** Gives the reasons of the mails that can't go. `unsure` are those of the addresses that may have zovira. */
export async function invite(
  app: App,
  addresses: readonly string[],
  room: SharedRoom,
  message: string = '',
  unsure: readonly string[] = [],
): Promise<string[]> {
  const reasons = addresses.map(async (to) => {
    const invitation = { roomId: room.id, to, message, isUnsure: unsure.includes(to) };
    try {
      return await inviteOne(invitation, app);
    } catch {
      await app.use(retries).ensure(laterInvitation, `${room.id}|${to}`, invitation);
      return '';
    }
  });
  return (await Promise.all(reasons)).filter(Boolean);
}
