import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { readRegistered } from '../fields/registered.ts';
import * as handlers from './handlers.ts';

const screen: Loader<typeof import('./screen.ts')> = loader(() => import('./screen.ts'));
const ofScreen = [
  '_epdAllCards',
  '_epdRender',
  '_epdRenderCards',
  '_epdRenderCc',
  '_epdRenderCustom',
  '_epdSave',
  '_epdToggle',
  '_epdToggleCc',
  '_etAiDraft',
  '_etChooseIcon',
  '_etDelete',
  '_etEditType',
  '_etEnablePackPresets',
  '_etEnablePreset',
  '_etModalOpen',
  '_etPopulateCcCards',
  '_etRenderList',
  '_etSave',
  '_etShowKinds',
  '_etShowView',
  '_etSuggest',
  '_fmCustomAdd',
  '_fmCustomRemove',
  '_fmCustomSave',
  '_fmToggleDeleted',
  '_renderFmDeletedList',
  '_renderFmList',
  'fmAddField',
  'fmRemove',
  'fmRestore',
  'fmSave',
  'loadFieldManager',
  '_vpAuthorFill',
  '_vpExport',
  '_vpImportFile',
  '_vpTogglePick',
] as const;

type Own = typeof handlers;
type OfScreen = LaterOf<typeof screen, (typeof ofScreen)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, OfScreen {}
}
expose(handlers);
expose(later(screen, ofScreen));
panel({ key: 'entity-types', label: 'Entity types', icon: 'layers', open: async (place) => (await screen()).openTypes(place) });
settingsCard({
  tab: 'data',
  sub: 'entities',
  label: 'Record types and fields',
  also: 'industry packs columns custom objects remove add',
  icon: 'layers',
  open: async (place) => (await import('./settings-card.ts')).openTypeSettings(place),
});
// A window that is never idle reads them all the same.
requestIdleCallback(() => void readRegistered(), { timeout: 2000 });
