import type { ToCome } from '#core/page/to-come.ts';

/** What the cards of deals call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** The markup and the name of the deal report on screen. */
  _zvOppReportHtml: string;
  _zvOppReportName: string;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
