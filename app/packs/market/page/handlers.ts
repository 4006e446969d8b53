export { _mktNavEnsure, _mktOn } from './nav.ts';
export { _mktTab } from './tabs.ts';
