import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, empty, openDialog, tryAgain, waitingRows } from '#core/page/kit.ts';
import { dealReport, type Reported } from '../shared/report.ts';

/** The markup and the name of the report on screen. */
export let _zvOppReportHtml = '';
export let _zvOppReportName = '';

function opened(id: string): HTMLDialogElement {
  const shown = document.querySelector<HTMLDialogElement>('#oppReport[open]');
  if (shown?.dataset['deal'] === id) return shown;
  shown?.close();
  _zvOppReportHtml = '';
  const dialog = openDialog({
    id: 'oppReport',
    title: 'Deal report',
    width: 720,
    body: html`<div data-report="news"></div><div data-report="text"></div>`,
    actions: [
      button({ label: 'Regenerate', icon: 'refresh', press: call('_zvOppReport', id, true), more: { 'data-report': 'again' } }),
      button({ label: 'Print or save as PDF', press: call('_zvOppReportPrint'), more: { 'data-report': 'print' } }),
      button({ label: 'Close', kind: 'primary', press: call('_dialogClose', element), more: { autofocus: true } }),
    ],
  });
  dialog.dataset['deal'] = id;
  return dialog;
}

/** Opens a deal's AI report: the saved one, or with `force` one that is written anew. The old one stays until the new one is there. */
export async function _zvOppReport(id: string, force: boolean = false): Promise<void> {
  const dialog = opened(id);
  const part = <Part extends HTMLElement>(name: string): Part => dialog.querySelector<Part>(`[data-report=${name}]`)!;
  function setBusy(isBusy: boolean): void {
    part<HTMLButtonElement>('again').disabled = isBusy;
    part<HTMLButtonElement>('print').disabled = !_zvOppReportHtml;
  }
  function fail(error: string): void {
    part('news').innerHTML = empty({ text: error, action: tryAgain(call('_zvOppReport', id, force)), alert: true }).text;
    setBusy(false);
  }
  async function show({ html: report = '', reportName = '', saved }: Reported): Promise<void> {
    const { cleanHtml } = await import('#core/page/clean-html.ts');
    if (!dialog.open) return;
    [_zvOppReportHtml, _zvOppReportName] = [report, reportName];
    part('news').innerHTML = saved
      ? ''
      : empty({ text: 'This report could not be saved on the deal. Print it before you close it.', alert: true }).text;
    part('text').innerHTML = html`${cleanHtml(report)}`.text;
    setBusy(false);
  }

  setBusy(true);
  part('news').innerHTML = waitingRows({ title: 'Reading the deal…', rows: _zvOppReportHtml ? 0 : 5, marks: false }).text;
  const answer = await ask(dealReport, { oppId: id, force, claudeFirst: true });
  if (!answer.ok) return fail(answer.error);
  if (!('waiting' in answer)) return show(answer);
  on._zvClaudeWait(answer, part('news'), ({ status, error = '' }) => dialog.open && (status === 'failed' ? fail(error) : _zvOppReport(id)));
}
