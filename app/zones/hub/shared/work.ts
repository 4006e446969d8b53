// The `work` part of a zone's payload: what the page of a Work, Partner or Sales Zone reads besides its blocks.

export interface RepFigures {
  pipeline?: number;
  current?: number;
  openDeals?: number;
  movedWeek?: number;
  /** Open deals neither updated nor touched for more than 14 days. */
  idle?: number;
  meetingsWeek?: number;
  won?: number;
  lost?: number;
  wonAmount?: number;
}
export interface WorkPerson {
  name?: string;
  email?: string;
  title?: string;
  photo?: string;
  phone?: string;
}
/** Somebody who sends accounts to the page. */
export interface Sender extends WorkPerson {
  slack?: { team?: string; user?: string };
  kpis?: RepFigures;
  /** On a manager's page. */
  record?: SalesRecord;
  forecast?: { label: string; amount: number; deals?: number }[];
}

export interface WorkTodo {
  id: string;
  key?: string;
  text?: string;
  subject?: string;
  due?: string;
  cid?: string;
  account?: string;
  by?: string;
  own?: boolean;
  /** `call` for a call's next step. */
  source?: string;
  from?: string;
  /** Offered, and not taken yet. */
  offer?: boolean;
}
export interface WorkNote {
  id: string;
  text: string;
  by?: string;
  at?: string;
}
export interface WorkLog {
  who?: string;
  channel?: string;
  text: string;
  at?: string;
  by?: string;
}
export interface WorkDeal {
  id: string;
  name?: string;
  stage?: string;
  amount?: number;
  closeDate?: string;
}
export interface WorkProposal {
  id: string;
  oppId?: string;
  deal?: string;
  stage?: string;
  closeDate?: string;
  note?: string;
  by?: string;
  at?: string;
  status?: 'open' | 'accepted' | 'passed';
}
export interface WorkDrop {
  h: string;
  name: string;
  size?: number;
  at?: string;
  /** The rep has filed it on the account. */
  saved?: boolean;
}
export interface WorkMeeting {
  at: string;
  label: string;
  cid?: string;
  account?: string;
}
export interface DealCard {
  name: string;
  grade: string;
  word?: string;
  score: number;
  note?: string;
  why?: string;
  factors?: { key: string; label: string; score: number; weight: number; known: boolean }[];
  risk?: { level: string; penalty: number };
  qual?: { label: string; value: string }[];
  risks?: string[];
  nextSteps?: string[];
  /** How many of the first risks the record itself shows. */
  flagged?: number;
}
/** One line of an account's further facts. */
export interface WorkFact {
  title: string;
  text?: string;
  at?: string;
  url?: string;
}

export const STATE_WORDS = {
  new: 'Not started',
  researching: 'Researching',
  contacted: 'Reached out',
  talking: 'In conversation',
  meeting: 'Meeting set',
  passed: 'Not a fit',
} as const;
/** Where a target account stands. */
export type TargetState = keyof typeof STATE_WORDS;
export const STATES = Object.keys(STATE_WORDS) as TargetState[];

export interface WorkAccount {
  cid: string;
  name: string;
  logo?: string;
  website?: string;
  industry?: string;
  address?: string;
  source?: string;
  tell?: string;
  /** `previous`; anything else is current. */
  status?: string;
  why?: string;
  sender?: Sender;
  /** On a manager's page: the other reps who work it. */
  colleagues?: Sender[];
  /** Of the lead open deal. */
  stage?: string;
  amount?: number;
  closeDate?: string;
  stageSince?: string;
  deals?: number;
  opps?: WorkDeal[];
  deal?: DealCard;
  /** `won` after a recent win. */
  headline?: string;
  wonDeal?: string;
  wonAt?: string;
  openNext?: { name: string; stage?: string };
  closed?: (WorkDeal & { won: boolean; at: string })[];
  next?: string;
  nextLabel?: string;
  upcoming?: WorkMeeting[];
  held?: WorkMeeting[];
  counts?: Partial<Record<'emailsIn' | 'emailsOut' | 'threads' | 'calls' | 'meetingsHeld' | 'notes', number>> & { lastTouch?: string };
  /** `zone` is the address of the teammate's own Work Zone. */
  team?: { name: string; role?: string; email?: string; you?: boolean; zone?: string }[];
  access?: { name: string; me?: boolean }[];
  target?: { state: TargetState; by?: string; at?: string };
  todos?: WorkTodo[];
  notes?: WorkNote[];
  logs?: WorkLog[];
  contacts?: WorkPerson[];
  proposals?: WorkProposal[];
  drops?: WorkDrop[];
  prep?: WorkFact[];
  related?: WorkFact[];
  engagement?: WorkFact[];
  partners?: WorkFact[];
  mailTop?: WorkFact[];
  noteTop?: WorkFact[];
  /** On a consultant's page. */
  demoPlan?: { business?: string[]; plan: string; by?: string; at?: string };
}

