import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { FileGroup, GroupHead } from '../shared/files.ts';

/** What the documents call of features that may be absent: what leads there is left out then. */
interface Neighbours {
  /** The tiles at the head of the Files page, and of one group. */
  _zvFilesStrip(groups: { byCo: { [key: string]: GroupHead }; accounts: string[]; archived: string[] }): Html | '';
  _zvFilesStripDrill(group: FileGroup): Html | '';
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
