import type { ToCome } from '#core/page/to-come.ts';

interface Neighbours {
  /** Offers to log the meetings of an account that are only known from notes, calls and documents. */
  _zvMeetBackfillOpen(companyId: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
