import { ask, noServer } from '#core/page/ask.ts';
import { sayDone } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html, trusted } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { chip } from '#core/page/kit/marks.ts';
import { waitingRows } from '#core/page/kit/waiting.ts';
import { counted } from '#core/shared/counted.ts';
import { type CompanyReport, companyReport, type ReportLength } from '../../shared/report-routes.ts';
import { closeOutside } from './summary.ts';

/** Each report that was made since this window opened, by company and length: showing one again costs nothing. */
export const _coReportCache: Map<string, CompanyReport> = new Map();
/** The report on screen. */
export let _coReportData: CompanyReport | null = null;

interface Asked {
  companyId: string;
  name: string;
  mode: ReportLength;
}
const dialogId = 'companyReport';
const lengths: readonly (readonly [ReportLength, string])[] = [
  ['full', 'Full'],
  ['condensed', 'Condensed'],
];
const drawnOn: readonly (readonly [keyof NonNullable<CompanyReport['counts']>, string])[] = [
  ['contacts', 'contact'],
  ['opps', 'deal'],
  ['notes', 'note'],
  ['emails', 'mail'],
];

/** The sanitiser comes with the first report. */
async function cleaned(report: CompanyReport): Promise<CompanyReport> {
  const { cleanHtml } = await import('#core/page/clean-html.ts');
  return { ...report, html: cleanHtml(report.html, { drawings: true }).text, generatedAt: report.generatedAt ?? new Date().toISOString() };
}

const close: () => Html = () => button({ label: 'Close', press: call('_dialogClose', element) });

/** The report view: its text, what it draws on, and the other length. */
function _coReportShow(report: CompanyReport, { companyId, name, mode }: Asked, fromCache: boolean): Html {
  _coReportData = report;
  const ways = lengths.map(([key, label]) => chip({ label, on: key === mode, press: call('_companyReport', companyId, name, key) }));
  const basis = drawnOn.flatMap(([key, word]) => (report.counts?.[key] ? [counted(report.counts[key], word)] : []));
  const made = report.generatedAt && new Date(report.generatedAt).toLocaleString();
  return html`<div class="row">${ways}<span class="grow"></span>
      ${button({ label: 'Make anew', icon: 'refresh', small: true, press: call('_companyReport', companyId, name, mode, true) })}
      ${button({ label: 'Copy', icon: 'copy', small: true, press: call('_coReportCopy', element) })}</div>
    <p class="muted">${[basis.join(', '), made && `${fromCache ? 'kept from' : 'made'} ${made}`].filter(Boolean).join(' · ')}</p>
    <article class="report">${trusted(report.html)}</article>`;
}

function place(name: string): HTMLElement {
  const open = document.querySelector<HTMLDialogElement>(`#${dialogId}`);
  const dialog = open ?? openDialog({ id: dialogId, title: name || 'Company report', width: 780, body: html``, actions: close() });
  if (!open) closeOutside(dialog);
  return dialog.querySelector<HTMLElement>('.dialog-body')!;
}

/** Shows the report on a company. One that was made before is shown again, unless `force` asks for a fresh one. */
export async function _companyReport(companyId: string, name: string, mode: ReportLength = 'full', force = false): Promise<void> {
  const key = `${companyId}|${mode}`;
  const asked = { companyId, name, mode };
  const body = place(name);
  const known = force ? undefined : _coReportCache.get(key);
  body.dataset['report'] = key;
  if (known) return void (body.innerHTML = _coReportShow(known, asked, true).text);
  const title = `Generating ${mode} report for ${name}…`;
  body.innerHTML = html`${waitingRows({ title, rows: 4 })}<p class="muted">Analyzing contacts, deals, notes and emails</p>`.text;
  const answer = await ask(companyReport, { ...asked, force });
  if (answer.ok) _coReportCache.set(key, await cleaned(answer));
  if (body.dataset['report'] !== key || !body.isConnected) return;
  const made = answer.ok ? _coReportCache.get(key) : undefined;
  const why = !answer.ok && answer.error !== noServer && answer.error;
  const failed = html`<p class="late" role="alert">${why || 'Could not generate report.'}</p>`;
  body.innerHTML = (made ? _coReportShow(made, asked, false) : failed).text;
}

/** Copies the report on screen as plain text. */
export async function _coReportCopy(pressed: HTMLElement): Promise<void> {
  const text = pressed.closest('.dialog-body')?.querySelector<HTMLElement>('.report')?.innerText;
  if (!_coReportData || text === undefined) return;
  if (!(await copyText(text))) return void on.showToast({ kind: 'error', title: 'Copy failed' });
  sayDone(pressed, 'Copied', 1200);
}
