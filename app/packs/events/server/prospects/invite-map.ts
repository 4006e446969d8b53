/** How far the invitations of an event have come: every screen that shows it reads it here. */
import type { App } from '#core/server/app.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { timeOf, wasSent } from '#mail/mailbox/shared/message.ts';
import { _evSeqStats, type InviteeStats } from '#outreach/sequences/shared/invite-stats.ts';
import { autoReplySubject } from '#outreach/tracking/shared/replies.ts';
import { registrationState, type EventRecord } from '../../shared/event.ts';
import type { InviteStatus } from '../../shared/prospects.ts';
import { hasGone } from '../mail-log.ts';

type Invited = Pick<Contact, 'id' | 'email' | 'status'>;

export interface InviteMap {
  /** Empty until the event was published. */
  invSeq: string;
  /** By contact, for those whom its invites went or go to. */
  byC: { readonly [contactId: string]: InviteeStats };
  /** The addresses of those who have a seat. */
  regEm: ReadonlySet<string>;
  statusOf(contact: Invited): InviteStatus;
}

/** When each of these addresses last wrote, as a person: absences, newsletters and returned mail don't count. */
async function _evGenuineInboundByAddr({ store }: App, addresses: readonly string[]): Promise<{ [address: string]: string }> {
  const mails = addresses.length ? await store.findAny('email', { addr: addresses }) : [];
  const latest = new Map<string, string>();
  for (const mail of mails) {
    const { addr = '', subject = '', isBounce, mailClass } = mail;
    if (isBounce || mailClass || wasSent(mail) || autoReplySubject.test(subject)) continue;
    const [key, at] = [comparable(addr), timeOf(mail)];
    if (at > (latest.get(key) ?? '')) latest.set(key, at);
  }
  return Object.fromEntries(latest);
}

/** Whom colleagues have invited, each from an install with invitations of its own. */
export async function invitedByColleagues({ store }: App, eventId: string): Promise<ReadonlySet<string>> {
  const theirs = (await store.find('email_send', { eventId })).filter(({ syncedFromInstall }) => syncedFromInstall);
  return new Set(theirs.flatMap((mail) => (hasGone(mail) && /\bInvites$/.test(mail.sequenceName ?? '') && mail.contactId) || []));
}

export async function _evInviteMap(app: App, { inviteSeqId: invSeq = '' }: EventRecord, rid: string): Promise<InviteMap> {
  const { store } = app;
  const rows = invSeq ? await store.find('scheduled_email', { sequenceId: invSeq }) : [];
  const people = store.findLeanIds('contact', [...new Set(rows.flatMap(({ contactId }) => contactId || []))]);
  const written = new Set(rows.flatMap(({ status, contactId }) => (status === 'sent' && contactId) || []));
  const asked = people.flatMap(({ id, email }) => (written.has(id) && comparable(email)) || []);
  const byId = Object.fromEntries(people.map((one) => [one.id, one]));
  const { byC, repliedSet } = _evSeqStats(rows, invSeq, byId, await _evGenuineInboundByAddr(app, asked));
  const guests = (await store.find('lead', { eventId: rid })).filter(({ status }) => registrationState(status) === 'registered');
  const regEm = new Set(guests.map(({ email }) => comparable(email)).filter(Boolean));
  // They may have registered with another address, or have a new one since.
  const seated = new Set(guests.map(({ contactId }) => contactId));
  const byOthers = await invitedByColleagues(app, rid);
  return {
    invSeq,
    byC,
    regEm,
    statusOf({ id, email, status = '' }) {
      if (regEm.has(comparable(email)) || seated.has(id)) return 'registered';
      const invited = byC[id];
      if (!invited) return byOthers.has(id) ? 'sent' : 'prospect';
      if (invited.bounced || /\b(?:undeliverable|bounced)\b/i.test(status)) return 'bounced';
      if (invited.left || comparable(status) === 'inactive') return 'left';
      if (repliedSet[id]) return 'replied';
      if (invited.sent) return 'sent';
      if (!invited.pending) return invited.cancelled ? 'cancelled' : 'prospect';
      return 'queued';
    },
  };
}
