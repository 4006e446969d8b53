import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { Component, PublishedComponent } from '#zones/hub/shared/component.ts';
import type { AccountCall, AccountThread } from '#zones/hub/shared/material.ts';
import type { TeamPerson, TimelineEvent } from '#zones/hub/shared/payload.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';

/** A record has one zone of each variant, and each zone one draft. */
export interface ZoneKey {
  entityType?: string;
  entityId: string;
  variant?: string;
  /** The id of the zone, once it was published: a merge may bring a record several. */
  roomId?: string;
}
export interface Person {
  id: string;
  name: string;
  jobTitle: string;
  email: string;
  /** They are no longer at the account. */
  left?: true;
}

/** What the builder opens with. */
export interface Prefill {
  ok: true;
  company?: { id: string; name: string };
  /** What the page is named for, where it isn't the account. */
  about?: string | undefined;
  /** The logo is the one of the settings, which a new page starts with. */
  sharedBy?: { name?: string; company?: string; logo?: string };
  contacts: Person[];
  /** `org` is their firm's name, and `orgId` the partner that it is on file as. */
  partnerRoster: (Person & { org: string; orgId: string })[];
  /** The account's team, and the user's whole organization. */
  roster: TeamPerson[];
  orgRoster: TeamPerson[];
  /** As last published, but for what its record has new; `news` names that. */
  room?: Zone;
  news?: string[] | undefined;
  /** What a new zone starts with. */
  start: Block[];
  components: (PublishedComponent & Partial<Pick<Component, 'scope'>>)[];
  calls: AccountCall[];
  threads: AccountThread[];
  autoSteps: TimelineEvent[];
  /** What is still to be done with them, the next first; a day may be empty. */
  openTasks: { label: string; due: string }[];
  /** What the user sells, as they last described it for the AI. */
  productProfile: string;
}
export const readPrefill: Route<ZoneKey, Prefill> = route('GET', '/api/room/prefill');

export interface Snapshot {
  v: 1;
  blocks: Block[];
  /** A control's key, with its tick or its value. */
  fields: { k: string; c?: boolean; v?: string }[];
}
export interface Draft {
  savedAt?: string;
  bytes: number;
  snapshot: Snapshot;
}
export interface StoredDraft extends BaseRecord, ZoneKey, Draft {}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    room_draft: StoredDraft;
  }
}
export const readDraft: Route<ZoneKey, { ok: true; draft?: Draft; corrupt?: boolean }> = route('GET', '/api/room/draft');
export const saveDraft: Route<ZoneKey & { snapshot: Snapshot }, { ok: true; bytes: number }> = route('POST', '/api/room/draft');
export const clearDraft: Route<ZoneKey, { ok: true }> = route('POST', '/api/room/draft-clear');
