import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, openDialog, sectionHead, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { tableFileEndings } from '#core/shared/table-file.ts';
import { headingOf } from '../../shared/metric-lines.ts';
import { type MetricsPreview, type MetricsSource, previewMetrics, saveMetrics } from '../../shared/pricing-routes.ts';

type Groups = MetricsPreview['groups'];

/** Picks a file with metrics for a product, or for several that it names. */
export function _pmImportPick(productId: string): void {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', accept: `${tableFileEndings},.md,.json` });
  chooser.addEventListener('change', async () => {
    const [file] = chooser.files ?? [];
    if (!file) return;
    const data = await base64Of(file).catch(
      (error: unknown) => on.showToast({ kind: 'error', title: 'Could not read the file', msg: String(error) }) && undefined,
    );
    if (data) await _pmImportPreview({ productId, filename: file.name, data });
  });
  chooser.click();
}

/** The same for a list that is pasted, or cells copied from a spreadsheet. */
export function _pmImportPaste(productId: string): void {
  const dialog = openDialog({
    title: 'Paste metrics',
    width: 480,
    body: [
      textArea({
        label: 'Metrics',
        bare: true,
        rows: 8,
        more: { placeholder: 'One a line, or cells copied from a spreadsheet', required: true },
      }),
      checkbox({ label: 'Commas part the columns' }),
    ],
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Preview', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  const text = (): string => dialog.querySelector('textarea')?.value ?? '';
  keepsTyped(dialog, () => text().trim() !== '');
  dialog.querySelector('form')?.addEventListener('submit', async (sent) => {
    sent.preventDefault();
    const commaSplit = dialog.querySelector('input:checked') !== null;
    await _pmImportPreview({ productId, text: text(), commaSplit }, () => dialog.close());
  });
}

async function load(groups: Groups): Promise<void> {
  let loaded = 0;
  for (const { productId, metrics } of groups) if (productId && (await ask(saveMetrics, { productId, metrics })).ok) loaded += 1;
  const failed = groups.length - loaded;
  const msg = failed ? `${failed} could not be loaded.` : undefined;
  on.showToast({ kind: failed ? 'error' : 'success', title: `Metrics of ${counted(loaded, 'product')} loaded`, msg });
  await on._entityDetailRefresh();
}

/** Shows what a file or a text would load; the lists it replaces stay until the user says yes. */
export async function _pmImportPreview(upload: MetricsSource, wasRead?: () => void): Promise<void> {
  const answer = await ask(previewMetrics, upload);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not load the metrics', msg: answer.error });
  wasRead?.();
  const known = answer.groups.filter(({ productId }) => productId);
  const lines = answer.groups.map(({ productId, product, metrics, leftOut }) => {
    const title = productId ? product : `${product || 'No product'} — not on file, left out`;
    const list = metrics.map((line) =>
      headingOf(line) === undefined ? html`<li>${line}</li>` : html`<li class="strong">${headingOf(line)}</li>`,
    );
    const rest = leftOut && html`<li class="late">Too long to load at once: the last ${counted(leftOut, 'line')} will be left out.</li>`;
    return html`${sectionHead({ title, count: metrics.filter((line) => headingOf(line) === undefined).length })}<ul class="pm-preview">${list}${rest}</ul>`;
  });
  openDialog({
    title: `Load ${upload.filename ?? 'the pasted list'}`,
    width: 480,
    body: html`<p class="muted">This takes the place of the metrics that these products have now.</p><div class="wide pm-previews">${lines}</div>`,
    actions: [
      button({ label: 'Cancel', more: { type: 'submit' } }),
      button({ label: 'Load', kind: 'primary', disabled: !known.length, more: { type: 'submit', value: 'ok' } }),
    ],
    closed: (how) => void (how === 'ok' && load(known)),
  });
}
