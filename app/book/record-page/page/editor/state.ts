import { cardKey, type Cell, isPages, type LayoutEntry } from '../../shared/layout.ts';

export interface EditorState {
  type: string;
  /** The working copy. */
  layout: LayoutEntry[];
  scope: string | undefined;
  activePage: string;
  /** A change still waits to be stored, or could not be. */
  unsaved?: boolean;
  /** The card that was added last. */
  added?: LayoutEntry;
  onDone?: (() => unknown) | undefined;
}

/** The layout that is being edited; one at a time. */
export let _layoutMgrState: EditorState | null = null;
/** The card that is being dragged. */
export let _lmDragKey: string | null = null;
/** Where on its tile it was taken. */
export let taken: Readonly<Cell> = { x: 0, y: 0 };

export function setEditor(state: EditorState | null): void {
  _layoutMgrState = state;
}

export function setDragged(key: string | null, at: Readonly<Cell> = { x: 0, y: 0 }): void {
  _lmDragKey = key;
  taken = at;
}

export function _lmIdxByKey(key: string): number {
  return _layoutMgrState?.layout.findIndex((entry) => !isPages(entry) && cardKey(entry) === key) ?? -1;
}

export function entryOf(key: string): LayoutEntry | undefined {
  return _layoutMgrState?.layout[_lmIdxByKey(key)];
}
