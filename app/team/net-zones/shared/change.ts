// What people do on a net zone, as it is signed and sent, and what is worked out from it.

export const SHARED_KINDS = ['comment', 'question', 'answer', 'request', 'form', 'task', 'quote', 'agree'] as const;
export type SharedKind = (typeof SHARED_KINDS)[number];

/** One computer of one person. */
export interface Author {
  email: string;
  installId: string;
}

/** The fields that belong to one kind of change or another. */
export interface ChangeFields {
  text?: string;
  about?: string;
  qid?: string;
  category?: string;
  to?: string[];
  formTitle?: string;
  fields?: Record<string, string>;
  taskId?: string;
  done?: boolean;
  cleared?: string[];
  requested?: boolean;
  agreeId?: string;
  action?: string;
  title?: string;
  need?: string[];
  hash?: string;
}

export interface Change extends ChangeFields {
  opId: string;
  at: string;
  kind: SharedKind;
  name: string;
  email?: string;
  ref?: string;
  /** On a partner's change: the owner passes it on to whoever is not in `sentTo`. */
  toAll?: boolean;
  sentTo?: string[];
}

export interface SignedChange extends Change {
  zoneId: string;
  author: Author;
  /** Its number among the changes of that computer in this zone, and the hash of the one before. */
  seq: number;
  prev: string;
  sig: string;
}

/** By `opId`. */
export type Log = Record<string, SignedChange>;
/** The highest number of each author key. */
export type Heads = Record<string, number>;

/** The number and the hash of the last change that this install signed. */
export interface Chain {
  seq: number;
  head: string;
}

export interface Agreement {
  id: string;
  title: string;
  text: string;
  by: string;
  byName: string;
  at: string;
  /** `*` is everyone on the zone. */
  need: string[] | '*';
  version: number;
  hash: string;
  signs: Record<string, { at: string; name: string; opId: string }>;
  /** Empty while it is open. */
  lockedAt: string;
  history: { at: string; by: string; did: string }[];
  needList: string[];
  signedCount: number;
  needCount: number;
}

export function waitsOn({ lockedAt, needList, signs }: Agreement, address: string): boolean {
  return !lockedAt && needList.includes(address) && !signs[address];
}

export interface ChainCheck extends Author {
  name: string;
  count: number;
  missing: number;
  broken: number;
  forks: number;
  unsigned: number;
}

export interface LogCheck {
  ok: boolean;
  total: number;
  people: ChainCheck[];
  problems: string[];
  /** What was tampered with; a missing change is not among it. */
  bad: number;
}
