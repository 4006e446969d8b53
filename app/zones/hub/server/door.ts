import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { dealRating } from '#book/deals/shared/rating-routes.ts';
import type { AccountBrief } from '#day/briefs/shared/account-brief.ts';
import type { MergeVars } from '#mail/templates/shared/merge-variables.ts';
import type { Act, Me } from '../shared/acts.ts';
import type { Block } from '../shared/blocks.ts';
import type { Component, ComponentInput, PublishedComponent } from '../shared/component.ts';
import type { AccountCall, AccountThread, ThreadDigest } from '../shared/material.ts';
import type { OwnerAnswer, OwnerCall, OwnerOp, PublishOptions, Pulled } from '../shared/operations.ts';
import type { PublishBody, TimelineEvent, ZonePayload } from '../shared/payload.ts';
import type { ZoneEvent } from '../shared/room-inbox.ts';
import type { Refreshed, Zone, ZoneRow } from '../shared/zone.ts';

export { accountIdOf, accountOf } from './account-of.ts';
export { referenced } from './build/references.ts';
export { nextBuild } from './next-build.ts';
export { answeredThere, refuseExpired, wasDeleted } from './readers.ts';
export { type InTurn, makeTurns, turns } from './turns.ts';

export interface FunctionAnswer {
  status: number;
  /** Whether the status and the answer both say that it worked. */
  worked: boolean;
  answer: { ok?: boolean; error?: string; taken?: boolean; payload?: ZonePayload };
}

/** The one way to the rooms service. */
export interface Rooms {
  /** Throws a sentence on every failure. A published payload is changed in place: its pictures move out, its look is stamped on. */
  _roomFnCall<Op extends OwnerOp>(config: Config, body: OwnerCall<Op>): Promise<OwnerAnswer<Op>>;
  /** Asks another of the product's functions in the same envelope; throws a sentence only when no answer comes. */
  askFunction(config: Config, url: string, body: object): Promise<FunctionAnswer>;
  /** The page as it stands at the service, where colleagues may have added to it; one's own content where no answer comes. */
  pageAsRead(zone: Zone): Promise<ZonePayload>;
  /** Hands a document to the service unless it holds it already; gives its hash. */
  deliverDocument(bytes: Uint8Array, mime: string): Promise<string>;
  /** A copy in which a picture reads the same whether it travels inline or by address, so that payloads can be compared. */
  _zmCanon(node: unknown, memo?: Map<string, string>): unknown;
  /** The address of the agent console; empty while there is none. */
  _agentConsoleEnsure(): Promise<string>;
}
export const rooms: Service<Rooms> = service('rooms');

export interface Publication extends PublishOptions {
  payload: ZonePayload;
  /** Stored on the record; with the `id` of a stored zone, that one is published again on its link. */
  fields: Partial<Zone>;
  /** The page's address, where it is not the zone page's. */
  urlOf?(roomToken: string): string;
  /** Called once all that was asked for the zone before has ended, to take in what that put on the page. */
  atTurn?(): void;
}

/** The life of a zone. What is asked for one zone is done in turn; a failure is thrown as a sentence. */
export interface Publishing {
  publish(publication: Publication): Promise<{ zone: Zone; notified: number }>;
  /** Publishes what `change` makes of a copy of a live zone's content, and nothing where it gives nothing. */
  republish(
    id: string,
    change: (content: ZonePayload, zone: Zone) => ZonePayload | undefined,
    more?: PublishOptions & { fields?: Partial<Zone> },
  ): Promise<{ zone: Zone; notified: number }>;
  /** Its readers see this build: where its publish was never confirmed, the record takes it over. */
  confirm(id: string, build: string): Promise<void>;
  /** Publishes a live zone with what its record holds now; its readers are told only where that differs. */
  renew(id: string): Promise<void>;
  /** Both hold here at once; the service is asked until it confirms, and `error` says why it has not yet. */
  unpublish(id: string, reason?: string): Promise<{ unpublishedAt: string; error?: string }>;
  remove(id: string): Promise<{ error?: string }>;
  /** Pages that were taken down and may still open, by their room's token: why the service has not confirmed it. */
  stillOpen(): Promise<ReadonlyMap<string | undefined, string>>;
  /** Gives a reader another address; their link stays. */
  readdress(id: string, ref: string, email: string): Promise<Zone>;
}
export const publishing: Service<Publishing> = service('zone publishing');

