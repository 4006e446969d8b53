import type { ToCome } from '#core/page/to-come.ts';

export interface TeamMember {
  name: string;
  email: string;
  role: string;
}
export type TeamChange = { op: 'add'; member: TeamMember } | { op: 'remove' | 'owner'; memberId: string } | { op: 'clear-owner' };

/** What the Deep Dive calls of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Changes the team of an account; `done` is given nothing when there was no answer. */
  _accountTeamSaveOp(type: string, id: string, change: TeamChange, done: (answer: { ok: boolean; error?: string } | null) => void): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
