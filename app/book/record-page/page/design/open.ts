import { on } from '#core/page/handlers.ts';
import { loadCoreDesigns } from '../band/design.ts';
import { loadTypeDefinitions } from '../type-definitions.ts';
import { designingOf } from './field-list.ts';
import { dialogId } from './state.ts';

/** Opens the designer of a type's details card; its code comes with the first opening. */
export async function _clOpen(type: string): Promise<void> {
  const [{ openDesigner }] = await Promise.all([import('./designer/index.ts'), loadTypeDefinitions(), loadCoreDesigns()]);
  on._clClose();
  on._clS = designingOf(type);
  openDesigner(on._clS);
}

/** Leaves the designer; what was not saved is given up. */
export function _clClose(): void {
  on._clS = null;
  document.querySelector<HTMLDialogElement>(`#${dialogId}`)?.close();
}
