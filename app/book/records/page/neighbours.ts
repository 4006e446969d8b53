import type { ToCome } from '#core/page/to-come.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** What the lists call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** Opens a zone on a page of its own; tells whether it did. */
  _zaOpenList(record: AnyRecord): boolean;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