export interface ListRow {
  cid: string;
  account: string;
  note?: string;
  deal?: string;
  stage?: string;
  amount?: number;
  closeDate?: string;
  at?: string;
}
export interface SharedDoc {
  name: string;
  ext?: string;
  at?: string;
  about?: string;
  cid?: string;
  digest?: { summary?: string; points?: string[] };
  /** The opening of its text, where there is no digest. */
  text?: string;
}
export interface WorkUpdate {
  id: string;
  at: string;
  cid?: string;
  account?: string;
  kind?: string;
  text: string;
  on?: string;
  by?: string;
  detail?: string[];
}
export interface WorkTimeline {
  /** Day 0 of every lane; today is day `back`. */
  from: string;
  back: number;
  ahead: number;
  lanes: {
    cid: string;
    name: string;
    pace: 'up' | 'down' | 'steady' | 'quiet';
    /** Days since the last touch; -1 without one. */
    quiet: number;
    recent: number;
    prior: number;
    ev: [day: number, kind: string, count: number, label?: string][];
  }[];
}
/** A colleague or a deal that the reader suggested. */
export interface WorkRequest {
  id: string;
  /** What the page called it, which is the same for all installs that file it. */
  key?: string;
  kind: 'teammate' | 'deal';
  cid?: string;
  name?: string;
  title?: string;
  deal?: string;
  account?: string;
  stage?: string;
  amount?: number;
  closeDate?: string;
  by?: string;
  at?: string;
  status: 'open' | 'done' | 'closed' | 'own';
}
export interface OtherZones {
  teams?: { name: string; url?: string; people?: number; accounts?: number; shared?: string[] }[];
  customers?: { name: string; url: string }[];
}

export interface PartnerWin extends Partial<
  Record<'title' | 'summary' | 'industry' | 'platform' | 'year' | 'url' | 'closed' | 'products' | 'kind' | 'rep' | 'cid' | 'rp', string>
> {
  id: string;
  customer: string;
  source?: 'deal' | 'page';
  like?: { cid: string; name: string; why: string }[];
}
export interface PartnerEvent extends Partial<Record<'end' | 'where' | 'url' | 'note', string>> {
  id: string;
  name: string;
  date: string;
}
export interface Partnership {
  wins?: PartnerWin[];
  events?: PartnerEvent[];
  about?: { text?: string; url?: string; type?: string; mine?: boolean; by?: string; at?: string };
  /** By the `rp` of a win. */
  reports?: SalesRecord['reports'];
}

export interface ReviewDeal extends Partial<Record<'rp' | 'why' | 'reason' | 'vs' | 'product', string>> {
  name: string;
  account?: string;
  amount: number;
  at: string;
  won: boolean;
  /** The key of its quarter. */
  q: string;
  cycle?: number;
  meet?: number;
  picked?: boolean;
}
export interface PageRead extends Partial<Record<'metric' | 'rep' | 'per' | 'window' | 'at' | 'headline', string>> {
  label: string;
  evaluation: string;
  keyAccounts?: { account: string; status: string }[];
  highlights?: string[];
  nextSteps?: string[];
}
/** A rep's track record. */
export interface SalesRecord {
  quarters?: (Record<'won' | 'wonAmount' | 'lost' | 'lostAmount' | 'quota', number> & { key: string; label: string; current?: boolean })[];
  deals?: ReviewDeal[];
  quota?: number;
  /** The month and day on which the fiscal year begins. */
  fm?: number;
  fd?: number;
  reports?: Record<string, { md: string; at?: string }>;
  acts?: [month: string, meetings: number, calls: number, emails: number, notes: number][];
  reads?: PageRead[];
  talks?: { at: string; kind: 'call' | 'meeting'; account?: string; title?: string; sum?: string; ai?: boolean }[];
}

export interface Work {
  lens?: string;
  /** Its reps and accounts are made up. */
  demo?: true;
  partnerDomain?: string;
  accounts?: WorkAccount[];
  lists?: Partial<Record<'current' | 'previous' | 'pipeline' | 'won' | 'lost', ListRow[]>>;
  week?: WorkMeeting[];
  todos?: WorkTodo[];
  suggested?: WorkTodo[];
  senders?: Sender[];
  visits?: number;
  sharedDocs?: SharedDoc[];
  /** Those that the reader has not answered with "Got it" (the form `wz_ack`, whose `id` names one). */
  updates?: WorkUpdate[];
  timeline?: WorkTimeline;
  /** The reader's lists of targets that the owner has not worked through yet. */
  targetAsks?: { id: string; names: string[]; more: number; status: 'open'; at?: string }[];
  requests?: WorkRequest[];
  zones?: OtherZones;
  partner?: Partnership;
}
