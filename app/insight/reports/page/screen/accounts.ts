/** The outreach of each account manager's accounts, to read, print or mail. */
import { ask } from '#core/page/ask.ts';
import { drawInto, formFoot, say, sayBriefly, typed } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { button, card, empty, row, select, tryAgain } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import {
  accountGroupings,
  accountMail,
  accountPdf,
  accountReport,
  type AccountGroup,
  type AccountGrouping,
} from '../../shared/activity.ts';
import { brandKitOf, brandKits, type BrandKit } from '../../shared/brand-kit.ts';
import { _buildActivityReportHtml, allTime } from '../../shared/report-document.ts';
import { saveFile } from './files.ts';
import { waitIn } from './wait-in.ts';

/** The cards, and the groups in the preview. */
export let _namReportsData: AccountGroup[] = [];
export let _reportData: AccountGroup[] | undefined;
/** The default kit. */
let brand: BrandKit | undefined;
/** Of two reads of one part only the later one may draw. */
const asked = { cards: 0, choices: 0, preview: 0 };

const windows = [7, 14, 30, 90, 365, allTime].map((days) => ({
  value: String(days),
  label: days === allTime ? 'All time' : `The last ${days} days`,
}));
const groupBy = (): AccountGrouping => (typed('rptGroupBy') || 'nam') as AccountGrouping;
const today = (): string => _zvTodayLocal();
const plain = (name: string): string => name.replace(/[^\p{L}\p{M}\p{N}]/gu, '_');

export async function openAccounts(place: HTMLElement): Promise<void> {
  const load = call('loadReportPreview');
  const choice = { over: true, choices: [] };
  place.innerHTML = html`${card({
    title: 'Account managers',
    actions: select({
      label: 'Days',
      bare: true,
      value: '7',
      choices: windows,
      change: call('loadNamReports'),
      more: { id: 'namReportDays' },
    }),
    body: html`<div id="namReportsContainer"></div>`,
  })}
  ${card({
    title: 'A report to send',
    body: html`<div class="form">
        ${select({ label: 'Days', over: true, value: '7', choices: windows, change: load, more: { id: 'rptDays' } })}
        ${select({ ...choice, label: 'Group by', change: call('onReportGroupByChange'), more: { id: 'rptGroupBy' } })}
        ${select({ ...choice, label: 'Filter', change: load, more: { id: 'rptFilterVal' } })}
      </div>
      <div class="rp-pad">${formFoot('rptExportStatus', button({ label: 'PDF', small: true, press: call('exportReportPdf') }), button({ label: 'Mail as a file', small: true, press: call('exportReportEml') }))}</div>
      <div id="rptPreview"></div>`,
  })}`.text;
  await readAccounts();
}

/** The reports with the brand kit, the groups and the mails that there are by now. */
export async function readAccounts(): Promise<void> {
  const kits = await ask(brandKits, {});
  if (kits.ok) brand = brandKitOf(kits.kits, '');
  await Promise.all([loadNamReports(), populateReportFilters().then(loadReportPreview)]);
}

function documentOf(groups: readonly AccountGroup[], title: string, days: number): string {
  return _buildActivityReportHtml({ title, brand, companies: [], groups, days }, true);
}

export async function loadNamReports(): Promise<void> {
  const turn = ++asked.cards;
  waitIn('namReportsContainer');
  const answer = await ask(accountReport, { days: Number(typed('namReportDays')) || 7 });
  if (turn !== asked.cards) return;
  if (!answer.ok)
    return drawInto(
      'namReportsContainer',
      empty({ text: `Error: ${answer.error}`, action: tryAgain(call('loadNamReports')), alert: true }),
    );
  _namReportsData = answer.nams;
  const cards = answer.nams.map(({ nam, contacts, emails }, at) => {
    const slug = `nam-${at}`;
    return html`${row({
      mark: html`<span id="${slug}-arrow">▸</span>`,
      title: nam,
      detail: `${counted(contacts, 'contact')} · ${counted(emails, 'email')}`,
      press: call('toggleNamReport', slug),
      actions: button({ label: 'PDF', small: true, press: call('downloadNamPdf', at) }),
    })}
      <div id="${slug}-body" hidden></div>`;
  });
  drawInto('namReportsContainer', cards.length ? html`${cards}` : empty({ text: 'No ZUD data in masterlog' }));
}

/** A card is drawn when it is first opened. */
export function toggleNamReport(slug: string): void {
  const [body, arrow] = [document.getElementById(`${slug}-body`), document.getElementById(`${slug}-arrow`)];
  const group = _namReportsData[Number(slug.replace(/^\D+/, ''))];
  if (!body || !group) return;
  body.hidden = !body.hidden;
  if (arrow) arrow.textContent = body.hidden ? '▸' : '▾';
  if (!body.childElementCount) body.innerHTML = _buildActivityReportHtml({ title: group.nam, brand, companies: group.companies }, false);
}

