import { comparable } from '#book/records/shared/comparable.ts';
import { hasStatus, type ScheduledEmail } from './scheduled-email.ts';

export interface InviteeStats {
  sent: number;
  pending: number;
  firstSentAt: string;
  cancelled?: number;
  bounced?: true;
  left?: true;
}
export interface InviteStats {
  byC: { [contactId: string]: InviteeStats };
  repliedSet: { [contactId: string]: 1 };
  contacts: number;
  sent: number;
  pending: number;
  replied: number;
}

function statsOf(rows: readonly ScheduledEmail[]): InviteeStats {
  const sent = rows.filter(({ status }) => status === 'sent');
  const reasons = rows.filter(({ status }) => status === 'cancelled').map(({ cancelReason }) => cancelReason);
  return {
    sent: sent.length,
    pending: rows.filter((row) => hasStatus(row, ['pending', 'paused', 'processing', 'handed'])).length,
    firstSentAt: sent.flatMap(({ sentAt, updatedAt }) => sentAt || updatedAt || []).toSorted()[0] ?? '',
    ...(reasons.length > 0 && { cancelled: reasons.length }),
    ...(reasons.includes('bounced') && { bounced: true as const }),
    ...(reasons.includes('left company') && { left: true as const }),
  };
}

/** What an event's invite sequence sent to whom. A reply needs a send to answer: mail from before the first one's day is none. */
export function _evSeqStats(
  rows: readonly ScheduledEmail[],
  seqId: string,
  ctById: { readonly [id: string]: { email?: string } | undefined },
  inboundByAddr: { readonly [address: string]: string | undefined },
): InviteStats {
  const counted = rows.filter(
    ({ sequenceId, invHidden, contactId }) => seqId && String(sequenceId) === String(seqId) && !invHidden && contactId,
  );
  const people = [...Map.groupBy(counted, ({ contactId = '' }) => contactId)].map(([id, theirs]) => [id, statsOf(theirs)] as const);
  const replied = people.filter(([id, { firstSentAt }]) => {
    const wroteAt = inboundByAddr[comparable(ctById[id]?.email)];
    return firstSentAt && wroteAt && wroteAt.slice(0, 10) >= firstSentAt.slice(0, 10);
  });
  const total = (field: 'sent' | 'pending'): number => people.reduce((sum, [, stats]) => sum + stats[field], 0);
  return {
    byC: Object.fromEntries(people),
    repliedSet: Object.fromEntries(replied.map(([id]) => [id, 1])),
    contacts: people.length,
    sent: total('sent'),
    pending: total('pending'),
    replied: replied.length,
  };
}
