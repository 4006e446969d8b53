import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { Entry } from './entries.ts';

/** What the calendar calls of the meetings on Google. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The entries without Google's copies of meetings made here. */
  _zvCalMerge(entries: Entry[]): Entry[];
  _zvCalDetailHtml(entry: Entry): Html | '';
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
