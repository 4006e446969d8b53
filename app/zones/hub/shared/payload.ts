import type { Block } from './blocks.ts';
import type { AskMark, BookingPart, CaseKit, Highlight } from './extras.ts';
import type { Work } from './work.ts';

/** The most characters of JSON text that a zone may hold. */
export const zoneBudget: number = 2 * 1024 * 1024;

/** Somebody with a personal link. */
export interface Viewer {
  /** What a block's `audIds` calls them: a contact's or partner's id, or `team:` and their address. */
  id?: string;
  name?: string;
  email?: string;
  /** `buyer` when absent; `team`, `partner`, `sender`. */
  kind?: string;
  /** Their job; `internal` marks the owner's side. */
  role?: string;
  internal?: boolean;
}
/** By reference, the secret of a personal link: a reader is answered their own entry alone. */
export type Viewers = Record<string, Viewer>;
export const referenceForm: RegExp = /^[\w-]{1,40}$/;

export interface ZonePerson {
  name?: string;
  email?: string;
  jobTitle?: string;
  photo?: string;
  phone?: string;
}
/** A row whose `name` is its `org` and that has no address carries only the logo. */
export interface PartnerPerson extends ZonePerson {
  org?: string;
  logo?: string;
}
export interface TeamPerson {
  name?: string;
  role?: string;
  email?: string;
}
export interface AgendaEntry {
  time: string;
  label: string;
  who: string;
}
export interface PlanStep {
  id?: string;
  label?: string;
  due?: string;
  done?: boolean;
  /** When the seller last ticked or opened it: what a reader had said of it before that counts no more. */
  doneAt?: string;
}
/** A published question; `at` is the time of the reader's question that it answers. */
export interface QaEntry {
  q?: string;
  at?: string;
  a?: string;
  /** Who answered, and who asked. */
  name?: string;
  askedBy?: string;
  answeredAt?: string;
  answers?: { a?: string; name?: string; at?: string }[];
}
/** A call or a reader's submission, as a completed step of the timeline. */
export interface TimelineEvent {
  id: string;
  title: string;
  /** `YYYY-MM-DD`. */
  at: string;
  kind: 'call' | 'intake';
  txId?: string;
}

/** The blocks, and the same content in the fields that the page's fixed places read. */
export interface ZoneSections {
  blocks?: Block[];
  overview?: string;
  tasks?: PlanStep[];
  sections?: { title?: string; body?: string; role?: string; [field: string]: unknown }[];
  docs?: { label?: string; url?: string }[];
  updates?: { at?: string; text?: string; [field: string]: unknown }[];
  qa?: QaEntry[];
  cards?: Block[];
  showContacts?: boolean;
}

/** What the rooms service keeps of a zone and its page draws. Other kinds of zone declare their own keys here. */
export interface ZonePayload extends ZoneSections {
  title?: string;
  /** Names the build: an open page draws itself again when it changes. */
  publishedAt?: string;
  sharedBy?: { name?: string; company?: string; email?: string; phone?: string; logo?: string };
  companyName?: string;
  viewers?: Viewers;
  contacts?: ZonePerson[];
  contactIds?: string[];
  team?: TeamPerson[];
  partners?: PartnerPerson[];
  partnerIds?: string[];
  goal?: { date: string; label: string };
  agenda?: AgendaEntry[];
  autoEvents?: TimelineEvent[];
  logoMine?: string;
  logoTheirs?: string;
  accent?: string;
  privacyPolicy?: string;
  privacyUrl?: string;
  privacyLabel?: string;
  look?: string;
  /** The owner picked this look; it is not the default. */
  lookSet?: 1;
  siteLookId?: string;
  siteLook?: object;
  /** Only its viewers are let in, each by the account of their address. */
  requireSignIn?: boolean;
  /** `work` for a Work, Partner or Sales Zone; `team` for a Team Zone. */
  zoneKind?: string;
  work?: Work;
  booking?: BookingPart;
  highlights?: Highlight[];
  ask?: AskMark;
  caseKit?: CaseKit;
}

/** What the builder sends, to publish and to preview. */
export interface PublishBody extends ZoneSections {
  entityType?: string;
  entityId: string;
  variant?: string;
  /** Of two zones on one record, the one that is meant. */
  roomId?: string;
  title?: string;
  contacts?: (ZonePerson & { id?: string })[];
  goalDate?: string;
  goalLabel?: string;
  expiresAt?: string;
  privacyPolicy?: string;
  privacyUrl?: string;
  privacyLabel?: string;
  /** One entry a line: time | label | who. */
  agendaText?: string;
  agenda?: Partial<AgendaEntry>[];
  logoMine?: string;
  logoTheirs?: string;
  accent?: string;
  phone?: string;
  team?: TeamPerson[];
  /** Every teammate that the builder listed, ticked or not. */
  teamSeen?: string[];
  /** The `publishedAt` of the build that this was written from; what was published since is not overwritten unseen. */
  basedOn?: string;
  /** Kept on the zone's record, to open the builder from. */
  rawBlocks?: Block[];
  partnerIds?: string[];
  /** Without either, the page has no password after this publish. */
  password?: string;
  keepPassword?: boolean;
  /** A new pick; without one the zone keeps its look. */
  look?: string;
  /** The addresses of those who are written to about this publish. */
  told?: string[];
}