export type Merged = { ok: true; added: Act[]; activity: Act[] } | Refused;

/** What readers did. */
export interface ZoneActivity {
  _roomPullMerge(config: Config, zone: Pick<Zone, 'id'>): Promise<Merged>;
  _roomMergeItems(config: Config, zone: Pick<Zone, 'id'>, pulled: Pulled): Promise<Merged>;
  /** Pulls the forty live zones that waited longest. */
  _bzActivitySweep(): Promise<void>;
  /** Why a zone's last pull failed. */
  syncError(id: string): string | undefined;
}
export const zoneActivity: Service<ZoneActivity> = service('zone activity');

/** The list and the inbox, kept until a zone changes. Shared by all who ask, so change none of it. */
export interface ZoneDesk {
  rows(): Promise<ZoneRow[]>;
  /** The newest first, without housekeeping and the owner's own acts. */
  events(): Promise<ZoneEvent[]>;
  /** The same with the owner's replies. */
  conversation(): Promise<ZoneEvent[]>;
  me(): Me;
}
export const zoneDesk: Service<ZoneDesk> = service('zone desk');

/** What a record holds that its zone can show; without a type it is a company. */
export interface ZoneMaterial {
  /**
   * The latest threads, each message without what it quotes and without its repeated signature. What was written around the
   * record's people, among the user's side or to a supplier, is no part of them.
   */
  _roomEntityEmails(entityType: string, entityId: string): Promise<AccountThread[]>;
  /** The calls and meetings that were held, each once, the latest first. */
  _roomEntityCalls(entityType: string, entityId: string): Promise<AccountCall[]>;
  _roomIntakeEvents(entityType: string, entityId: string): TimelineEvent[];
  _roomAutoEvents(entityType: string, entityId: string, blocks?: readonly Block[]): Promise<TimelineEvent[]>;
  /** Publishes the record's live zones again where their timeline changed; never fails for one of them. */
  _roomAutoRefresh(entityType: string, entityId: string, why?: string): Promise<Refreshed>;
}
export const zoneMaterial: Service<ZoneMaterial> = service('the material of zones');

/** A website's scores as a mail's variables, and as a table. */
export interface PsiContext {
  vars: MergeVars;
  table: string;
}
export interface Components {
  /** The one writer: the same source on the same record is written in place. */
  upsertComponent(input: ComponentInput): Promise<Component>;
  deleteComponent(id: string): Promise<boolean>;
  /** Reads a live one from its source again; gives it as it is when that fails. */
  refreshComponent(component: Component): Promise<Component>;
  _componentFromBrief(brief: AccountBrief): Promise<Component | null>;
  buildPsiContext(companyId: string): Promise<PsiContext>;
  /** The stored ones, then a scorecard for each page that was audited. */
  _roomEntityComponents(
    entityType: string,
    entityId: string,
    options?: { refresh?: boolean },
  ): Promise<(PublishedComponent & Partial<Component>)[]>;
}
export const components: Service<Components> = service('components');

