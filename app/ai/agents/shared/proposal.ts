import type { BaseRecord } from '#core/shared/records.ts';

/** A row of the one table of things that wait for a yes. The automation rules write it too, with fields of their own. */
export interface Approval extends BaseRecord {
  /** Begins with `qvl.` for an agent's proposal; `merge`, `field_sweep` or none for a rule's. */
  kind?: string;
  ruleId?: string;
  ruleName?: string;
  event?: string;
  entityType?: string;
  entityId?: string;
  who?: string;
  stamp?: string;
  askedBecause?: string;
  payload?: { [key: string]: unknown };
  /** Of a field sweep. */
  count?: number;
  changes?: { et: string; id: string; field: string; name?: string; from?: unknown; to?: unknown }[];
  at?: string;
  /** A declined proposal is `skipped`, a declined approval of a rule `dismissed`. All but `pending` are final. */
  status?: 'pending' | 'noted' | 'superseded' | 'expired' | 'ran' | 'failed' | 'skipped' | 'dismissed';
  resolvedAt?: string;
}

export interface Recipient {
  email: string;
  /** Empty for somebody who is not on file. */
  contactId: string;
  name: string;
  firstName: string;
}

export interface TaskToAdd {
  subject: string;
  /** `YYYY-MM-DD`. */
  date?: string;
}

export type Arm = Record<'key' | 'subject' | 'name', string> & Record<'n' | 'openRate' | 'clickRate' | 'replyRate', number>;
export interface FoundCompany extends Partial<Record<'domain' | 'industry' | 'city' | 'state' | 'why' | 'existingId', string>> {
  name: string;
  employees?: number | null;
}
/** The part of a template that is tuned. */
export interface Copy {
  subject: string;
  opening: string;
}

/** What the card shows before the approval. */
export type Preview = { tasks?: TaskToAdd[]; [more: string]: unknown } & (
  | { kind: 'email'; to: string; subject: string; body: string }
  | { kind: 'field'; field: string; before: unknown; after: unknown }
  | { kind: 'text' | 'tasks'; text: string }
  | { kind: 'abcall'; seq: string; step: number; metric: string; winner: string; verdict: string; startedAt: string; arms: Arm[] }
  | { kind: 'companies'; companies: FoundCompany[] }
  | { kind: 'tune'; test: boolean; rewrites: { stepNum?: number | undefined; before: Copy; after: Copy }[] }
);

/** What is carried out on approval; `type` names who does it. */
export interface ProposedAction {
  type: string;
  /** The mail that goes with it, a row of `email_send`. */
  draftId?: string;
  /** The mail has left by another way: only the rest remains to be done. */
  alreadySent?: boolean;
  tasks?: TaskToAdd[];
  tasksDone?: boolean;
  [field: string]: unknown;
}

/** What came of an action. */
export interface Outcome {
  ok: true;
  /** One sentence. */
  note: string;
  /** How many things were done; one when absent. */
  count?: number;
  /** Nothing was done, and the draft waits for the composer; the note says why. */
  handoff?: boolean;
  /** The app could send it, and the user must look at it first. */
  review?: boolean;
  draftId?: string;
  [field: string]: unknown;
}

/** Approved by a person, run by a standing rule, sent from the composer, or handed to the user's mail app. */
export type How = 'approved' | 'auto' | 'edited' | 'eml';

/** What a proposer wants done. */
export interface Wish {
  kind: string;
  /** The job or feature that proposes. */
  job?: string;
  entityType?: string;
  entityId?: string;
  who?: string;
  /** One line: what approving does. */
  title: string;
  why?: readonly string[];
  preview?: Preview | null;
  action?: ProposedAction | null;
  payload?: { [key: string]: unknown };
  /** The proposer's key for the finding: one that was seen before is not proposed again. */
  stamp?: string;
  /** It takes the place of one that waits and would do the same, where otherwise it would not be stored. */
  replaces?: boolean;
  /** A note in place of a question: it only makes its stamp seen, as for a mail that was read and held nothing. */
  status?: 'noted';
}

export interface Proposal extends Approval {
  kind: string;
  entityType: string;
  entityId: string;
  who: string;
  title: string;
  why: string[];
  preview: Preview | null;
  action: ProposedAction | null;
  stamp: string;
  /** The run that made it; empty for none. */
  qvlId: string;
  /** Made while the agents were off. */
  dry: boolean;
  at: string;
  supersededBy?: string;
  expiredReason?: string;
  /** Set while it is being carried out, so that nobody does it a second time. */
  claimedAt?: string;
  how?: How | '';
  result?: Outcome | null;
  error?: string;
  /** It was brought back, once, because its mail never went. */
  reopenedUnsent?: boolean;
  tasksDone?: boolean;
}

/** A proposal that was carried out, and roughly the time that it saved. */
export interface WorkDone extends BaseRecord {
  at: string;
  kind: string;
  label: string;
  entityType: string;
  entityId: string;
  who: string;
  title: string;
  minutes: number;
  how: How;
  qvlId: string;
  proposalId: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    automation_pending: Approval;
    work_done: WorkDone;
  }
}

export const EXPIRE_DAYS = 7;

export function isProposal(row: Approval | null): row is Proposal {
  return row?.ruleId === 'qvl' || row?.kind?.startsWith('qvl.') === true;
}

/**
 * The same for two proposals of which the newer makes the older needless: one kind, one record and the same deed. A newer
 * mail to the same people is the same deed, as is a newer value for the same field; a payload's `topic` keeps two mails apart.
 */
export function deedOf({ kind, entityType = '', entityId = '', preview, action, payload }: Omit<Wish, 'title' | 'status'>): string {
  const deed = preview?.kind === 'email' ? preview.to.toLowerCase() : preview?.kind === 'field' ? preview.field : action;
  return JSON.stringify([kind, entityType, entityId, deed ?? null, payload?.['topic']]);
}
