import { ask } from '#core/page/ask.ts';
import { tableName } from '#core/shared/records.ts';
import { linkRecords } from '../../shared/record-routes.ts';
import { type OpenRecord, recordOnPage } from './state.ts';

/** Links a record to the open one, or parts them; tells whether that worked. Who did something else first says which was open. */
export async function joinOpen(id: string, action: 'link' | 'unlink' = 'link', open: OpenRecord | null = recordOnPage()): Promise<boolean> {
  return open !== null && (await ask(linkRecords, { type: tableName(open.type), action, fromId: open.id, toId: id })).ok;
}
