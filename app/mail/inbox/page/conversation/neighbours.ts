import type { Html } from '#core/page/html.ts';
import type { ToCome } from '#core/page/to-come.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** What the reader, its rail and the quick reply call of other features. Each may be absent: what leads there is left out then. */
interface Neighbours {
  /** Offers what can be done with a marked passage; false when it is too short. */
  _evtCtxFromSelection(selection: Selection | null, x: number, y: number, messageId: string): boolean;
  _zvMoveHereOk(people: { email: string }[], homeId: string, contactAccountId: string, openKey: string): boolean;
  _ownerGetSecret(): string;
  _accountTeamSaveOp(
    type: string,
    id: string,
    change: { op: 'add'; member: { name: string; email: string; role: string; source: string } },
    done: (answer: { ok: boolean; error?: string } | null) => void,
  ): unknown;

  /** The scores of an account as chips. */
  _zvAccountHeaderChips(
    id: string,
    name: string,
    record: Partial<AnyRecord>,
    type: string,
    options: { mailOnly: boolean },
  ): Promise<Html | string>;
}
export const neighbours: ToCome<Neighbours> = window as unknown as ToCome<Neighbours>;
