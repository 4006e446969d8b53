import type { ToCome } from '#core/page/to-come.ts';

export interface TeamMember {
  name: string;
  email: string;
  role: string;
}
export type TeamChange = { op: 'add'; member: TeamMember } | { op: 'remove' | 'owner'; memberId: string } | { op: 'clear-owner' };
export interface FieldToRegister {
  label: string;
  dataType: string;
  input: string;
  comp: 'field';
  origin: 'local';
}

/** What the Deep Dive calls of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Gives a field of a type its format, by which the server reads what is typed there. */
  _ccRegisterField(type: string, key: string, field: FieldToRegister): Promise<unknown>;
  /** Changes the team of an account; `done` is given nothing when there was no answer. */
  _accountTeamSaveOp(type: string, id: string, change: TeamChange, done: (answer: { ok: boolean; error?: string } | null) => void): unknown;
  _ownerGetSecret(): string;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
