export {
  _rsBootStatus,
  _rsDeletionNote,
  _rsEnabled,
  _rsHubFields,
  _rsIsHub,
  _rsIsPaired,
  _rsLockHubFields,
  _rsShareChipHtml,
  _rsShareChipsFill,
  _rsSharePop,
  _rsShareSave,
} from './chips.ts';
export { _rsFlagDo, _rsFlagSelected } from './flags.ts';
export { _rsOfferAct, _rsOffersLook, _rsOffersRender } from './offers.ts';
export { _rsFollowToggle, _tsAdoptContact, _tsCorpHubFill, _tsSubToggle, _tsTeamNotes } from './on-account.ts';
export {
  _rsBackupPolicySave,
  _rsCircleSave,
  _rsHubFieldsSave,
  _rsNow,
  _rsPanelRender,
  _rsResend,
  _rsSet,
  _rsSetAudience,
  _rsSetEnabled,
  _rsSetType,
  _rsShareDefaultSave,
  _rsTeamAll,
  _rsTeamEdit,
  _rsTeams,
  _rsTeamSave,
  _rsTeamSaveTicked,
  _syncAllNow,
} from './settings/panel.ts';
