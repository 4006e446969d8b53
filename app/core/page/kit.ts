/** The pieces that every screen is made of; `?kit` in the app's address shows each in all its states. */
export * from './kit/button.ts';
export * from './kit/card.ts';
export * from './kit/dialog.ts';
export * from './kit/field.ts';
export * from './kit/float.ts';
export * from './kit/marks.ts';
export * from './kit/menu.ts';
export * from './kit/movers.ts';
export * from './kit/portrait.ts';
export * from './kit/rows.ts';
export * from './kit/tabs.ts';
export * from './kit/waiting.ts';
export { icon, isIcon, type IconKey } from './icons/icon.ts';
export { openList, type ListOptions } from './kit/list.ts';
export { openTable, widthName, type Column, type TableOptions, type TableView } from './kit/table.ts';
export type { RowsView } from './kit/rows-view.ts';
export { rowsOf, type Rows } from './kit/selection.ts';
