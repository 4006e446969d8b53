/** The report on the account: written, kept, printed and mailed. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { download } from '#core/page/download.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, row, partHead, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { deleteReport, reportPdf, savedReport, savedReports, type ListedReport, writeReport } from '../../shared/report.ts';
import { _ddState } from '../state.ts';
import { _ddEngineOpts } from './compose.ts';
import { fill } from './place.ts';
import { _ddFetchRatings, _ddRatingsReportHtml } from './standing.ts';
import { workspaceActions } from './workspace.ts';

/** The report that was written or opened last, and the account it is on. */
export let _ddReportHtml = '';
export let _ddReportCompany = '';

const recordName = (): string => firstText(_ddState.record ?? {}, 'companyName', 'name');
const accountName = (): string => _ddReportCompany || recordName() || 'Account';

function show(report: { html: string; companyName: string }): void {
  [_ddReportHtml, _ddReportCompany] = [report.html, report.companyName];
  // The server wrote it, and cleaned what it was given.
  fill(
    'ddCol5',
    html`${partHead({ title: 'Deal report', actions: iconButton({ label: 'Back', icon: 'back', small: true, press: call('_ddSavedReports') }) })}
      <p class="dd-acts">
        ${button({ label: 'Save as PDF', icon: 'download', small: true, press: call('_ddReportSavePdf', element) })}
        ${button({ label: 'Print', icon: 'print', small: true, press: call('_ddReportPdf') })}
        ${button({ label: 'Email', icon: 'mail', small: true, press: call('_ddEmailReportHtml') })}
      </p>
      <div class="dd-report">${trusted(report.html)}</div>`,
  );
}

export async function _ddDealReport(): Promise<void> {
  const { companyId } = _ddState;
  if (!companyId || _ddState.entityType !== 'company') return;
  fill('ddCol5', empty({ text: 'Writing the report…' }));
  const { a, rel, deals } = await _ddFetchRatings(companyId, recordName());
  const ratings = String(_ddRatingsReportHtml(a, rel, deals, _ddState.record));
  const answer = await ask(writeReport, { companyId, ratings });
  if (_ddState.companyId !== companyId) return;
  if (!answer.ok) return void fill('ddCol5', empty({ text: answer.error, action: tryAgain(call('_ddDealReport')), alert: true }));
  if (answer.aiError) showToast({ kind: 'warning', title: 'The report has no AI summary', msg: answer.aiError });
  show(answer.report);
}

const day = (): string => _zvTodayLocal();
/** A part of a file's name that every system takes. */
const fileBase = (name: string): string => name.replaceAll(' ', '_').replace(/[^\p{L}\p{M}\p{N}_-]/gu, '') || 'account';

const styles = `<style>h1{font-size:20px}h2{font-size:15px;border-bottom:1px solid #ddd;padding-bottom:3px}h3{font-size:13px}p,li{font-size:12.5px;line-height:1.6}ul,ol{padding-left:18px}b,strong{font-weight:700}</style>`;

export async function _ddReportSavePdf(pressed?: HTMLButtonElement): Promise<void> {
  if (!_ddReportHtml) return void showToast({ kind: 'error', title: 'Generate the report first' });
  const name = accountName();
  const done = atWork(pressed, 'Building PDF…');
  const content = `${styles}${html`<h1>${name}</h1>`.text}${_ddReportHtml}`;
  const answer = await ask(reportPdf, { html: content, title: `${name} - Deal Report - ${day()}` });
  done();
  if (!answer.ok || !answer.pdfBase64) {
    showToast({ kind: 'info', title: 'PDF engine unavailable — using print' });
    return _ddReportPdf();
  }
  const bytes = Uint8Array.from(atob(answer.pdfBase64), (letter) => letter.charCodeAt(0));
  const saved = await download(`${fileBase(name)}_Deal_Report_${day()}.pdf`, new Blob([bytes], { type: 'application/pdf' }));
  if (saved) showToast({ kind: 'success', title: 'PDF saved' });
}

