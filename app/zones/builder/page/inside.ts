// What the open builder's own controls call by name.
export { _roomDefaultTitle } from '../shared/title.ts';
export { _rbAskedSend, _rbAskedType } from './asked.ts';
export * from './canvas.ts';
export {
  _rbDraftApply,
  _rbDraftBanner,
  _rbDraftBoot,
  _rbDraftClear,
  _rbDraftDiscard,
  _rbDraftDrop,
  _rbDraftPending,
  _rbDraftRestore,
  _rbDraftSaveNow,
  _rbDraftSnapshot,
  _rbDraftTouch,
} from './drafts.ts';
export * from './ask/highlights.ts';
export { _zvZoneAskCase, _zvZoneAskRow, _zvZoneAskSet } from './ask/row.ts';
export {
  _zvZoneAskDocs,
  _zvZoneAskDocsCount,
  _zvZoneAskDocsFilter,
  _zvZoneAskDocsFold,
  _zvZoneAskDocsMove,
  _zvZoneAskDocsSave,
  _zvZoneAskDocsTick,
  _zvZoneAskDocsTickG,
} from './ask/shelf.ts';
export * from './blocks/inside.ts';
export { _rbAutoToggle, _rbPick } from './editors.ts';
export { _zvZLClose, _zvZLRun } from './launch/dock.ts';
export { _zvZLBegin, _zvZLBuilder, _zvZLFrom, _zvZLKey, _zvZLPick, _zvZLSearch, _zvZLSwitch, _zvZLTick } from './launch/walk.ts';
export { _roomBlocksPayload, _roomCollectBody, _roomLogoSync, _roomLogoUpload, _roomPwClear } from './form.ts';
export * from './invites.ts';
export { _roomBuilderBack, _roomBuilderToShares, _roomPublish, _roomUnpublish, _zvRbOneEditor, _zvRbOthers } from './open.ts';
export { _rbPeople, _rbPeopleCounts, _rbTeamAdd, _rbTeamKey, _rbTeamSearch, _rbTeamSeen } from './people.ts';
export * from './preview.ts';
export { _rbFind, _rbOpenId, _roomBlocks, _roomState } from './state.ts';
export { _roomAiSuggest, _roomProductFill, _roomProductKeep } from './suggest.ts';
export { _roomTplApply, _roomTplDelete, _roomTplLoad, _roomTpls, _roomTplSave } from './templates.ts';
