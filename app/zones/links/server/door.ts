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
