import type { ToCome } from '#core/page/to-come.ts';

/** What the reader, its rail and the quick reply call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  _accountTeamSaveOp(
    type: string,
    id: string,
    change: { op: 'add'; member: { name: string; email: string; role: string; source: string } },
    done: (answer: { ok: boolean; error?: string } | null) => void,
  ): unknown;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
