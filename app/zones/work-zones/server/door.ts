import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Note } from '#book/notes/shared/note.ts';
import type { AccountBrief } from '#day/briefs/shared/account-brief.ts';
import type { Arrival, Publication } from '#zones/hub/server/door.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { AccountCall, AccountMessage, ThreadDigest } from '#zones/hub/shared/material.ts';
import type { Notify, PlacedAccount, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkAccount } from '#zones/hub/shared/work.ts';
import type { MeetingRow } from '../shared/meetings.ts';
import type { MadePage, NewPerson, Published, SetupRequest, ShareRequest, Swept, ZoneListRow } from '../shared/routes.ts';
import type { ResolvedAccount, Standing } from '../shared/rules.ts';
import type { Deal } from '../shared/sections/live-dates.ts';

/** What one pass over pages has read already; `fresh` reads the mail anew too. */
export interface Pass {
  known: Map<string, Promise<AccountFacts | undefined>>;
  fresh?: boolean;
  /** The accounts of each zone. */
  accounts?: Map<string, Promise<ResolvedAccount[]>>;
}
type Ref = Pick<WorkZone, 'id'>;
type Placing = Partial<Pick<PlacedAccount, 'tell' | 'forYou' | 'by' | 'target'>>;

/** The one that makes, changes and publishes Work Zones. Each change reads the record anew and writes its own fields alone. */
export interface WorkZones {
  find(email: string): WorkZone | undefined;
  get(id: string): WorkZone | undefined;
  byRoom(roomId: string): WorkZone | undefined;
  all(): WorkZone[];

  upsert(person: NewPerson): Promise<WorkZone>;
  addAccount(zone: Ref, cid: string, options?: Placing): Promise<PlacedAccount>;
  addAccounts(zone: Ref, cids: readonly string[], options?: Placing): Promise<PlacedAccount[]>;
  removeAccount(zone: Ref, cid: string): Promise<void>;
  removeAccounts(zone: Ref, cids: readonly string[]): Promise<void>;
  archive(zone: Ref, cid: string, by: string, on: boolean): Promise<void>;
  addTodo(zone: Ref, item: { text?: string; due?: string; cid?: string; by?: string; key?: string }): Promise<string>;
  acceptTask(zone: Ref, taskId: string, by: string, on: boolean): Promise<void>;
  addProposal(
    zone: Ref,
    proposal: Partial<Record<'key' | 'cid' | 'oppId' | 'deal' | 'stage' | 'closeDate' | 'note' | 'by' | 'taskId', string>>,
  ): Promise<string>;
  setNotify(zone: Ref, mode: string): Promise<Notify>;
  /** Reads the record and writes what `make` gives of it, with nothing between. */
  change(zone: Ref, make: (now: WorkZone) => Partial<WorkZone>): Promise<WorkZone>;

  /** The accounts on a page: those put there, and those that came by themselves. */
  accountsOf(zone: WorkZone): Promise<ResolvedAccount[]>;
  list(): Promise<ZoneListRow[]>;
  titleFor(zone: WorkZone): string;

  share(asked: ShareRequest): Promise<MadePage>;
  setup(asked: SetupRequest): Promise<MadePage>;

  compose(zone: WorkZone, pass?: Pass): Promise<Composed>;
  /** `force` builds the page from records that are read anew. A live page that would not differ is never sent. */
  publish(zone: Ref, why: string, force?: boolean): Promise<Published>;
  /** Mails the reader what changed, when that is due. */
  notify(zone: Ref): Promise<{ sent: boolean }>;
  /** Builds every live page anew, one sweep at a time. */
  refresh(why?: string): Promise<Swept>;
}
export const workZones: Service<WorkZones> = service('Work Zones');

/** What the book holds on an account, gathered once for all pages that it is on. */
export interface AccountFacts {
  company: Company;
  brief: AccountBrief | null;
  opps: (Opportunity & Pick<Deal, 'changedAt'>)[];
  contacts: Contact[];
  /** The oldest first. */
  meetings: MeetingRow[];
  calls: AccountCall[];
  notes: Note[];
  activities: Activity[];
  /** The times and directions of its mail. */
  threads: { msgs: Pick<AccountMessage, 'at' | 'dir'>[] }[];
  /** The same conversations as they are told on a page. */
  mails: ThreadDigest[];
  /** The last touch. */
  lastAt: string;
  /** Finds what tells of the account's other partners, on the page of one of them. */
  others?: RegExp;
}

export interface PageAccount extends ResolvedAccount, Standing {
  facts: AccountFacts;
  /** As the page gets it. */
  row: WorkAccount;
}

/** A page in the making. Features add to `work`, to the accounts' rows and to `blocks`; they change no facts. */
export interface Composing {
  readonly zone: Readonly<WorkZone>;
  readonly now: number;
  /** Amounts of money and the words of mails must stay out. */
  readonly forPartner: boolean;
  readonly accounts: readonly PageAccount[];
  /** Any account as this page may tell of it; nothing for one that is not on file. */
  factsOf(cid: string): Promise<AccountFacts | undefined>;
  work: Work;
  blocks: Block[];
  /** What else has the page sent anew when it changes, though it stands neither in `work` nor in `blocks`. */
  stamps: string[];
}
export interface Composed extends Composing {
  /** The same for two builds that show the same. */
  hash: string;
  /** What the record notes of it once it is up. */
  changes: Partial<WorkZone>;
}

/** One form of a reader: `title` begins with `wz_`. */
export interface ReaderForm {
  title: string;
  fields: Readonly<Record<string, string>>;
  by: string;
  /** Empty where the page does not know it. */
  email: string;
  at: string;
  /** Names this sending, alike on all installs that feed the page. */
  sending: string;
}
export interface Filing {
  zone: WorkZone;
  app: App;
  zones: WorkZones;
  /** Files a follow-up on the account for the owner. */
  fileTask: Arrival['fileTask'];
}

/** How other features take part in Work Zones. */
export interface WorkZoneHooks {
  /** Called before each sweep, to let the pages' accounts follow. */
  beforeSweep?(app: App): unknown;
  /** Called once for each page that is built, in the order of the features. */
  compose?(page: Composing, app: App): unknown;
  /** Changes what is sent, such as the chat's bundle; the page itself is done. */
  beforePublish?(publication: Publication, page: Composed, app: App): unknown;
  /** Makes one form into several, before they are filed one by one. */
  expand?(form: ReaderForm, app: App): ReaderForm[] | undefined;
  /** By the form's title. One that names an account comes only where the page holds it and it is on file here. */
  forms?: { readonly [title: string]: (form: ReaderForm, filing: Filing) => unknown };
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    workZones?: WorkZoneHooks;
  }
}
