/** What a rule's approval refers to, and how it reads against the records as they are now. */
import { phrase } from '#core/shared/phrase.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import type { Change } from './field-changes.ts';

export interface PendingView {
  /** What approving does; where that came from; what it rests on; and why to look twice, when there is a reason. */
  head: string;
  sub: string;
  why: string;
  warn: string;
  open: { type: string; id: string; label: string }[];
}
declare module '#ai/agents/shared/proposal.ts' {
  interface Approval {
    /** Worked out whenever the approvals are listed. */
    view?: PendingView;
    summary?: string;
  }
}

/** The payload of a pending merge. */
export interface PendingMerge {
  type: string;
  keepId: string;
  mergeIds: string[];
  /** The keeper's first. */
  names: string[];
  reason: string;
  key: string;
}

export function mergeOf({ payload = {}, entityType = '' }: Approval): PendingMerge {
  const list = (field: string): string[] => [payload[field] ?? []].flat().map(text);
  const [type, keepId = '', reason = '', key = ''] = ['type', 'keepId', 'reason', 'key'].map((field) => firstText(payload, field));
  // Those that were merged meanwhile in another way stand there as the keeper.
  const mergeIds = list('mergeIds').filter((id) => id && id !== keepId);
  return { type: type || entityType, keepId, mergeIds, names: list('names'), reason, key };
}

export type Refs =
  | { kind: 'merge'; type: string; keep: string; merge: string[] }
  | { kind: 'sweep'; changes: Change[] }
  | { kind: 'record'; type: string; id: string };

export function refsOf(row: Approval): Refs | undefined {
  const { status, kind, entityType = '', entityId, changes = [] } = row;
  if (status !== 'pending') return undefined;
  if (kind === 'field_sweep') return { kind: 'sweep', changes };
  const { type, keepId, mergeIds } = mergeOf(row);
  if (kind === 'merge') return { kind, type, keep: keepId, merge: mergeIds };
  return !kind && entityType && !entityType.includes(',') && entityId ? { kind: 'record', type: entityType, id: entityId } : undefined;
}

/** What tells two records of one name apart: a company's website, anybody else's address. */
export function identityOf(type: string, record: object): string {
  return type === 'company'
    ? websiteOf({ url: firstText(record, 'companyUrl', 'url', 'website', 'domain') })
    : firstText(record, 'email').toLowerCase();
}

export const isHardEvidence = (type: string, reason: string): boolean => reason.split(/, ?/).includes(type === 'company' ? 'url' : 'email');

/** A record in a few words. */
export function tellOf(type: string, record: object, now: number): string {
  const more = {
    company: [firstText(record, 'companyCity', 'city'), firstText(record, 'companyState', 'state')],
    contact: [firstText(record, 'company', 'companyName')],
    opportunity: [firstText(record, 'company', 'companyName')],
  }[type];
  return [identityOf(type, record), ...(more ?? []), phrase('added ', nearDay(firstText(record, 'createdAt'), new Date(now)))]
    .filter(Boolean)
    .join(', ');
}

/** `folded` are in the order of the row's `mergeIds`, null for one that is gone. */
export function mergeView(row: Approval, keeper: AnyRecord | null, folded: readonly (AnyRecord | null)[], now: number): PendingView {
  const { type, keepId, mergeIds, names, reason } = mergeOf(row);
  const nameAt = (record: AnyRecord | null, at: number): string => (record && displayName(type, record)) || names[at] || row.who || '';
  const told = (record: AnyRecord | null): string => phrase(' (', record && tellOf(type, record, now), ')');
  const quoted = folded.map((record, at) => `“${nameAt(record, at + 1)}”`);
  const [own, ...others] = [keeper, ...folded].map((record) => identityOf(type, record ?? {}));
  const differ = !isHardEvidence(type, reason) && own && others.some((other) => other && other !== own);
  const warning =
    type === 'company'
      ? 'Same name, different websites. Check they are one company before merging.'
      : 'Same name, different email addresses. Check they are one person before merging.';
  const duplicates = mergeIds.map((id, at) => ({
    type,
    id,
    label: mergeIds.length === 1 ? 'Open the duplicate' : `Open duplicate ${at + 1}`,
  }));
  return {
    head: `Merge ${quoted.join(', ')} into ${nameAt(keeper, 0)}`,
    sub: `matched on ${reason || '?'}${phrase(' · ', row.askedBecause)} · cannot be undone`,
    why: `Keeps ${nameAt(keeper, 0)}${told(keeper)} · folds in ${folded.map((record, at) => `${quoted[at]}${told(record)}`).join(', ')}`,
    warn: differ ? warning : '',
    open: [{ type, id: keepId, label: 'Open the one it keeps' }, ...duplicates.filter((_, at) => folded[at])],
  };
}
