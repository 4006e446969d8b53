import type { ToCome } from '#core/page/to-come.ts';

/** What sequences call of features that may be absent. */
interface Neighbours {
  openShareModal(type: string, id: string, label: string, payload: object): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
