import type { ToCome } from '#core/page/to-come.ts';

/** The report on a home, as a PDF in a mail. */
interface Neighbours {
  /** Makes the report and, for `email`, opens a mail with it; `to` is its recipient. */
  _lrBuild(type: string, id: string, how: 'email', pressed?: HTMLButtonElement, to?: string): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
