import { on } from '#core/page/handlers.ts';
import { panelOf } from '#core/page/panels.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, loadList } from './list.ts';
import { panelFor, syncTypePanels } from './panels.ts';

/** The record type whose list or record is on screen. */
export let _customEntityType = '';

export function addCustom(type: string): void {
  addList({ type, containerId: `list-${type}`, loadingMessage: 'Loading…', empty: firstStep(type), noMatch: noMatch(type) });
}

export async function openCustom(type: string): Promise<void> {
  _customEntityType = type;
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
  if (_customEntityType) await loadList(_customEntityType);
}
