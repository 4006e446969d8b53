import { expose } from '#core/page/handlers.ts';
import { search } from './state.ts';
import './members.css';

type Search = Readonly<typeof search>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Search {}
}
expose(search);

export { _lmAdd, _lmAddNear, _lmFile } from './add.ts';
export { drawMembers, membersHead, searchByEnter } from './card.ts';
export { _lmClearAll, _lmMutate, _lmRemove, _lmRerender, _lmWantedClearAll, _lmWantedDrop, _lmWantedResolve } from './change.ts';
export { _lmEmail } from './email.ts';
export { _lmNearby, _lmRenderNear, _lmRenderSearch, _lmRestorePanels, _lmSearch, _lmWantedFind } from './searches.ts';

/** Notes the list whose page shows the card; who was added to another one can still be added here. */
export function showMembersOf(recId: string): void {
  if (search._lmState?.recId === recId) return;
  search._lmState = { recId, wanted: '' };
  Object.assign(search, { _lmProsRs: null, _lmNearRs: null });
  search._lmAdded.clear();
}
