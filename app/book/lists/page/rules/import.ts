import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { importList, type ListBundle, type ListImport } from '../../shared/rule-routes.ts';

/** What the last import did, to be copied. */
export let _lrImportLogText = '';

const outcomes = { created: 'new', matched: 'on file already', failed: 'failed' } as const;

/** Shows what became of each account of an imported list. */
export function _lrImportReport(name: string, { created, matched, failed, items }: ListImport): void {
  const summary = `${created} new, ${matched} on file already${failed ? `, ${failed} failed` : ''}`;
  const lines = items.map((item) => `${item.name}: ${outcomes[item.outcome]}${item.error ? ` (${item.error})` : ''}`);
  _lrImportLogText = [`${name}: ${summary}`, ...lines].join('\n');
  const one = (item: ListImport['items'][number]): Html =>
    html`<div><dt class="cut grow">${item.name}</dt><dd class="${item.outcome === 'failed' ? 'failed' : 'muted'}">${item.error ?? outcomes[item.outcome]}</dd></div>`;
  openDialog({
    title: `Imported “${name}”`,
    width: 480,
    body: html`<p>${summary}</p><dl class="facts import-report">${items.map(one)}</dl>`,
    actions: [
      button({ label: 'Copy log', press: call('_lrCopyImportLog') }),
      button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
    ],
  });
}

async function bundleIn(file: File): Promise<ListBundle | string> {
  try {
    const found = JSON.parse(await file.text()) as ListBundle | null;
    return Array.isArray(found?.accounts) ? found : 'Not a zovira list bundle';
  } catch {
    return 'Not a valid list file';
  }
}

/** Takes in a list that somebody exported: its accounts are found here or made. */
export async function _lrImportFile(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  const bundle = await bundleIn(file);
  input.value = '';
  if (typeof bundle === 'string') return void showToast({ kind: 'error', title: bundle });
  const count = bundle.accounts.length;
  const answer = await tellWhile({ kind: 'info', title: `Importing ${counted(count, 'account')}…` }, ask(importList, { bundle }));
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Import failed' });
  _lrImportReport(bundle.name || 'list', answer);
  await on._entityDetailRefresh();
}

export async function _lrCopyImportLog(): Promise<void> {
  const isCopied = await copyText(_lrImportLogText);
  showToast(isCopied ? { kind: 'success', title: 'Import log copied' } : { kind: 'error', title: 'Copy failed' });
}
