import { expose, later, type LaterOf } from '#core/page/handlers.ts';
import { membersCode } from './members/section.ts';
import { rulesCode } from './rules/section.ts';

const ofMembers = [
  '_lmAdd',
  '_lmAddNear',
  '_lmClearAll',
  '_lmEmail',
  '_lmFile',
  '_lmMutate',
  '_lmNearby',
  '_lmRemove',
  '_lmRenderNear',
  '_lmRenderSearch',
  '_lmRerender',
  '_lmRestorePanels',
  '_lmSearch',
  '_lmWantedClearAll',
  '_lmWantedDrop',
  '_lmWantedFind',
  '_lmWantedResolve',
] as const;
const ofRules = [
  '_lrAddRow',
  '_lrCollect',
  '_lrCopyImportLog',
  '_lrDropRow',
  '_lrEnsureFields',
  '_lrExport',
  '_lrExportFile',
  '_lrExportMenu',
  '_lrImportFile',
  '_lrImportReport',
  '_lrRender',
  '_lrSave',
  '_lrSetMatch',
  '_lrSetOperator',
  '_lrSetType',
  '_lrSync',
] as const;

type Members = LaterOf<typeof membersCode, (typeof ofMembers)[number]>;
type Rules = LaterOf<typeof rulesCode, (typeof ofRules)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Members, Rules {}
}
expose(later(membersCode, ofMembers));
expose(later(rulesCode, ofRules));
