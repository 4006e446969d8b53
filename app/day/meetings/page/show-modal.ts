import type { Html } from '#core/page/html.ts';
import { onPressBeside, openDialog } from '#core/page/kit.ts';

/** Shows something to read over the page, one at a time; a press beside it closes it too. */
export function _zvShowModal(title: string, body: Html, { wide = false }: { wide?: boolean } = {}): HTMLDialogElement {
  const earlier = document.querySelector<HTMLDialogElement>('#zvShowModal');
  earlier?.close();
  earlier?.remove();
  const dialog = openDialog({ id: 'zvShowModal', title, body, width: wide ? 720 : 460 });
  onPressBeside(dialog, () => dialog.close());
  return dialog;
}
