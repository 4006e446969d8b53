import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { _coSideOf, companySides, sideAmong } from '#mail/filing/shared/wall.ts';
import type { RowTest } from './list-rows.ts';

/** Only the server knows what hangs off a company. Until it has told, a company stands where its own record puts it. */
let sideOf: ReturnType<typeof sideAmong> | undefined;

export async function readSides(): Promise<void> {
  const answer = await ask(companySides, {});
  if (answer.ok) sideOf = sideAmong(answer);
}

/** The companies of this side of the app; people, deals and leads stand with their account, and on both sides without one. */
export function ofThisSide(type: string): RowTest {
  const mode = on._zvUiMode();
  if (type === 'company') return (row) => showsIn(sideOf ? sideOf(row.id) : _coSideOf({ space: row['space'] }), mode);
  return ({ companyId }) => !companyId || !sideOf || showsIn(sideOf(String(companyId)), mode);
}
