import { asksBeforeLeaving } from '#core/page/leaving.ts';
import type { AreaFields, OfferedPhoto } from '../shared/area-page.ts';

/** By area: the sections as they stood before the last draft. */
export const _arvDraftUndo: Map<string, AreaFields> = new Map();
/** By area: the sections that are not saved. They wait there while the user is elsewhere. */
export const unsaved: Map<string, AreaFields> = new Map();
asksBeforeLeaving(() => unsaved.size > 0);
/** The areas whose preview stands open. */
export const previewed: Set<string> = new Set();
/** By area: the pictures that the card offers, and the keys of those that are picked. */
export const _arvPhList: Map<string, readonly OfferedPhoto[]> = new Map();
export const _arvPhPicks: Map<string, Set<string>> = new Map();
