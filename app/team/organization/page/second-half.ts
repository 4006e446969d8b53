import { expose, later, loader, on, wrap, type LaterOf, type Loader } from '#core/page/handlers.ts';
import * as handlers from './handlers.ts';
import * as state from './screen/state.ts';
import './organization.css';
import './team-card.ts';

const screen: Loader<typeof import('./screen/open.ts')> = loader(() => import('./screen/open.ts'));
const ofScreen = [
  '_orgOpen',
  '_orgRender',
  '_orgSaveName',
  '_orgSaveProduct',
  '_orgAddMember',
  '_orgRemoveMember',
  '_orgAdminLoad',
  '_orgInvGone',
  '_orgAdminSetStatus',
  '_orgAdminRemoveMember',
  '_orgAdminInvite',
  '_orgAdminInviteCopy',
  '_orgAdminInviteAndSend',
  '_orgAdminTeamInviteSend',
  '_orgAdminInviteRevoke',
  '_orgRenderTeam',
  '_renderOrgRoster',
  '_orgRosterAdd',
  '_orgRosterRemove',
  '_orgRosterRemoveAny',
  '_orgSetReportsTo',
  '_orgSetDept',
  '_orgWatchTick',
  '_orgClaim',
  '_orgLeave',
  '_orgOpenPairing',
  '_zvOrgPolicy',
  '_zvOrgLever',
  '_zvOrgDays',
  '_zvOrgRotate',
  '_zvOrgApprove',
  '_zvItBadge',
  '_zvItBtn',
  '_zvItSet',
] as const;
const pairing: Loader<typeof import('./pairing-card.ts')> = loader(() => import('./pairing-card.ts'));
const ofPairing = [
  '_tsPanelRender',
  '_tsMsg',
  '_tsImportKey',
  '_tsMintKey',
  '_tsShowPairing',
  '_tsClaimHub',
  '_tsHubPull',
  '_tsPushNow',
  '_tsToggle',
  '_tsCorpRender',
  '_zvTsCheckJoin',
  '_tsJoinApproved',
  '_tsJoinDeclined',
] as const;

const picker: Loader<typeof import('./team-picker.ts')> = loader(() => import('./team-picker.ts'));
const ofPicker = [
  '_teamPickOpen',
  '_teamPickLoad',
  '_teamPickFilter',
  '_teamPickGo',
  '_teamPickOther',
  '_teamAddGo',
  '_teamFromNam',
  '_teamReportOpen',
  '_teamReportRun',
  '_teamReportKey',
  '_teamReportGo',
] as const;

type Own = typeof handlers &
  LaterOf<typeof picker, (typeof ofPicker)[number]> &
  Pick<typeof state, '_orgData' | '_orgAdminData' | '_orgRosterPeople'> &
  LaterOf<typeof screen, (typeof ofScreen)[number]> &
  LaterOf<typeof pairing, (typeof ofPairing)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose(state);
expose({ ...later(screen, ofScreen), ...later(pairing, ofPairing), ...later(picker, ofPicker) });

wrap('onEvent', 'organization', (before) => (event) => {
  if (event.type === 'join_approved') void on._tsJoinApproved(event.orgName, event.fingerprint);
  if (event.type === 'join_declined') void on._tsJoinDeclined(event.reason);
  before(event);
});
