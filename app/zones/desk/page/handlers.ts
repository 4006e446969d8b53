export { _zvRiDigest } from '../shared/act-digest.ts';
export { kindOf as _saZoneKindOf } from '../shared/kinds.ts';
export { _saRiWhen } from './drawing.ts';
export { _zvZbDays, _zvZbZone } from './home/board.ts';
export {
  _zvZhAnswer,
  _zvZhBulk,
  _zvZhKey,
  _zvZhLinks,
  _zvZhLook,
  _zvZhOpen,
  _zvZhPick,
  _zvZhReply,
  _zvZhSeen,
  _zvZhShow,
  _zvZhSort,
  _zvZhUpdateAll,
} from './home/home.ts';
export {
  _SA_ZKINDS,
  _zvZoneActPill,
  _zvZoneIsSales,
  _zvZoneKind,
  _zvZoneKindCreate,
  _zvZoneKindPill,
  _zvZoneKinds,
  _zvZoneNewMenu,
  _zvZoneRowLogo,
  _zvZoneRowLogoWants,
} from './kinds.ts';
export {
  _roomManage,
  _saRiSeenAll,
  _saRoomDelete,
  _saRoomToggle,
  _saRoomUnpublish,
  _saZoneArchive,
  _saZoneArchiveMany,
} from './list/actions.ts';
export { _saZonesAlsoOn } from './list/other-lists.ts';
export { _saRiAnswer, _saRiDelete, _saRiFocus, _saRiPick, _saRiReply, _saRiRetract } from './list/answers.ts';
export {
  _saLoadProspectRooms,
  _saRoomSeg,
  _saRoomSegment,
  _saRoomsData,
  _saRoomsRender,
  _saZoneChoose,
  _saZonePref,
  _saZonesBodyHtml,
  readZones as _saRoomsRead,
} from './list/card.ts';
export { _zvRiDigestHtml, _zvRiDigestToggle } from './list/visitors.ts';
export { _zvProgressClose, zvProgress } from './progress.ts';
export {
  _roomCopyLink,
  _roomLinkName,
  _roomLinkReset,
  _roomLookAt,
  _roomReminders,
  _roomShare,
  _roomShareKey,
  _roomShareLegacy,
  _roomShareTab,
  _roomShareTeam,
  _saRoomCopy,
  _roomUsageOpen,
  _saZoneUnshare,
} from './share.ts';
export { _zvSharesRefresh, _zvSharesTab, _zvSharesTabNext, _zvSharesTidy, _zvZbLoad, loadSharesPage } from './shares-page.ts';
