import { service, type Service } from '#core/server/feature.ts';
import type { TableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { EventRecord } from '../shared/event.ts';
import type { PulledRegistrations } from '../shared/routes.ts';
import type { EventSequences } from './answer-mail.ts';
import type { EventWaitlist } from './seats.ts';

export interface FoundEvent {
  rec: EventRecord;
  type: TableName;
}

/** The records of events, whatever their type. */
export interface EventRecords {
  /** In the order in which they are looked through. */
  types(): TableName[];
  byId(id: string): FoundEvent | null;
  /** Whose page has this token; that alone tells who owns a page. */
  byToken(token: string): Promise<FoundEvent | null>;
}
export const eventRecords: Service<EventRecords> = service('the records of events');

export interface Registrations {
  /** Brings what changed on the user's event pages. One runs at a time, and answers all who asked meanwhile. */
  pull(): Promise<PulledRegistrations | Refused>;
}
export const registrations: Service<Registrations> = service('the registrations of events');

export const waitingList: Service<EventWaitlist> = service('the waiting list of events');
export const eventSequences: Service<EventSequences> = service('the sequences of events');

export { listWith, writeToPeople } from './write-to-people.ts';
