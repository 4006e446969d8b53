import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { readAfterWrites } from '#core/page/shared-reads.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { noRecord, oneRecord } from '#book/records/shared/record-routes.ts';

const askFor = (type: string, id: string): Promise<{ ok: true; record: AnyRecord } | Refused> =>
  readAfterWrites(() => ask(oneRecord, { type: type as TableName, id }));

export async function readRecord(type: string, id: string): Promise<AnyRecord | undefined> {
  const answer = await askFor(type, id);
  return answer.ok ? answer.record : undefined;
}

/** Reads the open record again and redraws its page; one that can't be read stays as it is held here, but for one that was deleted. */
export async function _entityReloadRecord(): Promise<void> {
  const state = on._entityDetailState;
  if (!state) return;
  const answer = state.scope === 'room' ? undefined : await askFor(state.type, state.id);
  if (on._entityDetailState !== state) return;
  if (answer && !answer.ok && answer.error === noRecord) return on._openEntityPage(state.type, state.id);
  if (answer?.ok) state.record = answer.record;
  await on._entityDetailRefresh();
}

/** Reads a record's page again, where it is the one that is open. */
export async function loadEntity(type: string, id: string): Promise<void> {
  const state = on._entityDetailState;
  if (state?.type === type && state.id === id) await on._entityReloadRecord();
}
