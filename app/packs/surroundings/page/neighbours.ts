import type { ToCome } from '#core/page/to-come.ts';

interface Neighbours {
  /** Builds the report on a listing as PDF, files it on the record and attaches it to a new mail. */
  _lrBuild(type: string, id: string, way: 'email', pressed: HTMLElement): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
