import { expose } from '#core/page/handlers.ts';
import { prospects } from './state.ts';

type Panels = Readonly<typeof prospects>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Panels {}
}
expose(prospects);

export {
  _epAttendAdd,
  _epAttendContacts,
  _epAttendFile,
  _epAttendFromReport,
  _epAttendList,
  _epAttendPickReport,
  _epAttendPost,
  _epAttendRemove,
} from './attending.ts';
export { afterProspects, drawProspects, prospectsHead, showsProspectsOf } from './card.ts';
export {
  _epListLink,
  _epListUnlink,
  _epProspectAdd,
  _epProspectAddAll,
  _epProspectAddNear,
  _epProspectClearAll,
  _epProspectEnrollAll,
  _epProspectMutate,
  _epProspectRemove,
  _epProspectResetInvites,
  _epProspectResetRemoved,
  _epProsRerender,
  _epWantedClearAll,
  _epWantedRemove,
  _epWantedResolve,
} from './change.ts';
export {
  _epListPick,
  _epNearRenderResults,
  _epProspectFile,
  _epProspectNearby,
  _epProspectSearch,
  _epProsRenderResults,
  _epProsRestorePanels,
} from './searches.ts';
