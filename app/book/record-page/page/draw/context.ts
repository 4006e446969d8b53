import type { CardContext } from '#core/page/sections.ts';
import type { PageState } from '../page-state.ts';

/** What every card of one drawing is given; the loaders' keys are added to it. */
export function makeContext({ type, id, record }: Pick<PageState, 'type' | 'id' | 'record'>): CardContext {
  return { mode: 'entity', type, scope: type, id, record, docs: [], _primary: true, _idp: '' };
}

/** The context of a card on one page of the record. */
export function _edCardCtx(context: CardContext, pageId: string): CardContext {
  return { ...context, _edPageId: pageId };
}

/** Whether a card is drawn on a page where it only shows as well: there it offers nothing to press. */
export function _isMirror(context: Partial<CardContext>): boolean {
  return context._primary === false;
}
