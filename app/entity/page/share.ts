import { neighbours } from './neighbours.ts';

/** Offers the open record to a colleague. */
export function _edShare(): void {
  neighbours.openShareAccountModal?.();
}
