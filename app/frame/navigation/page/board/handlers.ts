export { _nmCardMenu } from './card-menu.ts';
export { _nmSecHdr, _nmZone, renderNavManager } from './board.ts';
export {
  _BAR_ORDER,
  _nmBarSel,
  _nmCard,
  _nmIconCtl,
  _nmPickIcon,
  _nmRename,
  _nmRowBase,
  _nmSetBar,
  _nmSetIcon,
  _PLACE_NAMES,
} from './card.ts';
export { _nmChanged, _nmDragIdx, _nmDragSec, _nmMode, _nmMoveTo, _nmSetMode, _showIn } from './state.ts';
export { NAV_PINNED } from '../../shared/board.ts';
