import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ZoneEvent } from './room-inbox.ts';

/** A page about a record that its readers open in a browser. */
export interface Zone extends BaseRecord {
  title?: string;
  entityName?: string;
  /** The record that it is about; a company when absent. */
  entityType?: string;
  entityId?: string;
  /** The people that a page about homes is for. */
  contactIds?: string[];
  /** `team` for a page among colleagues. */
  variant?: string;
  /** Names the published page; kept when it is taken down. */
  roomToken?: string;
  url?: string;
  unpublishedAt?: string;
  content?: { qa?: { at: string; a?: string }[] };
  activity?: ZoneEvent[];
  /** When its owner last read what was done there. */
  ownerSeenAt?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    prospect_room: Zone;
  }
}

export interface ZoneRow extends Pick<Zone, 'id' | 'title' | 'entityName' | 'entityType' | 'entityId' | 'contactIds' | 'variant' | 'url'> {
  published: boolean;
  newCount: number;
  /** Questions of readers that wait for an answer. */
  unanswered: number;
  views: number;
}
export const zoneList: Route<object, { ok: true; rooms: ZoneRow[] }> = route('GET', '/api/room/list');