/** What the modules of Work Zones read of the book; each reader gives what it could read. */
export interface WorkZoneHelpers {
  /** Marks a filed file as downloaded, where the system has such a mark. */
  _wzQuarantine(path: string): Promise<void>;
  /** Nothing where the provider can't search the web. */
  search(config: Config, system: string, prompt: string): Promise<{ ok: boolean; text: string; error: string } | undefined>;
  facts(
    companyId: string,
  ): Promise<{ company: Company | null; brief: AccountBrief | null; calls: AccountCall[]; about: string; draft: unknown }>;
  /** Worked out once in half an hour while the deal is unchanged. */
  _wzDealRating(deal: Partial<Opportunity>): Promise<typeof dealRating.answer>;
  visitsOf(workZone: { roomId?: string; email?: string; name?: string }): number;
  /** Throws a sentence while the page is still up. */
  takeDown(workZoneId: string): Promise<void>;
  /** Carries out the approvals of teammates that came for a Work Zone's page; does nothing while another call does. */
  _teammateOkRun(roomId: string, oks: readonly unknown[]): Promise<void>;
  people(accountId: string): { name: string }[];
  docs(accountId: string): Promise<{ name: string; kind: string; size: number; at: string; by: string; digest: unknown }[]>;
  emails(accountId: string): Promise<ThreadDigest[]>;
  /** The same of a conversation that was read already. */
  digestOf(thread: AccountThread): ThreadDigest;
  /** The account of the contact with this address; empty when there is none. */
  companyOf(address: string): Promise<string>;
}
export const workZoneHelpers: Service<WorkZoneHelpers> = service('the helpers of Work Zones');

export interface Approved {
  /** Of the suggestion. */
  key?: string;
  done: boolean;
  added?: boolean;
  already?: boolean;
  linkSent?: boolean;
  error?: string;
}
/** Given by the Work Zones, as the next is. */
export interface TeammateApprovals {
  /** Those that are still to carry out. */
  todo(workZone: AnyRecord, oks: readonly unknown[]): unknown[];
  apply(workZone: AnyRecord, oks: readonly unknown[], post: App['api']): Promise<Approved[]>;
  /** The fields that note on the Work Zone what was done. */
  remember(workZone: AnyRecord, results: Approved[]): Partial<AnyRecord>;
}
export const teammateApprovals: Service<TeammateApprovals> = service('the approvals of teammates');

export interface DemoPlans {
  firstDraft(from: {
    brief: AccountBrief | null;
    opps: Opportunity[];
    calls: AccountCall[];
    agenda: [];
    upcoming: [];
    now: number;
  }): unknown;
}
export const demoPlans: Service<DemoPlans> = service('demo plans');

export interface Arrival {
  zone: Zone;
  /** All that are new to the record, and those of them that are news to the owner. */
  added: Act[];
  news: Act[];
  /** Files a follow-up on the account `cid`, and gives its id. */
  fileTask(task: { cid: string; at: string; subject: string; notes: string }): Promise<string>;
}

/** What other features add to the life of zones. */
export interface ZoneHooks {
  /**
   * The feature's own pages, by the kind in their payload: the type under which their zones are kept, and the record types that such
   * a page may be about. Old pages don't say of which record they are, which is then found by their title.
   */
  ownPages?: Readonly<Record<string, { entityType: string; about: readonly string[] }>>;
  /** Writes the look into a payload, at every publish; `chosen` is a new pick. */
  stampLook?(payload: ZonePayload, config: Config, chosen?: string): unknown;
  /** Adds to what the builder publishes, before it goes. */
  beforePublish?(publication: Publication, body: PublishBody, app: App): unknown;
  /** The same where a live page goes out again as it stands, with what its record holds now. */
  beforeRenew?(publication: Publication, app: App): unknown;
  /** The same for a preview, which sends nothing; `stored` is the zone as it was last published. */
  beforePreview?(payload: ZonePayload, stored: Zone | undefined, app: App, body: PublishBody): unknown;
  /** What an act of the feature's own pages reads like; empty for any other. */
  actWords?(act: Act, app: App): string;
  /** What a page of the feature's own is to its reader, for their invite; nothing for any other. */
  inviteWords?(zone: Zone): string | undefined;
  /** Answers what was asked or said on a page of the feature's own, on that page; false for any other. An empty answer takes nothing back. */
  answerThere?(zoneId: string, said: Act, text: string, app: App): Promise<boolean>;
  /** Writes a live page of the feature's own anew; false for any other. */
  renew?(zone: Pick<Zone, 'entityType' | 'entityId'>, app: App): Promise<boolean>;
  /** Called once for what a pull brought, after it is stored. */
  onActs?(arrival: Arrival, app: App): unknown;
  /** More for a zone's row of the list. */
  describe?(zone: Readonly<ZoneRow>, app: App): Partial<ZoneRow> | undefined;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    zones?: ZoneHooks;
  }
}
