/** The report on who was written to, in the place of the data report's preview. */
import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { say } from '#core/page/form-lines.ts';
import { gliding } from '#core/page/gliding.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import { contactActivity, type ActivityReport } from '../../shared/activity.ts';
import { reportPdf, shareReportHtml, type BuiltReport } from '../../shared/data-report.ts';
import { _buildActivityReportHtml } from '../../shared/report-document.ts';
import { fileName, saveFile, shareIn } from './files.ts';

export let _activityReportData: ActivityReport | undefined;

/** Whether the preview shows this report, and so its buttons are about it. */
export const isActivityShown = (): boolean => document.querySelector('#drPreview > .rp-activity') !== null;

export async function loadActivityReport(
  { filters, days, brandId, title, format = 'preview' }: Pick<BuiltReport, 'filters' | 'days' | 'brandId' | 'title' | 'format'>,
  explanation: string,
): Promise<void> {
  say('aiRptStatus', 'Loading activity data...');
  const answer = await ask(contactActivity, { filters, days, brandId, title });
  if (!answer.ok) return say('aiRptStatus', `✗ ${answer.error || 'Data error'}`, 'late');
  _activityReportData = answer;
  const [place, line] = [document.getElementById('drPreview'), document.getElementById('aiRptStatus')];
  if (!place || !line) return;
  place.innerHTML = `<div class="rp-activity">${_buildActivityReportHtml(answer, false)}</div>`;
  place.closest('.card')?.scrollIntoView({ behavior: gliding() });
  const suggested = format && format !== 'preview' && `Suggested: ${format.toUpperCase()}`;
  line.innerHTML = html`Activity report ready! ${explanation} ${suggested}
    ${button({ label: 'Export PDF', small: true, press: call('exportActivityReport', 'pdf') })}${button({ label: 'CSV', small: true, press: call('exportActivityReport', 'csv') })}${button({ label: 'Share', small: true, press: call('shareActivityReport') })}`.text;
}

function loaded(): ActivityReport | undefined {
  if (!_activityReportData) showToast({ kind: 'warning', title: 'No activity report loaded yet.' });
  return _activityReportData;
}

const columns = [
  ...(['company', 'url', 'firstName', 'lastName', 'email', 'jobTitle'] as const),
  ...(['emailCount', 'lastEmail', 'outcome', 'status', 'linkedIn'] as const),
];

export function activityCsv({ companies }: Pick<ActivityReport, 'companies'>): string {
  const rows = companies.flatMap(({ company, url, contacts }) =>
    contacts.map((contact) => columns.map((column) => ({ ...contact, company, url })[column])),
  );
  return toCsv({ name: 'Activity', headings: columns, rows }, systemMark());
}

export async function exportActivityReport(format: 'pdf' | 'csv' = 'pdf'): Promise<void> {
  const report = loaded();
  if (!report) return;
  if (format === 'csv')
    return void download(
      fileName(`${report.title || 'activity'}.csv`),
      new Blob([activityCsv(report)], { type: 'text/csv;charset=utf-8' }),
    );
  const filename = `${fileName(report.title || 'activity-report')}.pdf`;
  const failed = await saveFile(reportPdf, { html: _buildActivityReportHtml(report, true), filename }, filename);
  if (failed) say('aiRptStatus', `PDF generation failed: ${failed}`, 'late');
}

export async function shareActivityReport(): Promise<void> {
  const [report, line] = [loaded(), document.getElementById('aiRptStatus')];
  if (!report || !line) return;
  const title = report.title || 'Activity Report';
  await shareIn(line, shareReportHtml, { html: _buildActivityReportHtml(report, true), title });
}
