import { listedType, showListOf } from '../custom/state.ts';
import { firstStep, noMatch } from './head.ts';
import type { UsualOrder } from './list-rows.ts';
import { addList, loadList } from './list.ts';

/** Who has just written waits for an answer. */
const newestFirst: UsualOrder = { valueOf: ({ createdAt }) => createdAt, descending: true };

export function addCustom(type: string): void {
  addList({
    type,
    containerId: `list-${type}`,
    loadingMessage: 'Loading…',
    empty: firstStep(type),
    noMatch: noMatch(type),
    ...(type === 'lead' && { usual: newestFirst }),
  });
}

export async function openCustom(type: string): Promise<void> {
  showListOf(type);
  await loadList(type);
}

/** Reads the records of the type on screen again and draws their list. */
export async function _customEntityLoad(): Promise<void> {
  const type = listedType();
  if (type) await loadList(type);
}
