import type { AnyRecord } from '#core/shared/records.ts';
import type { EmailCandidate } from './contact.ts';
import { isInactive, isOutOfReach, isOutOfReachAt } from './contact-status.ts';

/** What a record says of the address in use, and what it says of the account where the person works. */
const ofAddress = ['email', 'emailIsGuess', 'emailGuessed', 'status', 'leftCompanyAt', 'lastBounceAt'];
const ofAccount = ['companyId', 'company', 'partnerId', 'partnerName'];

/**
 * Two records of one person before they are merged. Whoever went from one account to another is reached at the new one,
 * whichever record stays: where the keeper's address is dead the two exchange theirs, and a dead one says nothing of another.
 */
export function asReached(keeper: AnyRecord, merged: AnyRecord): [keeper: AnyRecord, merged: AnyRecord] {
  if (isOutOfReach(keeper) === isOutOfReach(merged)) return [keeper, merged];
  const [dead, other] = isOutOfReach(merged) ? [merged, keeper] : [keeper, merged];
  if (isOutOfReachAt(dead, other.email)) return [keeper, merged];
  const silent = { status: '', leftCompanyAt: '', lastBounceAt: '' };
  const cameBack = isInactive(dead) || !dead.email ? [] : [{ address: dead.email, deliverable: 'bounced' }];
  const emailCandidates = [...((merged['emailCandidates'] as EmailCandidate[] | undefined) ?? []), ...cameBack];
  if (dead === merged) return [keeper, { ...merged, ...silent, emailCandidates }];
  const moved = [...ofAddress, ...(isInactive(keeper) && (merged.companyId || merged['partnerId']) ? ofAccount : [])];
  const taken = (from: AnyRecord): object => Object.fromEntries(moved.map((field) => [field, from[field] ?? '']));
  return [
    { ...keeper, ...taken(merged) },
    { ...merged, ...taken(keeper), ...silent, emailCandidates },
  ];
}
