export { _qvlAct, _qvlBulk, _qvlPolicy, _qvlRunNow, _qvlSaveSettings, _qvlSettings, _qvlToggle } from './acts.ts';
export { _qvlItemHtml } from './proposal-card.ts';
export { _qvlOpen, _qvlTab, _qvlWaitingInto } from './screen.ts';
export { agentsAgo } from './words.ts';
