import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { RosterPerson } from '../shared/routes.ts';

export { _tsDecrypt, _tsEncrypt, _tsInviteParse, _tsPairingParse } from './key.ts';

/** What is known of the user's own side: full names, their last names by first name, the organization's names and its domains. */
export interface OwnRoster {
  names: Set<string>;
  byFirst: Map<string, string[]>;
  orgWords: Set<string>;
  doms: Set<string>;
}
export interface InternalTest {
  /** Who is on the account's team. */
  names: string[];
  /** Why a person is one of the user's own, to be read after their name; empty for everyone else. */
  reason(first: string, last: string, address: string): string;
}
export interface OwnSide {
  /** Worked out anew every five minutes. */
  _zvOwnRoster(config: Config): Promise<OwnRoster>;
  _zvInternalMatcher(company: { accountTeam?: unknown }, config: Config, roster?: OwnRoster): InternalTest;
}
export const ownSide: Service<OwnSide> = service('the user’s own side');

/** Everyone in the user's organization, themself among them: who was noted here, and who has joined. */
export const roster: Service<() => Promise<RosterPerson[]>> = service('the people of the organization');

/** Lets the teams of accounts know a colleague by another address. */
export const memberAddresses: Service<(from: string, to: string) => Promise<void>> = service('the addresses on account teams');
