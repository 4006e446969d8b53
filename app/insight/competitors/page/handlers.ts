export { _crMenu, _crResearchBtn } from './research/menu.ts';
export { _CFD, _cfdLink, _cfdPaint, _cfdPick, _crFindDeals } from './research/past-deals.ts';
