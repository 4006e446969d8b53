import { Call } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';

/** What the lists and bars call of features that may be absent: the control is left out then. */
export interface Neighbours {
  _evtListToggle(event: Event): unknown;
  _inboxQaTable(hash: string): unknown;
  _zvInbAToFileReload(): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;

/** The call of a neighbour from a button; nothing while it is absent. */
export function callNeighbour(name: keyof Neighbours, argument: '' | 'event' = ''): Call | undefined {
  return neighbours[name] ? new Call(`${name}(${argument})`) : undefined;
}
