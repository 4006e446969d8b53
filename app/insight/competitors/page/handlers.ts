export { _crMenu, _crResearchBtn } from './research/menu.ts';
export { _CFD, _cfdLink, _cfdPaint, _cfdPick, _crFindDeals } from './research/past-deals.ts';
export { _bcHtml, _bcLink, _bcLinkOpen, _bcSec, _bcUnlink } from './battle-cards.ts';
export { _omAdd, _omDeal, _omMenu, _omResearch } from './org-map/actions.ts';
