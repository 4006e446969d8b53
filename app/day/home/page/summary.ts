import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, field, figure, row, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { openList } from '#core/page/kit/list.ts';
import { rowsOf } from '#core/page/kit/selection.ts';
import { holds } from '#core/shared/searched.ts';
import { templateFiles } from '#mail/message-files/shared/routes.ts';
import { generateEmls } from '#mail/templates/shared/message-files.ts';
import { bookSummary, type BookSummary, type PendingContact, type SequenceSummary, type ThinCompany } from '../shared/summary.ts';
import { barRow } from './cards/bodies.ts';

let summaryData: BookSummary | undefined;
/** The addresses of the pending contacts that are picked. */
export const selectedPending: Set<string> = new Set();

const valueOf = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
const percent = (part: number, whole: number): number => (whole ? Math.round((100 * part) / whole) : 0);

export function renderNamChart(byNam: BookSummary['byNam'], total: number): void {
  const managers = Object.entries(byNam).toSorted(([, a], [, b]) => b - a);
  const most = managers[0]?.[1] ?? 0;
  const rows = managers.map(([name, count]) =>
    barRow(name, percent(count, most), html`${count} <span class="muted">${percent(count, total)}%</span>`),
  );
  drawInto('namChart', rows.length ? html`${rows}` : html`<p class="muted">No data</p>`);
}

const stepColours: Partial<Record<string, string>> = {
  initial: 'var(--accent)',
  followup1: '#22c55e',
  followup2: '#f59e0b',
  followup3: '#f97316',
  followup4: '#ef4444',
  followup5: '#8b5cf6',
};

function sequenceHtml({ name, total, stages }: SequenceSummary): Html {
  const bars = stages.map(({ step, count }) => {
    const [label, share] = [step === 'initial' ? 'First step' : step.replace(/^followup/, 'Follow-up '), percent(count, total)];
    return barRow(label, share, String(count), { colour: stepColours[step] ?? 'var(--muted)', inside: share > 15 ? String(count) : '' });
  });
  return html`<p><b>${name}</b> <span class="muted">${total} enrolled</span></p>${bars}`;
}

export function renderSequenceChart(sequences: readonly SequenceSummary[]): void {
  drawInto('sequenceChart', sequences.length ? html`${sequences.map(sequenceHtml)}` : html`<p class="muted">No sequence data</p>`);
}

