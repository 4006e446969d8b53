import { route, type Route } from '#core/shared/route.ts';

/** An event that people can still be invited to; its texts are shown as they are, and any may be empty. */
export interface InvitableEvent {
  id: string;
  name: string;
  date: string;
  time: string;
  location: string;
  /** Its page is public, and its invitations can go out now. */
  published: boolean;
  /** The sequence that sends them; empty until the event was published here, or this install first invites to a colleague's. */
  inviteSeqId: string;
}
/** Given a contact, those to which they were asked, or are coming, are left out. */
export const invitableEvents: Route<{ contactId?: string }, { ok: true; events: InvitableEvent[] }> = route('GET', '/api/events/invitable');
