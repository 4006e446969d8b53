// The series of five mails that a customer's zone sends about itself, and the routes that steer it.
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Claim } from '#outreach/sequences/shared/scheduled-email.ts';

export type StepKey = 'fit' | 'ready' | 'examples' | 'unseen' | 'pricing';
export interface PlannedStep {
  key: StepKey;
  name: string;
  /** Days after the series began. */
  day: number;
}
export type LensKey = 'general' | 'executive' | 'finance' | 'technical' | 'operations' | 'sales' | 'purchasing';
export interface Lens {
  label: string;
  /** What mails for such a reader are framed around. */
  frame: string;
}

/** `approve`: each mail waits for the owner's yes. */
export type Mode = 'approve' | 'auto';
/** The user's own mailbox, or the product's mail relay. */
export type Via = 'own' | 'relay';

export type StepStatus =
  /** Written; waits for the owner. */
  | 'review'
  | 'approved'
  /** Of an automatic series: goes at its time without a review. */
  | 'queued'
  /** The cloud holds it and sends it at its time. */
  | 'handed'
  | 'held'
  | 'sent'
  | 'error';

export interface Step {
  key: StepKey;
  name: string;
  subject: string;
  html: string;
  text: string;
  status: StepStatus;
  /** Why this person is not sent it. */
  skip?: string;
  /** The owner changed its words: it is never written again. */
  edited?: boolean;
  editedAt?: string;
  approvedAt?: string;
  sentAt?: string;
  via?: Via;
  trackToken?: string;
  messageId?: string;
  /** Why the last try failed. */
  error?: string;
  /** Filed on the person and the account. */
  logged?: boolean;

  /** Being sent, by the run of the server that `run` names. */
  claim?: Claim & { run: string };
  /** How many hand-offs to the cloud were tried, and the latest one's id there. */
  hands?: number;
  cloudId?: string;
  /** The hand-off is under way, in the run of the server that this names. */
  handing?: string;
  cloudSendAt?: string;
  handedAt?: string;
  /** Counted as sent by the cloud, which no longer knows it. */
  cloudUnconfirmed?: boolean;
  heldWhy?: string;
}

export interface Track {
  /** The reader's key in the zone's `viewers`. */
  ref: string;
  name: string;
  role: string;
  email: string;
  kind: string;
  lens: LensKey;
  status: 'active' | 'stopped';
  stopReason?: string;
  stoppedAt?: string;
  /** Came onto the zone after the series began: every mail waits for a review. */
  joined?: boolean;
  /** When the series began for them. */
  startedAt?: string;
  /** When their latest answer came that the series has heeded. */
  answeredAt?: string;
  steps: Step[];
}

/** Something that a reader did that is worth a call. */
export interface Signal {
  id: string;
  ref: string;
  name: string;
  role: string;
  kind: 'pricing' | 'studied' | 'case' | 'joined';
  section: string;
  secs: number;
  at: string;
  done: boolean;
  /** The owner was never told. */
  quiet: boolean;
  doneAt?: string;
  text: string;
  next: string;
}

/** A pain point, and what answers it. */
export interface Pair {
  pain: string;
  answer: string;
}

export interface Campaign extends BaseRecord {
  roomId: string;
  status: 'active' | 'stopped';
  mode: Mode;
  via: Via;
  /** Empty for a product that was typed. */
  productId: string;
  productName: string;
  industry: string;
  /** By the reader's reference. */
  tracks: Record<string, Track>;
  /** The publishing of the page after which the mails that wait for the owner were written anew. */
  writtenFor?: string;
  /** When the deal was won or lost after which its mails were held. */
  dealClosedAt?: string;
  signals: Record<string, Signal>;
  /** By item key: a summary of the section, and the digest of the text that it was made from. */
  sums: Record<string, string>;
  sumKeys?: Record<string, string>;
  /** Paragraphs that were written already, by what they were written from. */
  fit: Record<string, string>;
  needs?: { key: string; by: Partial<Record<LensKey, string>> };
  pairs?: { key: string; rows: Pair[]; at: string };
  /** Everybody who could be chosen when the choices were made; others join. */
  seen?: string[];
  startedAt?: string;
  stoppedAt?: string;
  stopReason?: string;
  /** The backup that was put back last: what was due by then is held, for it has probably gone out. */
  restoredAt?: number;
  /** Ids that the cloud must give up; one stays until the cloud says what became of it. */
  _cancel: string[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    zone_campaign: Campaign;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** What the setup of a zone's series offers first. */
    zoneCampaignMode: string;
    zoneCampaignVia: string;
  }
}
export const campaignId = (roomId: string): string => `zc_${roomId}`;

