export { _acceptModalGo, _roomAcceptFromModal, _roomCopyToOwn } from './accounts/accept.ts';
export { _nodeName, _otherKey, _roomContextHtml, _roomMenu } from './accounts/frame.ts';
export { _saRoomAccepted } from './accounts/groups.ts';
export {
  _loadShareInbox,
  _saDecline,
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
  _roomItemRemove,
  _roomItems,
  _roomPeople,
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
  _shareCorrected,
  _shareEntityNote,
  _shareEntityOpp,
  _shareKindLabel,
  _shareNoteAccountId,
  _sharePickRoom,
  _shareRoomWho,
  _shareTargetRooms,
} from './send/item.ts';
export { _shareTakeBack, closeShareModal, openShareModal, openShareModalBulk, submitShare } from './send/record-dialog.ts';
export { _clearSharedActivity, _fetchEntityRecord, _suOpenEntity, loadSharedFeed, openSharedActivities } from './signals/feed.ts';
export { _footerShareClick, _heroLogoClick, _heroLogoSignal, refreshShareStatus, refreshSharedUpdateCount } from './signals/light.ts';
export { _zvE2eWaitingToast, tellUndelivered } from './pieces.ts';
export { _shareResolveRooms } from './rooms-of.ts';
export { _roomLifecycleTypes, _roomLoadCardData } from './view/card-data.ts';
export { _roomEntityCtx } from './view/context.ts';
export { _roomMountFor, _saOpenPending, loadSharedRoom } from './view/load.ts';
export { _ROOM_ENTITY_CARDS, _roomSectionBody } from './view/section-body.ts';
export {
  _roomAcceptToEnroll,
  _roomAiInsights,
  _roomComposeTo,
  _roomEditAccount,
  _roomEditAccountGo,
  _roomEnrollSeq,
  _roomLastInsight,
  _roomOpenSharedContact,
  _roomRunLighthouse,
  _roomSaveInsightGo,
  _stripHtml,
} from './view/account.ts';
export {
  _oppAddRoomCtx,
  _roomAddActivity,
  _roomAddLightOpp,
  _roomAddNote,
  _roomAddNoteGo,
  _roomAddNoteInline,
  _roomAddOpp,
  _roomAddOppGo,
  _roomRemoveDoc,
  _roomShareCardPiece,
  _roomShareCardPieceGo,
  _roomUploadDoc,
} from './view/add.ts';
export {
  _roomChatExample,
  _roomChatExamples,
  _roomChatMessagesHtml,
  _roomChatOpen,
  _roomChatRender,
  _roomChatSaveNote,
  _roomChatSend,
  _roomChatSetWeb,
  _roomChatState,
  _roomChatWeb,
  _roomEnterSends,
} from './view/ai-chat.ts';
export { _chatBadgeRefresh, _chatBadgeRooms, _chatBadgeStart } from './view/chat-badge.ts';
export { _rcBind, _rcFlash, _rcInit, _rcLoad, _rcOpen, _rcPick, _rcRenderMsgs, _rcSend, _rcCardHtml } from './view/chat-card.ts';
export { _ROOM_HIDDEN_CARDS, _zvRoomCan, _zvRoomDrawable, _zvRoomFollowing, _zvRoomOnePage } from './view/follow.ts';
export { _ensureMyIdentity, _myIdentity, _roomDirectionBadge, _roomIsMine, _siteBeacon, _siteBeaconMade } from './view/identity.ts';
export { _roomCloseMini, _roomMiniModal } from './view/mini-modal.ts';
export {
  _portalNew,
  _portalPreview,
  _portalRender,
  _ptlCard,
  _roomMatLink,
  _roomMatOpen,
  _roomMatRemove,
  _roomMatUpload,
  _roomPortalSend,
  _roomPortalToolsHtml,
  _roomSolutionCardHtml,
} from './view/portal.ts';
export { _roomFetch, _roomFreshId, _roomGatedPush, _roomPush, _roomShareGate } from './view/push.ts';
export {
  _teamChatHtml,
  _teamChatLoad,
  _teamChatRender,
  _teamChatSend,
  _teamChatSetNewPill,
  _teamChatStart,
  _teamChatTime,
  _teamChatToEnd,
  _teamChatTyped,
} from './view/team-chat.ts';
export { _roomAddMenu } from './view/tools.ts';
export { _roomCollabLabel, _roomEmailSubst } from '../shared/room-words.ts';
