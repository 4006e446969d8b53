import { on } from '#core/page/handlers.ts';

/** Opens the editor of a type's layout; its code comes with the first opening. */
export async function openLayoutManager(type: string, onDone?: () => unknown, scope?: string): Promise<void> {
  const { openEditor } = await import('./editor/index.ts');
  await openEditor(type, onDone, scope);
}

/** Opens the editor for the record that is open. */
export function _edCustomize(): void {
  const state = on._entityDetailState;
  if (state) void on.openLayoutManager(state.type, () => on._entityDetailRefresh(), state.scope || undefined);
}