/** A mail as the screens list it; its words come with the preview. */
export type ShownStep = Omit<Step, 'html' | 'text' | 'claim'> & { dueAt: string };
export interface CampaignView extends Omit<Campaign, 'tracks' | 'signals' | 'fit' | 'needs' | 'pairs' | 'sumKeys' | '_cancel'> {
  tracks: (Omit<Track, 'steps'> & { steps: ShownStep[] })[];
  signals: Signal[];
}

export interface StartOptions {
  productId?: string;
  /** Typed by hand; counts where no product has the id. */
  productName?: string;
  /** An empty one stays empty. */
  industry?: string;
  mode?: string;
  via?: string;
  /** Who gets the series; everybody of the customer's side when absent. */
  refs?: string[];
  lens?: Record<string, string>;
  /** The clock of the series starts again. */
  restart?: boolean;
}
export interface Setup {
  ok: true;
  eligible: boolean;
  why: string;
  title: string;
  theirCompany: string;
  products: { id: string; name: string }[];
  productId: string;
  industry: string;
  mode: Mode;
  via: Via;
  lenses: { key: LensKey; label: string }[];
  steps: readonly PlannedStep[];
  people: (Pick<Track, 'ref' | 'name' | 'role' | 'email' | 'kind' | 'lens'> & { on: boolean })[];
  sections: { key: string; kind: string; title: string }[];
  campaign: CampaignView | null;
}
export interface Preview {
  ok: true;
  subject: string;
  html: string;
  /** The reader's link to their page, and the same for the owner, whose looks count as no visit. */
  links: { reader: string; owner: string };
  to: string;
  name: string;
  status: StepStatus;
  skip: string;
  edited: boolean;
  editable: boolean;
}
/** One mail, all of a person's, or every one of the series. */
export interface Selection {
  ref?: string;
  key?: string;
  all?: boolean;
}
export interface MailRef {
  ref: string;
  key: string;
}
export type OpenSignal = Signal & { roomId: string; zone: string; entityType: string; entityId: string };
export interface PassReport {
  ok: true;
  sent: number;
  handed: number;
  failed: number;
}

/** A mail that went, and what came of it; times that are not known are empty. */
export interface SeriesMail extends Record<'ref' | 'name' | 'key' | 'title' | 'subject' | 'sentAt' | 'openAt' | 'clickAt', string> {
  via: Via;
  opens: number;
  clicks: number;
}

/** A mail of a running series that goes by itself. */
export interface DueMail extends MailRef {
  roomId: string;
  zone: string;
  name: string;
  title: string;
  subject: string;
  dueAt: string;
  /** The cloud holds it, and sends it. */
  handed: boolean;
}

interface OfZone {
  id: string;
}
type Changed = { ok: true; campaign: CampaignView };
const path = '/api/room/campaign/';
export const openSignals: Route<object, { ok: true; signals: OpenSignal[] }> = route('GET', `${path}signals`);
/** The soonest first. */
export const dueMails: Route<object, { ok: true; mails: DueMail[] }> = route('GET', `${path}due`);
export const campaignSetup: Route<OfZone, Setup> = route('GET', `${path}setup`);
export const campaignPreview: Route<OfZone & MailRef, Preview> = route('GET', `${path}preview`);
/** `skipped` are the people left out. */
export const startCampaign: Route<OfZone & StartOptions, Changed & { skipped: { name: string; why: string }[] }> = route(
  'POST',
  `${path}start`,
);
export const refreshCampaign: Route<OfZone, Changed> = route('POST', `${path}refresh`);
export const approveMails: Route<OfZone & Selection, Changed & { changed: number }> = route('POST', `${path}approve`);
export const holdMails: Route<OfZone & Selection, Changed & { changed: number }> = route('POST', `${path}hold`);
export const unholdMails: Route<OfZone & Selection, Changed & { changed: number }> = route('POST', `${path}unhold`);
/** One person's mails with `ref`, else the whole series. */
export const stopCampaign: Route<OfZone & { ref?: string }, Changed> = route('POST', `${path}stop`);
export const editMail: Route<OfZone & MailRef & { subject: string; html: string }, Changed> = route('POST', `${path}edit`);
export const uneditMail: Route<OfZone & MailRef, Changed> = route('POST', `${path}unedit`);
export const signalDone: Route<OfZone & { sid: string }, Changed> = route('POST', `${path}signal-done`);
/** Sends, hands over and files what is due, in every series. */
export const campaignPass: Route<object, PassReport> = route('POST', `${path}tick`);
/** Sends one approved mail at once; the list of scheduled mail asks for it. */
export const sendMailNow: Route<OfZone & MailRef, { ok: true; sent: true }> = route('POST', `${path}send-now`);
