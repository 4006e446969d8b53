/** Brings an invitation to its guests, by whichever way is connected. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { sendEmail, sendReady } from '#mail/mailbox/shared/sending.ts';
import { type InviteMade, type InviteRequest, makeInvite } from '../../shared/invites.ts';
import { inviteMail } from './build.ts';
import { openFile, readFile } from './calendar-file.ts';

/** Mails the calendar file to the guests; why not, or an empty text. */
async function mailFile(invite: InviteRequest, url: string): Promise<string> {
  const file = await readFile(url);
  if (!file) return 'the calendar file could not be read';
  const answer = await ask(sendEmail, inviteMail(invite, file));
  return answer.ok ? '' : answer.error || 'the mailbox refused it';
}

/**
 * Google has mailed the guests already, else the mailbox `mail` does. Without one the user's calendar program opens the
 * invitation. Gives whether it has gone out.
 */
export async function deliver(
  invite: InviteRequest,
  { gcal, meetUrl, url = '', teamsError }: InviteMade,
  mail: { from: string } | undefined,
): Promise<boolean> {
  const who = counted(invite.emails.length, 'guest');
  if (gcal) {
    const msg = `Google Calendar emailed ${who}${meetUrl ? ' with a Meet link' : ''}.`;
    on.showToast({ kind: 'success', title: 'Invite sent', msg });
    return true;
  }
  const noLink = teamsError ? ` (${teamsError})` : '';
  const reason = mail && url ? await mailFile(invite, url) : '';
  if (mail && url && !reason) {
    const from = mail.from && ` from ${mail.from}`;
    const msg = `zovira emailed ${who} the invitation${from}. The meeting is on your calendar here.${noLink}`;
    on.showToast({ kind: noLink ? 'warning' : 'success', title: 'Invite sent', msg });
    return true;
  }
  if (url) await openFile(url);
  const failed = reason && `zovira could not email it (${reason}). `;
  const msg = `${failed}It is opening in your calendar app with ${who} filled in. Press Send there.${noLink}`;
  on.showToast({ kind: failed || noLink ? 'warning' : 'success', title: 'Invite made, not sent yet', msg });
  return false;
}

/** Invites people to a meeting that stands on a record already. `isVideo` says whether it is held by video; without it a link is added where that can be had. */
export async function _zvInviteFor(
  { id, subject, meetingStart: start = '', meetingEnd: end = '', contactIds = [], invitation }: Activity,
  guests: readonly { email?: string | undefined }[],
  isVideo?: boolean,
): Promise<void> {
  const emails = [...new Set(guests.flatMap(({ email = '' }) => firstAddress(email) || []))];
  const about = { subject: subject || 'Meeting', start, end, activityId: id, ...invitation };
  const invite = { ...about, emails, contactIds, video: isVideo ? 'teams' : '', ...(isVideo === false && { meet: false }) };
  const made = await ask(makeInvite, invite);
  if (!made.ok) return void on.showToast({ kind: 'error', title: 'The invite was not sent', msg: made.error });
  if (!emails.length) {
    if (made.url) await openFile(made.url);
    return void on.showToast({ kind: 'success', title: 'Opening in your calendar', msg: invite.subject });
  }
  const ready = !made.gcal && (await ask(sendReady, {}));
  await deliver(invite, made, ready && 'ready' in ready && ready.ready ? { from: ready.from } : undefined);
}