function companyRow({ name, url, count }: ThinCompany): Html {
  const domain = url.replace(/^\w+:\/\//, '').split('/')[0] ?? '';
  const href = /^https?:\/\//i.test(url) ? url : `https://${domain}`;
  const site = html`<a class="sm" href="${href}" target="_blank" rel="noopener noreferrer">${domain} ↗</a>`;
  const contacts = html`<span class="sm">${figure(count, count === 0 ? 'late' : count < 3 ? 'soon' : '')} ${count === 1 ? 'contact' : 'contacts'}</span>`;
  return row({ title: name, detail: domain, actions: html`${domain && site}${contacts}` });
}

export function renderCompanies(): void {
  const place = document.getElementById('companiesList');
  if (!summaryData || !place) return;
  const wanted = valueOf('sumCompanySearch').toLowerCase();
  openList(place, {
    label: 'Companies with few contacts',
    rows: rowsOf(summaryData.companies.filter(({ name }) => holds(name, wanted))),
    write: companyRow,
    open: ({ id }) => on.openCompanyById(id),
    empty: empty({ text: 'No companies with fewer than 5 contacts' }),
  });
}

export function contactChip(
  { name = '', firstName = '', lastName = '', company, email, emlType, nam }: PendingContact,
  colour: string,
): Html {
  return row({
    title: `${firstName} ${lastName}`.trim() || name,
    detail: [company, email, emlType].filter(Boolean).join(' · '),
    actions: html`${nam && html`<span class="sm" style="color:${colour}">${nam}</span>`}`,
  });
}

export function _summaryGenSync(): void {
  document.getElementById('summaryGenBtn')?.toggleAttribute('disabled', !selectedPending.size || !valueOf('summaryTemplate'));
}

export function togglePending(email: string, inside: HTMLElement): void {
  if (!selectedPending.delete(email)) selectedPending.add(email);
  const tick = inside.closest('label')?.querySelector('input');
  if (tick) tick.checked = selectedPending.has(email);
  _summaryGenSync();
}

function pendingRow(contact: PendingContact): Html {
  const { email } = contact;
  return html`<label class="sum-pending"><input type="checkbox" class="chk" ${selectedPending.has(email) && 'checked'} onchange="${call('togglePending', email, element)}" />${contactChip(contact, 'var(--muted)')}</label>`;
}

/** Writes a message file for each of the picked contacts. */
export async function generateFromSummary(): Promise<void> {
  const contacts = summaryData?.pendingToday.filter(({ email }) => selectedPending.has(email)) ?? [];
  const templateRel = valueOf('summaryTemplate');
  if (!templateRel || !contacts.length) return;
  const pressed = document.querySelector<HTMLButtonElement>('#summaryGenBtn');
  if (pressed) pressed.disabled = true;
  drawInto('summaryGenStatus', html`Generating ${contacts.length} emails...`);
  const made = await ask(generateEmls, { contacts, templateRel, openFolder: true });
  drawInto('summaryGenStatus', made.ok ? html`✓ Generated ${made.generated.length} .eml files in out/` : html`${made.error || 'Error'}`);
  if (pressed) pressed.disabled = false;
  if (made.ok) setTimeout(on.loadSummary, 1500);
}

/** Offers the templates for the picked contacts; a list that can't be read leaves the choice as it was, and says why. */
export async function populateSummaryTemplates(): Promise<void> {
  const [picker, answer] = [document.querySelector<HTMLSelectElement>('#summaryTemplate'), await ask(templateFiles, {})];
  if (!answer.ok) return drawInto('summaryGenStatus', html`${answer.error}`);
  if (!picker) return;
  const { value: chosen } = picker;
  const templates = answer.templates.map(({ rel }) => new Option(rel, rel, false, rel === chosen));
  picker.replaceChildren(new Option('— pick a template —', ''), ...templates);
  _summaryGenSync();
}

/** Drawn again after each generation: the chosen template stays, and so does what came of it. */
function pendingCard(pending: readonly PendingContact[]): Html | '' {
  if (!pending.length) return '';
  const [chosen, said] = [valueOf('summaryTemplate'), document.getElementById('summaryGenStatus')?.textContent];
  const tools = html`<div class="acts">
    ${select({ label: 'Template', bare: true, value: chosen, choices: [chosen], change: call('_summaryGenSync'), more: { id: 'summaryTemplate' } })}
    ${button({ label: 'Generate emails', small: true, kind: 'line', disabled: true, press: call('generateFromSummary'), more: { id: 'summaryGenBtn' } })}
    <span id="summaryGenStatus" class="muted sm" role="status">${said}</span>
  </div>`;
  return card({
    title: 'Pending today',
    count: pending.length,
    body: html`<div class="sum-list">${pending.map(pendingRow)}</div>${tools}`,
  });
}

/** Reads and draws the sections, but only while they are unfolded. */
export async function _dashLoadSummary(): Promise<void> {
  if (!document.querySelector('#dashSummary[open]')) return;
  if (!summaryData) drawInto('dashSummaryBody', waitingRows({ rows: 4, marks: false }));
  const read = await ask(bookSummary, {});
  if (!read.ok) return drawInto('dashSummaryBody', empty({ text: read.error, alert: true, action: tryAgain(call('_dashLoadSummary')) }));
  summaryData = read;
  const more = { id: 'sumCompanySearch', placeholder: 'Search' };
  const search = field({ label: 'Search companies', bare: true, value: valueOf(more.id), input: call('renderCompanies'), more });
  drawInto(
    'dashSummaryBody',
    html`${card({ title: 'Contacts by account manager', body: html`<div id="namChart"></div>` })}
      ${card({ title: 'Companies with few contacts', count: read.companies.length, actions: search, body: html`<div id="companiesList"></div>` })}
      ${card({ title: 'Sequences by step', body: html`<div id="sequenceChart"></div>` })}${pendingCard(read.pendingToday)}`,
  );
  if (read.pendingToday.length) void populateSummaryTemplates();
  renderNamChart(read.byNam, read.total);
  renderCompanies();
  renderSequenceChart(read.sequences);
}
