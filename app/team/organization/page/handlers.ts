export {
  _accountTeamAdd,
  _accountTeamAddRoom,
  _accountTeamAddSave,
  _accountTeamAddSaveRoom,
  _accountTeamApproveRoom,
  _accountTeamChange,
  _accountTeamMenu,
  _accountTeamSaveOp,
  _acctTeamLoadOrg,
  _acctTeamPick,
  _roomTeamSaveOp,
} from './account-team.ts';
export { _orgColleaguesInto, _orgDirectoryFind, _orgDirectoryRefresh } from './directory.ts';
export { _zvFirstOrg, _zvFirstOrgAddress, _zvFirstOrgPolicies } from './first-org.ts';
export { _zvTeamInviteSend } from './send-invite.ts';
