export { zvEventBlocks } from './blocks/blocks.ts';
export { _ceEventFieldList, _evFieldKeysOf, _evTimeCompose, _evTimeParse } from '#day/calendar/shared/event-time.ts';
export { _leadsPull } from './pull-leads.ts';
export { _epType } from './card/draft.ts';
export { _epExtrasPatch, _epFormatPick, _epIsOnline, _epJoinTyped, _epPreviewExtras } from './card/online.ts';
export { _epRegs, _epRoom } from './card/open-page.ts';
export { _epDesign, _epPageMenu } from './card/page-card.ts';
export {
  _epAlsoPick,
  _epPartnerAdd,
  _epPartnerHits,
  _epPartnerNew,
  _epPartnerSearch,
  _epPartnersLoad,
  _epPartnersNow,
  _epPartnerUnlink,
} from './card/partners.ts';
export { _evAlDownload, _evAlForm, _evAlSend, _evAlState } from './attendees/list.ts';
export { _epAttAdd, _epAttRs, _epAttSearch, _epAttUnlink, _epLinkCredit } from './card/people.ts';
export {
  _epCopyRegLink,
  _epLinkName,
  _epPageDelete,
  _epPageUnpublish,
  _epPublish,
  _epPull,
  _epSave,
  _epTellGuests,
  _epViewsReset,
  _eventRoomCopy,
  _eventRoomDelete,
  _eventRoomPull,
  _eventRoomUnpublish,
} from './card/publishing.ts';
export { _epCancelReg } from './card/registered.ts';
export { _epPromote, _evWlAdd, _evWlBlock, _evWlForm, _evWlShow, _evWlHead, _evWlSeats, _evWlTyped } from './card/waiting-list.ts';
export { _edtEventHeaderBtns, _evRecapLoad, _evRecapLog, _evRecapOpen, _evRecapSend } from './evening/recap.ts';
export {
  _epAttendMark,
  _epCheckinInvite,
  _epCostForm,
  _epCostSave,
  _epFeedbackShare,
  _epHostBrief,
  _epKickoff,
  _epKickoffSend,
  _epKoState,
  _epRegsCopy,
  _epSummaryPreview,
  _epSummarySendNow,
  _epSummaryTo,
  _epTeamRole,
} from './evening/team-tools.ts';
export { _zvInvEvState, _zvInviteToEvent, _zvInviteToEventPick } from './invite/invite.ts';
export {
  _evEmailEdit,
  _evEmailEditFrom,
  _evEmailFit,
  _evEmailShow,
  _evEmailsHtml,
  _evEmailsMint,
  _evEmailsRebuild,
  _evEmailTest,
  _evInviteLook,
  _evOccasion,
  _evSendVia,
} from './mail/emails.ts';
export { _wkInvNote } from './mail/invite-note.ts';
export { _evMailLogFill, _evMailLogToggle } from './mail/log.ts';
export { _eventRoomsLoad, _evtRooms, _evtZoneNew, _saLoadEventPages } from './pages/list.ts';
export { _EV_CARD_WORD, _evWordsOf } from './words.ts';
export { _epFromPreview, _epFromTyped } from './look/from-line.ts';
export { _epHostGroupsNow, _epHostLogosNow, _epHostsAt, _epHostsLoad, _epHostsNow } from './look/hosts.ts';
export { _epBrandKitFill } from './look/kits.ts';
export {
  _epBgData,
  _epBgPick,
  _epBgTouched,
  _epImgData,
  _epImgTouched,
  _epPageImgClear,
  _epPageImgPick,
  _erImgEmailRendition,
  _erImgEncode,
} from './look/pictures.ts';
export { _epPreviewDoc, _epPreviewMain, _epPreviewRefresh, evFromCard } from './look/view.ts';
export { _zvEventSetup } from './wizard/open.ts';
export { _leadFormCopy, _leadFormLoad, _leadFormMake, _siteBeaconCopy, _siteBeaconLoad, _siteBeaconMake } from './web/panels.ts';
export { _epPlatformOf } from '../shared/virtual.ts';
