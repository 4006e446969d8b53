import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, BaseRecord, Table } from '#core/shared/records.ts';
import type { DayEntry } from '../shared/day.ts';
import type { SetupDone } from '../shared/needs.ts';
import type { HomeFeedback, HomeSummary, RecordStep } from '../shared/records.ts';

/** A record type whose records are homes that an agent sells. */
export interface ListingType {
  type: Table;
  label: string;
  /** The fields that name the agent, without `Ref`. */
  agents: readonly string[];
}
/** What a line of work that sells homes tells the start page. */
export interface HomesForSale {
  types(): readonly ListingType[];
  /** Nothing for a record that holds no home. */
  summary(record: BaseRecord, type: Table): HomeSummary | undefined;
  isClosed(status: string): boolean;
  /** The contacts who look for a home, or who sell one. */
  people(role: 'buyer' | 'seller'): Promise<ReadonlySet<string>>;
  /** Those who look for a home at a place, or who sell one there. */
  peopleAt(role: 'buyer' | 'seller', place: string): Promise<ReadonlySet<string>>;
  /** The listing under which a home is offered now. */
  offered(home: AnyRecord, type: Table): Promise<{ type: Table; record: AnyRecord } | undefined>;
  /** The user's own contact. */
  me(): Promise<AnyRecord | undefined>;
}
export const homesForSale: Service<HomesForSale> = service('homes for sale');

/** Which of the walkthroughs that set something up have nothing left to do, by their keys. */
export const setupWork: Service<() => SetupDone> = service('what is set up');

/** An entry with its time in milliseconds; infinite for one without an hour, which comes last. */
export interface Timed {
  start: number;
  entry: DayEntry;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What the feature has on a day, `YYYY-MM-DD`, beside meetings and tasks. */
    dayEntries?(date: string, app: App): Promise<Timed[]>;
    /** What was said of a home when it was shown, for the summary of a person or of that home. */
    homeFeedback?(type: Table, record: AnyRecord, app: App): Promise<HomeFeedback[]>;
    /** What was held with a record and what is planned, beside its activities. */
    recordSteps?(type: Table, record: AnyRecord, app: App): Promise<RecordStep[]>;
  }
}
export { actWho, agenda, dueDay, dueTasks, isHeld, linesOfTasks, titleOf } from './agenda.ts';
export { dueRows, nextMonday } from './tasks-due.ts';
