import type { ToCome } from '#core/page/to-come.ts';

/** What notes call of other features. Each may be absent: the step is left out then. */
interface Neighbours {
  /** The account workspace over the page, and its part that shows. */
  _ddState: { section?: string; entityType?: string; companyId?: string } | null;
  _ddLoadSection(section: string): unknown;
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
