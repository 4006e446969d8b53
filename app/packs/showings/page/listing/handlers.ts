export { _lsAccessSave, _lsAct, _lsAgentOf, _lsBookSave, _lsCardHtml, _lsForm, _lsManageAgent, _lsType } from './showings.ts';
