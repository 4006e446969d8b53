import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { listedType, showListOf } from '../custom/state.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, loadList } from './list.ts';
import { panelFor, syncTypePanels } from './panels.ts';

export function addCustom(type: string): void {
  addList({ type, containerId: `list-${type}`, loadingMessage: 'Loading…', empty: firstStep(type), noMatch: noMatch(type) });
}

export async function openCustom(type: string): Promise<void> {
  showListOf(type);
  await loadList(type);
}

/** Opens the list of a record type; resolves when its rows are drawn. */
export async function goCustomEntity(type: string): Promise<void> {
  const key = panelFor(type);
  if (!panelOf(key)) await syncTypePanels();
  await on.goPanel(key);
}

/** Reads the records of the type on screen again and draws their list. */
export async function _customEntityLoad(): Promise<void> {
  const type = listedType();
  if (type) await loadList(type);
}
