export { _acceptModalGo, _roomAcceptFromModal, _roomCopyToOwn } from './accounts/accept.ts';
export { _nodeName, _otherKey, _roomContextHtml, _roomMenu } from './accounts/frame.ts';
export { _saRoomAccepted } from './accounts/groups.ts';
export {
  _loadShareInbox,
  _shareItemAccept,
  _shareItemClearAll,
  _shareItemDismiss,
  _wireInboxTabs,
  loadSharesInbox,
  sharedByChip,
} from './accounts/inbox.ts';
export {
  _saBackToList,
  _saOpenRoom,
  _saOpenRoomChat,
  _saRestoreRoom,
  _saSelect,
  _saStopConfirm,
  _saStopConfirmGo,
  _saStoppedNote,
  _zvE2eRepin,
  loadSharedAccounts,
  loadSharedOrg,
} from './accounts/list.ts';
export {
  _roomAddContacts,
  _roomAddContactsSave,
  _roomEditFields,
  _roomEditFieldsSave,
  _roomRecipAdd,
  _roomRecipRemove,
  _roomRecipSearch,
  _roomShareSettings,
  _roomShareSettingsSave,
} from './accounts/settings.ts';
export {
  _shareApplyTemplate,
  _shareInviteLoadOwnerTemplates,
  _shareModalAddInvite,
  _shareModalAddRecip,
  _shareModalBody,
  _shareModalClose,
  _shareModalCreate,
  _shareModalInclude,
  _shareModalLoadContacts,
  _shareModalPickCompany,
  _shareModalPreview,
  _shareModalRemoveRecip,
  _shareModalRender,
  _shareModalSearchCompanies,
  _shareModalSearchPeople,
  openShareAccountModal,
} from './send/account-window.ts';
export {
  _getRoomShareSettings,
  _maybeShare,
  _pushShare,
  _shareConfirm,
  _shareConfirmById,
  _shareConfirmGo,
  _shareEntityNote,
  _shareEntityOpp,
  _shareKindLabel,
  _shareNoteAccountId,
  _sharePickRoom,
  _shareRoomWho,
  _shareTargetRooms,
} from './send/item.ts';
export { closeShareModal, openShareModal, openShareModalBulk, submitShare } from './send/record-dialog.ts';
export { _clearSharedActivity, _fetchEntityRecord, _suOpenEntity, loadSharedFeed, openSharedActivities } from './signals/feed.ts';
export { _footerShareClick, _heroLogoClick, _heroLogoSignal, refreshShareStatus, refreshSharedUpdateCount } from './signals/light.ts';
export { _zvE2eWaitingToast } from './pieces.ts';
export { _shareResolveRooms } from './rooms-of.ts';
export { _roomAddNoteInline, _roomAddOpp } from './view/add.ts';
export { _roomLifecycleTypes, _roomLoadCardData } from './view/card-data.ts';
export { _roomEntityCtx } from './view/context.ts';
export { _roomMountFor, loadSharedRoom } from './view/load.ts';
export { _ROOM_ENTITY_CARDS, _roomSectionBody } from './view/section-body.ts';
