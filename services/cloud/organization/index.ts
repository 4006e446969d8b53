// Keeps every organization: its members, their invites and teams, and the rules on who may come in. Each call is checked for
// what its caller may do. Other services ask `activeMember` before they carry anything between members.
import { movesWithInstall, type CloudService } from '../cloud.ts';
import { administration } from './administration.ts';
import { joining } from './joining.ts';
import { compliance } from './compliance.ts';
import { deviceTables } from './devices.ts';
import { leaving, leavingTables } from './leaving.ts';
import { lostComputers, lostTables } from './lost.ts';
import { companySignIn, signInTables } from './sign-in.ts';
import { tables } from './store.ts';
import { memberBackups, vaultTables } from './vault.ts';

export { isHeirOf } from './lost.ts';
export { signedInMember as activeMember } from './sign-in.ts';
export const organization: CloudService = {
  tables: tables + signInTables + deviceTables + leavingTables + lostTables + vaultTables,
  readdress: ['organization_members', 'organization_requests'].map(movesWithInstall),
  endpoints: [...joining, ...administration, ...companySignIn, ...compliance, ...leaving, ...lostComputers, ...memberBackups],
};
