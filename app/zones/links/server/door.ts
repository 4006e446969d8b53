import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { EventRoom } from '../shared/named.ts';

/** What follows an event page's address; given by the feature that publishes those pages. */
export interface EventPages {
  eventRecByToken(token: string): Promise<{ type: TableName; rec: AnyRecord } | undefined>;
  rebuildSequences(rec: AnyRecord, type: TableName, url: string, room: EventRoom, app: App): Promise<unknown>;
}
export const eventPages: Service<EventPages> = service('the records of event pages');

/** By record type, the fields that hold a link to one of the linked pages, or such links by person. */
export type PageLinks = Readonly<Record<string, readonly string[]>>;
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Followed when a page gets another address. */
    pageLinks?: PageLinks;
  }
}
