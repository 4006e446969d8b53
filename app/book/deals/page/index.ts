import { settingsCard } from '#core/page/settings-cards.ts';
import { expose, later, type LaterOf, type Loader, loader } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

const rating: Loader<typeof import('./rating/dialog.ts')> = loader(() => import('./rating/dialog.ts'));
const ofRating = ['_dsfScope', '_oppDealClose', '_oppDealModal', '_oppDealPull', '_oppDealRender', '_oppDealSave'] as const;

const board: Loader<typeof import('./board/board.ts')> = loader(() => import('./board/board.ts'));
const ofBoard = [
  '_pipeDragEnd',
  '_pipeDragOver',
  '_pipeDragStart',
  '_pipeDrop',
  '_pipeMenu',
  '_pipePopulateOwners',
  '_pipeQuotaLoad',
  '_pipeStageToggle',
  'loadPipeline',
  'pipelineOpenOpp',
  'renderPipeline',
] as const;

type Board = LaterOf<typeof board, (typeof ofBoard)[number]>;
type Rating = LaterOf<typeof rating, (typeof ofRating)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Rating, Board {}
}
expose({ ...later(rating, ofRating), ...later(board, ofBoard) });

panel({
  key: 'pipeline',
  label: 'Pipeline',
  also: 'forecast revenue target my numbers my sales this month this quarter this year',
  icon: 'columns',
  tables: ['opportunity'],
  open: async (place) => (await board()).openBoard(place),
});
settingsCard({
  tab: 'me',
  label: 'Quota and commission',
  icon: 'flag',
  open: async (place) => (await import('./quota-card.ts')).openQuota(place),
});
