import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { isTableName } from '#core/shared/records.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';

/** Names of records that this window asked for, by type and id. */
export const _zvRecNameCache: Record<string, string> = {};
/** What was asked for once is never asked for again: a record without a name goes by its id. */
export const _zvRecNameBusy: Record<string, true> = {};

/** Reads the name of a record and paints the chip again when it is there. */
export async function _zvRecNameFetch(type: string, id: string): Promise<void> {
  const key = `${type}:${id}`;
  if (_zvRecNameBusy[key] || _zvRecNameCache[key] || !isTableName(type)) return;
  _zvRecNameBusy[key] = true;
  const answer = await ask(recordByQuery, { type, id });
  const name = answer.ok ? displayName(type, answer.record) : '';
  if (!name) return;
  _zvRecNameCache[key] = name;
  on._zvChatCtxRender();
}
