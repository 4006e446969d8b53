// What the open builder's own controls call by name.
export { _roomDefaultTitle } from '../shared/title.ts';
export * from './canvas.ts';
export {
  _rbDraftApply,
  _rbDraftBanner,
  _rbDraftBoot,
  _rbDraftClear,
  _rbDraftDiscard,
  _rbDraftPending,
  _rbDraftRestore,
  _rbDraftSaveNow,
  _rbDraftSnapshot,
  _rbDraftTouch,
} from './drafts.ts';
export * from './blocks/inside.ts';
export { _rbAutoToggle, _rbPick } from './editors.ts';
export { _roomBlocksPayload, _roomCollectBody, _roomLogoSync, _roomLogoUpload, _roomPwClear } from './form.ts';
export * from './invites.ts';
export { _roomBuilderBack, _roomBuilderToShares, _roomPublish, _roomUnpublish, _zvRbOneEditor, _zvRbOthers } from './open.ts';
export { _rbPeople, _rbPeopleCounts, _rbTeamAdd, _rbTeamSearch, _rbTeamSeen } from './people.ts';
export * from './preview.ts';
export { _rbFind, _rbOpenId, _roomBlocks, _roomState } from './state.ts';
export { _roomAiSuggest, _roomProductFill, _roomProductKeep } from './suggest.ts';
export { _roomTplApply, _roomTplDelete, _roomTplLoad, _roomTpls, _roomTplSave } from './templates.ts';
