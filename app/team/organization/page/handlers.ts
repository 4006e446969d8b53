export { _orgDirectoryFind, _orgDirectoryRefresh } from './directory.ts';
export { _zvFirstOrg, _zvFirstOrgPolicies } from './first-org.ts';
export { _zvTeamInviteSend } from './send-invite.ts';
