import { listedType, showListOf } from '../custom/state.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, loadList } from './list.ts';

export function addCustom(type: string): void {
  addList({ type, containerId: `list-${type}`, loadingMessage: 'Loading…', empty: firstStep(type), noMatch: noMatch(type) });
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
