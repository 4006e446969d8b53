import type { ToCome } from '#core/page/to-come.ts';

/** What the brief's card calls of what writes briefs. Each may be absent: the step is left out then. */
interface Neighbours {
  _briefRefresh(recordId: string, rebuild: boolean): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
