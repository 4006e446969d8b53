import type { TableView } from '#core/page/kit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { GridColumn } from './columns.ts';

/** A grid as it stands in the page. */
export interface GridView {
  container: HTMLElement;
  /** The sheet within the container. */
  place: HTMLElement;
  table: TableView<AnyRecord>;
  columns: GridColumn[];
  /** Tells whether the headings can stay when the grid is drawn again. */
  layout: string;
  /** The place of the column that the keyboard is in. */
  at: number;
  /** The set of ticked ids that the table was opened with. */
  ticked: Set<string>;
  /** By what the user has narrowed and sorted the rows that it shows. */
  chosenBy: string;
}

const views = new Map<string, GridView>();

/** The drawn grid of a type, as long as it stands in the page. */
export function viewOf(type: string): GridView | undefined {
  const view = views.get(type);
  if (view && !view.place.isConnected) views.delete(type);
  return views.get(type);
}

export function keepView(type: string, view: GridView): void {
  views.set(type, view);
}
