import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit/dialog.ts';

const id = 'entityPreview';

/** The place of a record that is shown over the app; opened when it isn't yet. What was open behind it is so again afterwards. */
export function previewPlace(): HTMLElement {
  const open = document.getElementById(id);
  if (open) return open;
  const behind = on._entityDetailState;
  const dialog = openDialog({
    title: 'Preview',
    look: 'drawer',
    width: 1080,
    body: html``,
    closed: () => (on._entityDetailState = behind),
  });
  // Cards have forms of their own, which can't stand in the dialog's.
  const place = Object.assign(document.createElement('div'), { id });
  dialog.querySelector('form')?.replaceWith(place);
  return place;
}

export function closePreview(): void {
  document.getElementById(id)?.closest('dialog')?.close();
}

/** Leaves the preview for the record's own page. */
export function _edOpenPreviewed(): void {
  const state = on._entityDetailState;
  closePreview();
  if (state) void on._openEntityPage(state.type, state.id, state.record);
}
