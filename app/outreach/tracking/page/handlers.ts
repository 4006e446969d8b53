export {
  _trackGroupHtml,
  _trackListRender,
  _trackRowHtml,
  _trackSync,
  _trkMoreFlat,
  _trkMoreGroups,
  _trkPaint,
  _trkState,
  _trkToggle,
} from './list.ts';
export { _emDot, _trackAgo, _trackBadgeHtml, _trackCountPills } from './marks.ts';
