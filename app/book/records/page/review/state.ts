import type { AnyRecord } from '#core/shared/records.ts';
import type { Duplicate } from '../../shared/review-routes.ts';

/** A record that an AI proposed: it is stored already, and waits for a person's word. */
export interface Staged {
  entityType: string;
  entityId: string;
  record: Partial<AnyRecord>;
  duplicates?: Partial<Duplicate>[];
}

/** The record under review. */
export let _ccmState: Staged | null = null;
/** Those that wait for their turn; whoever stages records adds them here. */
export const _ccmQueue: Staged[] = [];
/** The last records that were saved or discarded, the latest at the end. */
export const _ccmDone: string[] = [];
const remembered = 50;

export function review(staged: Staged | null): void {
  _ccmState = staged;
}

/** Ends the review of a record that was decided on; false when that was done already, as by the first of two presses. */
export function decided({ entityId }: Staged): boolean {
  if (_ccmDone.includes(entityId)) return false;
  _ccmState = null;
  _ccmDone.push(entityId);
  _ccmDone.splice(0, _ccmDone.length - remembered);
  return true;
}

/** Takes the next record that waits, in the order they were staged; those that were decided on elsewhere are passed over. */
export function _ccmQueueNext(): Staged | undefined {
  const next = _ccmQueue.shift();
  return next && _ccmDone.includes(next.entityId) ? _ccmQueueNext() : next;
}
