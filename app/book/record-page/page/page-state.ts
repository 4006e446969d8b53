import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Signals } from '../shared/layout-routes.ts';
import type { LayoutEntry } from '../shared/layout.ts';

/** The record page that is open in this window. */
export interface PageState {
  type: string;
  id: string;
  /** As drawn. A card may set a field here, just before a redraw that is to show it. */
  record: AnyRecord;
  /** `room` while a shared view is open, which is drawn by its own feature. */
  scope?: string;
  roomId?: string;
  /** None for the preview that stands over the app. */
  mountEl?: HTMLElement | undefined;
  /** The copy that edits change and that is saved whole. */
  layout?: LayoutEntry[] | undefined;
  /** What the server says beside the record; undefined until it has answered. */
  signals?: Signals | null;
  /** The tables that were written while a shared view stood before this record. */
  missed?: Set<string>;
}

interface Shared {
  _entityDetailState: PageState | null;
  /** The record's own page behind a shared view that took its place. */
  _edOwnedReturn: PageState | null;
  /** Arrange mode. */
  _edInlineEdit: boolean;
  /** Set just before a redraw of the page that is open, which keeps its tab and scroll. */
  _edInternalRerender: boolean;
  /** The same for a shared view. */
  _roomEdRerender: boolean;
  /** A save of the layout that waits. */
  _edLayoutSaveTimer: number | undefined;
  /** Cards got their first cells while the page was drawn. */
  _edLayoutDirty: boolean;
  /** The sections that had nothing to show. */
  _edEmptyCards: Record<string, boolean>;
  _edPageLabels: Record<string, string>;
  /** A page is being drawn in lanes, where cards follow one another and take no cell. */
  _zvFlowRender: boolean;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Shared {}
}
Object.assign(window, {
  _entityDetailState: null,
  _edOwnedReturn: null,
  _edInlineEdit: false,
  _edInternalRerender: false,
  _roomEdRerender: false,
  _edLayoutSaveTimer: undefined,
  _edLayoutDirty: false,
  _edEmptyCards: {},
  _edPageLabels: {},
  _zvFlowRender: false,
} satisfies Shared);

/** The record whose page is open, also while a view of it that is shared shows there. */
export const openRecord = (): PageState | null => on._edOwnedReturn ?? on._entityDetailState;
