import type { ToCome } from '#core/page/to-come.ts';

/** What notes call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  _customEntityCurrentType: string;
  loadOppNotes(): unknown;
  /** Changes the team of an account. */
  _accountTeamSaveOp(
    type: string,
    id: string,
    change: { op: 'add'; member: { name: string; email: string; role: string; source: string } },
  ): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
