/** How full an event is, and what that does to its invites. */
import type { App } from '#core/server/app.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { hasStatus, type ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { registrationState, seatsIn, type EventRecord } from '../shared/event.ts';
import { isLive, type EventRoom } from '../shared/room.ts';
import { pullRegistrations, type Seats, waitlistTemplate } from '../shared/routes.ts';
import { eventRecords } from './door.ts';
import { takenOff } from './prospects/roster.ts';

const pullEveryMs = 5 * 60_000;

export interface EventWaitlist {
  roomsFor(eventId: string): EventRoom[];
  seatsOf(event: EventRecord, rooms?: readonly EventRoom[]): Promise<Seats>;
  /** Reads the pages' own seats, at most every five minutes unless forced; whether that worked. */
  pull(force?: boolean): Promise<boolean>;
  /** Begins a pass of the queue: the seats are fresh where an invite is due that they matter to. */
  prePull(due: readonly ScheduledEmail[]): Promise<boolean>;
  /** What turns a due invite into the waiting list's while the event is full, and back; null where it stays. */
  swap(row: ScheduledEmail): Promise<Partial<ScheduledEmail> | null>;
}

export function makeEventWaitlist(app: App): EventWaitlist {
  const { store, use } = app;
  let pulledAt = -Infinity;
  /** For one pass of the queue, by event. */
  let full = new Map<string, Promise<boolean>>();
  let templates = new Map<string, Promise<string>>();
  let answered = new Map<string, Promise<ReadonlySet<string | undefined>>>();

  const roomsFor: EventWaitlist['roomsFor'] = (eventId) => (app.loadConfig().eventRooms ?? []).filter((room) => room.eventId === eventId);

  /** The pages' own limit and count stand above what the record and the book say. */
  const seatsOf: EventWaitlist['seatsOf'] = async (event, rooms = roomsFor(event.id)) => {
    const live = rooms.filter(isLive);
    const states = (await store.find('lead', { eventId: event.id })).map(({ status }) => registrationState(status));
    const counts = live.flatMap(({ regCount }) => regCount ?? []);
    const cap = Math.max(0, ...live.map(({ capacity }) => Number(capacity) || 0)) || seatsIn(event.capacity);
    const taken = counts.length ? Math.max(...counts) : states.filter((state) => state === 'registered').length;
    return {
      cap,
      taken,
      full: cap > 0 && taken >= cap,
      waiting: states.filter((state) => state === 'waitlist').length,
      live: live.length > 0,
    };
  };

  const pull: EventWaitlist['pull'] = async (force = false) => {
    if (!force && Math.abs(app.now() - pulledAt) < pullEveryMs) return false;
    pulledAt = app.now();
    return (await app.api(pullRegistrations, {}).catch(() => ({ ok: false }))).ok;
  };

  /** The event whose invitation a row is. */
  function invitedTo({ sequenceId = '' }: ScheduledEmail): EventRecord | null {
    const { eventId = '' } = store.get('sequence', sequenceId) ?? {};
    const event = use(eventRecords).byId(eventId)?.rec;
    return event?.inviteSeqId === sequenceId ? event : null;
  }

  /** Whether somebody who is to be invited has a seat, waits for one or has declined. */
  async function hasAnswered(event: EventRecord, { contactId = '' }: ScheduledEmail): Promise<boolean> {
    const person = store.get('contact', contactId) ?? store.get('lead', contactId) ?? {};
    const known = await once(answered, event.id, async () => {
      const leads = await store.find('lead', { eventId: event.id });
      return new Set(leads.flatMap((lead) => [lead.id, lead.contactId, comparable(lead.email)]).filter(Boolean));
    });
    return [contactId, ...addressesHeld(person)].some((key) => known.has(key));
  }

  async function templateFor({ id, waitlistFuId = '' }: EventRecord): Promise<string> {
    if (store.get('followup', waitlistFuId)) return waitlistFuId;
    const answer = await app.api(waitlistTemplate, { recordId: id }).catch(() => ({ ok: false as const }));
    return answer.ok && store.get('followup', answer.id) ? answer.id : '';
  }

  const once = <Value>(kept: Map<string, Promise<Value>>, id: string, read: () => Promise<Value>): Promise<Value> => {
    const found = kept.get(id) ?? read();
    kept.set(id, found);
    return found;
  };

  return {
    roomsFor,
    seatsOf,
    pull,
    async prePull(due) {
      [full, templates, answered] = [new Map(), new Map(), new Map()];
      const events = new Map(due.flatMap((row) => invitedTo(row) ?? []).map((event) => [event.id, event]));
      for (const event of events.values()) {
        const { cap, live } = await seatsOf(event);
        if (cap > 0 && live) return pull();
      }
      return false;
    },
    async swap(row) {
      const { waitlistFrom, followupId } = row;
      const back = waitlistFrom ? { followupId: waitlistFrom, waitlistFrom: undefined, waitlistVariant: false } : null;
      const event = invitedTo(row);
      // What came from a colleague or the page a moment ago may not have reached the queue yet.
      const why =
        event &&
        (takenOff(event).includes(row.contactId ?? '') ? 'taken off the event’s list' : (await hasAnswered(event, row)) && 'answered');
      if (why) {
        await use(sendQueue).endSteps([row], why);
        return null;
      }
      if (!event || !(await once(full, event.id, async () => (await seatsOf(event)).full))) return back;
      const template = await once(templates, event.id, () => templateFor(event));
      // Without a template of its own the ordinary invite goes out; the page takes names for the list all the same.
      return template ? { waitlistFrom: waitlistFrom ?? followupId, followupId: template, waitlistVariant: true } : back;
    },
  };
}

/** The invites of an event that have yet to go. */
export async function queuedInvites({ store }: App, { inviteSeqId: sequenceId }: EventRecord): Promise<number> {
  const rows = sequenceId ? await store.find('scheduled_email', { sequenceId }) : [];
  return rows.filter((row) => hasStatus(row, ['pending', 'paused', 'handed'])).length;
}
