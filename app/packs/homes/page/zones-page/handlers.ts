export { _agentCopy, _agentLink } from './console.ts';
export { _reZevirDays, _reZevirFold, _reZonesNew } from './page.ts';
export {
  _reDupes,
  _reDupesApply,
  _reDupesCheck,
  _reDupesOpen,
  _reSiteAgentLabel,
  _reSiteAgentPicked,
  _reSiteLine,
  _reSitePullGo,
  _reSitePullOpen,
  _reSitePullWatch,
  _reSiteSourceAuto,
  _reSiteSourceRun,
  _reSiteSourceSet,
} from './sites.ts';
export { _reZevirClear, _reZevirClearAll, _reZevirRepublish, _reZevirUnpublish } from './zevirs.ts';