export async function downloadNamPdf(at: number): Promise<void> {
  const group = _namReportsData[at];
  if (!group) return;
  const filename = `NAM_Report_${plain(group.nam)}_${today()}.pdf`;
  const failed = await saveFile(
    accountPdf,
    { html: documentOf([group], group.nam, Number(typed('namReportDays')) || 7), filename },
    filename,
  );
  if (failed) showToast({ kind: 'error', title: `PDF generation failed: ${failed}` });
}

/** The ways to group, and the groups that there ever were. */
export async function populateReportFilters(): Promise<void> {
  const turn = ++asked.choices;
  const answer = await ask(accountReport, { days: allTime, groupBy: groupBy(), namesOnly: true });
  if (!answer.ok || turn !== asked.choices) return;
  const [chosen, value] = [groupBy(), typed('rptFilterVal')];
  const option = (name: string, label: string, selected: boolean): ReturnType<typeof html> =>
    html`<option${attributes({ value: name, selected })}>${label}</option>`;
  drawInto('rptGroupBy', html`${answer.fields.map((key) => option(key, accountGroupings[key], key === chosen))}`);
  const names = answer.nams
    .map(({ nam }) => nam)
    .filter(Boolean)
    .toSorted((a, b) => a.localeCompare(b));
  drawInto('rptFilterVal', html`${option('', 'All', !value)}${names.map((name) => option(name, name, name === value))}`);
}

export async function onReportGroupByChange(): Promise<void> {
  const label = document.querySelector('label[for=rptFilterVal]');
  if (label) label.textContent = `Filter ${accountGroupings[groupBy()]}`;
  const values = document.querySelector<HTMLSelectElement>('#rptFilterVal');
  if (values) values.value = '';
  await populateReportFilters();
  await loadReportPreview();
}

export async function loadReportPreview(): Promise<void> {
  const [turn, days, filterValue] = [++asked.preview, Number(typed('rptDays')) || 7, typed('rptFilterVal')];
  waitIn('rptPreview');
  // A press on PDF right after a change waits for the new figures.
  _reportData = undefined;
  const answer = await ask(accountReport, { days, groupBy: groupBy(), ...(filterValue && { filterValue }) });
  if (turn !== asked.preview) return;
  _reportData = answer.ok ? answer.nams : undefined;
  if (!answer.ok)
    return drawInto(
      'rptPreview',
      empty({ text: `Error loading data: ${answer.error}`, action: tryAgain(call('loadReportPreview')), alert: true }),
    );
  // A frame of its own: the document's styles are for paper.
  const own = {
    title: 'Report preview',
    class: 'rp-frame',
    sandbox: '',
    srcdoc: documentOf(answer.nams, filterValue || 'Activity Report', days),
  };
  drawInto('rptPreview', html`<iframe${attributes(own)}></iframe>`);
}

interface Chosen {
  days: number;
  value: string;
  page: string;
}
async function chosen(): Promise<Chosen | undefined> {
  if (!_reportData) await loadReportPreview();
  if (!_reportData) return undefined;
  const [days, value] = [Number(typed('rptDays')) || 7, typed('rptFilterVal')];
  const groups = _reportData.filter(({ nam }) => !value || nam === value);
  return { days, value, page: documentOf(groups, value || 'Activity Report', days) };
}

export async function exportReportPdf(): Promise<void> {
  const report = await chosen();
  if (!report) return;
  say('rptExportStatus', 'Generating PDF...');
  const filename = `Report_${plain(report.value || 'All')}_${today()}.pdf`;
  const failed = await saveFile(accountPdf, { html: report.page, filename }, filename);
  if (failed) say('rptExportStatus', `✗ ${failed}`, 'late');
  else sayBriefly('rptExportStatus', '✓ PDF downloaded', 3000);
}

export async function exportReportEml(): Promise<void> {
  const report = await chosen();
  if (!report) return;
  const recipient = await _zvAskP('Recipient email?', '', { hint: 'Can be blank — you can fill it in your mail client' });
  if (recipient === null) return;
  const { days, value, page: htmlBody } = report;
  const name = value || 'Activity Report';
  const time = days >= allTime ? 'all time' : `last ${days} days`;
  say('rptExportStatus', 'Generating PDF + EML...');
  const answer = await ask(accountMail, {
    nam: value || 'Custom',
    recipient,
    subject: `${value ? `Weekly Report — ${value}` : name} (${time})`,
    textBody: `${name} — ${time}. See attached PDF or HTML body for the full report.`,
    htmlBody,
    attachPdf: true,
  });
  if (!answer.ok) return say('rptExportStatus', `✗ ${answer.error || 'unknown'}`, 'late');
  const files = [answer.file, answer.pdfSidecar ?? ''].filter(Boolean).map((file) => `out/${file}`);
  say('rptExportStatus', ['✓ Created:', ...files].join('\n'), 'ok');
}