export function _ddReportPdf(): void {
  const opened = window.open('', '_blank');
  if (!opened) return void showToast({ kind: 'error', title: 'Allow pop-ups to print' });
  const name = accountName();
  const page = `<style>body{font-family:system-ui,-apple-system,'Segoe UI',sans-serif;color:#111;max-width:760px;margin:32px auto}h2{font-size:16px;border-bottom:1px solid #ddd}h3{font-size:13px}p,li{font-size:13px;line-height:1.65}</style>`;
  opened.document.title = `${name} — Report`;
  opened.document.body.innerHTML = `${page}${html`<h1>${name}</h1>`.text}${_ddReportHtml}`;
  setTimeout(() => opened.print(), 350);
}

export async function _ddEmailReportHtml(): Promise<void> {
  const bodyHtml = `<div style="background:#fff;color:#111;font-family:system-ui,-apple-system,'Segoe UI',sans-serif;font-size:13px;line-height:1.6">${_ddReportHtml}</div>`;
  await on._mailCompose(_ddEngineOpts({ mode: 'new', subject: `${accountName()} - Deal Report`, bodyHtml }));
}

const shortTime = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

function savedRow({ id, title, companyName, generatedAt, counts }: ListedReport): Html {
  const about = counts && ` · ${counts.contacts ?? 0} contacts · ${counts.opps ?? 0} deals`;
  return html`${row({ title: title || `${companyName || 'Account'} - Deal Report`, detail: `${shortTime.format(new Date(generatedAt))}${about ?? ''}`, press: call('_ddOpenSaved', id) })}
    <p class="dd-acts">
      ${button({ label: 'Open', small: true, press: call('_ddOpenSaved', id) })}
      ${button({ label: 'PDF', icon: 'download', small: true, press: call('_ddSavedPdf', id, element) })}
      ${button({ label: 'Email', icon: 'mail', small: true, press: call('_ddSavedEmail', id) })}
      ${button({ label: 'Delete', small: true, kind: 'danger', press: call('_ddSavedDelete', id, element) })}
    </p>`;
}

export async function _ddSavedReports(): Promise<void> {
  const { companyId } = _ddState;
  if (!companyId) return;
  fill('ddCol5', empty({ text: 'Loading saved reports…' }));
  const answer = await ask(savedReports, { companyId });
  if (_ddState.companyId !== companyId) return;
  const reports = answer.ok ? answer.reports : [];
  const actions = html`${button({ label: 'New', icon: 'sparkle', small: true, press: call('_ddDealReport') })}${iconButton({ label: 'Back', icon: 'back', small: true, press: call('_ddWsBack') })}`;
  const none = answer.ok ? 'No saved reports yet. Generate a deal report and it is saved here automatically.' : answer.error;
  fill(
    'ddCol5',
    html`${partHead({ title: 'Saved deal reports', actions })}${reports.length ? reports.map(savedRow) : empty({ text: none })}`,
  );
}

/** Makes a saved report the current one, unless the user is on another record by then. */
async function open(id: string): Promise<boolean> {
  const { companyId } = _ddState;
  const answer = await ask(savedReport, { id });
  if (!answer.ok) showToast({ kind: 'error', title: answer.error });
  if (!answer.ok || _ddState.companyId !== companyId) return false;
  show(answer.report);
  return true;
}
export async function _ddOpenSaved(id: string): Promise<void> {
  await open(id);
}
export async function _ddSavedPdf(id: string, pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, '…');
  if (await open(id)) await _ddReportSavePdf();
  done();
}
export async function _ddSavedEmail(id: string): Promise<void> {
  if (await open(id)) await _ddEmailReportHtml();
}
export async function _ddSavedDelete(id: string, pressed: HTMLButtonElement): Promise<void> {
  if (!(await on.showConfirm('Delete this report?', ['It can’t be brought back.'], 'Delete'))) return;
  const done = atWork(pressed, '…');
  const answer = await ask(deleteReport, { id });
  done();
  if (answer.ok) await _ddSavedReports();
  else showToast({ kind: 'error', title: answer.error });
}

workspaceActions.push({ label: 'Deal reports', icon: 'text', companiesOnly: true, press: () => call('_ddSavedReports') });
