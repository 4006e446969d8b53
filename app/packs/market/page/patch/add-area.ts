import { show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, select } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { _mktLoad, _mktPatchSave, readSources, withArea } from './patch.ts';
import { _mktState as S } from './state.ts';

const formId = 'mktAdd';
const warn = (msg: string): void => void on.showToast({ kind: 'warning', title: 'An area you serve', msg });

/** A county without zips and towns is read whole, until the first is named. */
export function _mktAddPicked(): void {
  const source = S.sources.find(({ id }) => id === typed('mktAddSrc'));
  show('mktAddWhole', Boolean(source && !source.zips?.length && !source.cities?.length));
}

export function _mktAddOpen(): void {
  const dialog = openDialog({
    id: formId,
    title: 'An area you serve',
    width: 440,
    body: [
      select({
        label: 'County',
        value: S.sources[0]?.id,
        choices: S.sources.map(({ id, name }) => ({ value: id, label: name })),
        change: call('_mktAddPicked'),
        more: { id: 'mktAddSrc' },
      }),
      select({
        label: 'It is a',
        choices: [
          { value: 'zip', label: 'Zip' },
          { value: 'town', label: 'Town' },
        ],
        more: { id: 'mktAddKind' },
      }),
      field({ label: 'Zip or town', more: { id: 'mktAddVal', autofocus: true } }),
      html`<p class="hint" id="mktAddWhole" hidden>All of this county counts now. Once an area is named, only those that are named do.</p>`,
    ],
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Add it', kind: 'primary', more: { type: 'submit', id: 'mktAddGo' } }),
    ],
  });
  keepsTyped(dialog, () => typed('mktAddVal') !== '');
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void _mktAddSave(document.getElementById('mktAddGo') as HTMLButtonElement);
  });
  _mktAddPicked();
}

export const _mktAddClose = (): void => document.querySelector<HTMLDialogElement>(`#${formId}`)?.close();

/** Adds the typed zip or town to a county that is watched. */
export async function _mktAddSave(pressed: HTMLButtonElement): Promise<void> {
  const [sourceId, kind, value] = ['mktAddSrc', 'mktAddKind', 'mktAddVal'].map(typed) as [string, string, string];
  if (!sourceId) {
    warn('Name a county first — the area is added to it.');
    _mktAddClose();
    await on._reCtyOpen();
    return;
  }
  if (!value) return warn('A zip or a town name.');
  if (kind === 'zip' && !/^\d{5}$/.test(value)) return warn('A zip has five digits.');
  pressed.disabled = true;
  await readSources();
  const { zips, cities } = withArea(sourceId, kind, value);
  const isSaved = await _mktPatchSave(sourceId, zips, cities);
  pressed.disabled = false;
  if (!isSaved) return;
  _mktAddClose();
  await _mktLoad(true);
}
