// Every company with a website, how its last audit went, and a run over those that are ticked.
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { _setLogoState } from '#core/page/footer-line.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog, pageHead, sectionHead, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import {
  auditedCompanies,
  runAudits,
  type AuditChoice,
  type AuditedCompanies,
  type AuditedCompany,
  type AuditFilter,
  type AuditsDone,
  type AuditTaskResult,
} from '../shared/audit-runs.ts';
import { _lhScore, freshnessHtml } from './scores.ts';

export const _lhSelected: Set<string> = new Set();
/** Those that the page lists, by their ids. */
const _lhCompanies = new Map<string, AuditedCompany>();
let total = 0;
let asked = 0;
let failures: Extract<AuditTaskResult, { ok: false }>[] = [];

const filters = [
  { value: 'never', label: 'Never audited' },
  { value: 'stale', label: 'Not for a month' },
  { value: 'all', label: 'All' },
];
const strategies = [
  { value: 'mobile', label: 'On a phone' },
  { value: 'desktop', label: 'On a desktop' },
  { value: 'both', label: 'On both' },
];
const valueOf = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
const place = (id: string): HTMLElement | null => document.getElementById(id);

function pageHtml(): Html {
  const filter = call('filterLighthouse');
  return html`${pageHead({
    title: 'Website audits',
    actions: html`${button({ label: 'Audit many…', press: call('_lhBulkForm') })}${button({ label: 'Audit the ticked', kind: 'primary', press: call('runLighthouseAudits'), more: { id: 'lhRunBtn' } })}
        ${button({ label: 'Stop', press: call('_lhStop'), more: { id: 'lhStopBtn', hidden: true } })}`,
  })}
    <div class="tools audit-tools">
      ${field({ label: 'Search', bare: true, type: 'search', input: filter, more: { id: 'lhSearch', placeholder: 'Search companies…' } })}
      ${select({ label: 'Show', bare: true, value: 'never', choices: filters, change: filter, more: { id: 'lhFilter' } })}
      ${select({ label: 'Audit', bare: true, value: 'mobile', choices: strategies, more: { id: 'lhStrategy' } })}
      <span class="muted" id="lhCount"></span><span class="grow"></span><span id="lhStatus" role="status"></span>
    </div>
    <div id="lhErrors" hidden></div><div id="lhList" class="audit-list">${waitingRows({ title: 'Loading…', rows: 8 })}</div>`;
}

export function openAudits(at: HTMLElement): Promise<void> {
  if (!rewrite(at, pageHtml())) return filterLighthouse();
  _wireLhList();
  return loadLighthouseCompanies();
}

/** Loads the page anew, with nothing ticked. */
export async function loadLighthouseCompanies(): Promise<void> {
  _lhSelected.clear();
  await filterLighthouse();
}

/** The side of the book that shows: work or life. */
function shownSide(): { mode?: string } {
  const mode = new URLSearchParams(on._zvModeQ(true)).get('mode') ?? '';
  return mode ? { mode } : {};
}

/** The companies that pass the search and the filter, some at a time. */
function _lhFilteredCompanies(from: number): Promise<AuditedCompanies | Refused> {
  return ask(auditedCompanies, { q: valueOf('lhSearch'), filter: (valueOf('lhFilter') || 'never') as AuditFilter, from, ...shownSide() });
}

async function load(from: number): Promise<void> {
  const turn = ++asked;
  const answer = await _lhFilteredCompanies(from);
  const list = place('lhList');
  if (turn !== asked || !list) return;
  if (!('companies' in answer))
    return void (list.innerHTML = empty({
      text: `Could not load companies: ${answer.error}`,
      action: tryAgain(call('loadLighthouseCompanies')),
      alert: true,
    }).text);
  if (!from) _lhCompanies.clear();
  for (const company of answer.companies) _lhCompanies.set(company.id, company);
  total = answer.total;
  place('lhStopBtn')?.toggleAttribute('hidden', !answer.isRunning && !on._lhRunning);
  const more = total - _lhCompanies.size;
  const next =
    more > 0 && html`<p class="note-ways">${button({ label: `Show more of ${total}`, small: true, press: call('_lhMore') })}</p>`;
  const rows = html`${[..._lhCompanies.values()].map(_lhCard)}${next}`;
  rewrite(list, _lhCompanies.size ? rows : empty({ text: 'No companies match this filter.' }));
  _lhUpdateCount();
}

export const filterLighthouse = (): Promise<void> => load(0);
export const _lhMore = (): Promise<void> => load(_lhCompanies.size);

function _lhCard({ id, name, url, _latest }: AuditedCompany): Html {
  const { performance, accessibility, bestPractices, seo } = _latest ?? {};
  const scores = [
    _lhScore('Performance', performance),
    _lhScore('Accessibility', accessibility),
    _lhScore('Best practices', bestPractices),
    _lhScore('SEO', seo),
  ].filter(Boolean);
  const tick = { type: 'checkbox', class: 'chk', 'data-lh-id': id, checked: _lhSelected.has(id), 'aria-label': `Audit ${name || url}` };
  return html`<div class="li can-press"><input${attributes(tick)} />
    <button type="button" class="two" onclick="${call('_openEntityPage', 'company', id)}"><span><span class="cut">${name || '(no name)'}</span></span><span><span class="cut">${url}</span></span></button>
    <span class="audit-age">${freshnessHtml(_latest)}</span><span class="audit-scores">${scores.length ? scores : html`<span class="muted sm">No scores yet</span>`}</span></div>`;
}

/** Keeps what is ticked in the list, however often that is drawn. */
function _wireLhList(): void {
  place('lhList')?.addEventListener('change', ({ target }) => {
    const { checked, dataset } = target as HTMLInputElement;
    const id = dataset['lhId'];
    if (!id) return;
    if (checked) _lhSelected.add(id);
    else _lhSelected.delete(id);
    wasTouched(place('lhList'));
    _lhUpdateCount();
  });
}

function _lhUpdateCount(): void {
  const count = place('lhCount');
  const words = [counted(total, 'company', 'companies'), _lhSelected.size && `${_lhSelected.size} ticked`].filter(Boolean).join(' · ');
  if (count) rewrite(count, html`${words}`);
}

function say(text: string, tone: string, forMs = 0): void {
  const line = place('lhStatus');
  if (!line) return;
  Object.assign(line, { textContent: text, className: tone });
  line.style.color = '';
  if (forMs) setTimeout(() => line.textContent === text && line.replaceChildren(), forMs);
}

const wayOf = (strategy: string): Pick<AuditChoice, 'both' | 'strategy'> =>
  strategy === 'both' ? { both: true } : { strategy: strategy === 'desktop' ? 'desktop' : 'mobile' };

function setRunning(isRunning: boolean): void {
  Object.assign(on, { _lhRunning: isRunning, ...(isRunning && { _lhAuditCount: 0, _lhEmlCount: 0 }) });
  const [run, stop] = [place('lhRunBtn') as HTMLButtonElement | null, place('lhStopBtn')];
  if (run) run.disabled = isRunning;
  if (stop) stop.hidden = !isRunning;
  _setLogoState(isRunning ? 'running' : 'idle');
}

const counts = ({ succeeded, errors }: AuditsDone): string => `${succeeded} succeeded, ${counted(errors, 'error')}`;

const endOf = ({ total: tasks, results }: AuditsDone, done: string): string =>
  results.length < tasks ? `Stopped after ${results.length} of ${counted(tasks, 'audit')}` : done;

/** Stops the run, also one that another window or a timer began. */
export function _lhStop(): Promise<void> {
  on._lhRunning = true;
  return on.stopRun();
}

/** Audits the ticked companies, and lists every failure with its reason. */
export async function runLighthouseAudits(): Promise<void> {
  if (on._lhRunning) return;
  if (!_lhSelected.size)
    return void showToast({ kind: 'info', title: 'Nothing ticked', msg: 'Tick companies under Website audits first.' });
  const companyIds = [..._lhSelected];
  setRunning(true);
  say(`Auditing ${counted(companyIds.length, 'company', 'companies')}…`, 'soon');
  _lhRenderErrors([]);
  const answer = await ask(runAudits, { companyIds, ...wayOf(valueOf('lhStrategy')) });
  setRunning(false);
  if (!answer.ok) {
    say(answer.error, 'late', 8000);
    showToast({ kind: 'error', title: 'Audit run failed', msg: answer.error });
    // Another run may stand in the way, which can be stopped here.
    return filterLighthouse();
  }
  const { succeeded, errors, total: tasks, summary, results } = answer;
  _lhRenderErrors(results);
  const failed = errors ? `, ${counted(errors, 'error')}` : '';
  say(`${succeeded} audited${failed} (${counted(tasks, 'task')})`, errors ? 'soon' : 'green', 10_000);
  showToast({ kind: errors ? 'warning' : 'success', title: endOf(answer, 'Lighthouse audits complete'), msg: summary || counts(answer) });
  await loadLighthouseCompanies();
}

const nameOf = ({ companyName, companyId }: { companyName?: string; companyId?: string }): string => companyName || companyId || 'Unknown';

export function _lhRenderErrors(results: readonly AuditTaskResult[]): void {
  failures = results.filter((result) => !result.ok);
  const box = place('lhErrors');
  if (!box) return;
  box.hidden = !failures.length;
  const copy = button({ label: 'Copy all', small: true, press: call('_lhCopyErrors') });
  const line = (failure: (typeof failures)[number]): Html =>
    html`<div class="li"><span class="cut audit-who" title="${[nameOf(failure), failure.url].filter(Boolean).join(' · ')}">${nameOf(failure)}</span>
      <span class="muted sm">${failure.strategy}</span><span class="grow cut" title="${failure.error}">${failure.error || 'Unknown error (runner returned no message)'}</span></div>`;
  box.innerHTML = failures.length
    ? html`${sectionHead({ title: counted(failures.length, 'audit failed', 'audits failed'), actions: copy })}
        <p class="muted sm">URL, strategy, and exact error for each.</p>${failures.map(line)}`.text
    : '';
}

export async function _lhCopyErrors(): Promise<void> {
  const lines = failures.map(
    (failure) => `${nameOf(failure)}${failure.url ? ` (${failure.url})` : ''} [${failure.strategy}]: ${failure.error}`,
  );
  const isCopied = await copyText(lines.join('\n'));
  showToast(isCopied ? { kind: 'success', title: `Copied ${counted(failures.length, 'error')}` } : { kind: 'error', title: 'Not copied' });
}

const backends = [
  { value: '', label: 'As set in the settings' },
  { value: 'api', label: 'Google PageSpeed' },
  { value: 'local', label: 'A browser on this computer' },
];

/** Audits all companies of one kind, however many there are. */
export function _lhBulkForm(): void {
  openDialog({
    title: 'Audit many websites',
    width: 460,
    body: html`<div class="form">
      ${select({ label: 'Which companies', over: true, full: true, value: 'never', choices: filters, change: call('_lhBulkCount'), more: { id: 'bulkPsiFilter' } })}
      ${select({ label: 'How', over: true, full: true, value: 'mobile', choices: strategies, more: { id: 'bulkPsiStrategy' } })}
      ${select({ label: 'Run by', over: true, full: true, value: '', choices: backends, more: { id: 'bulkPsiBackend' } })}
      <div class="full"><p id="bulkPsiStatus" role="status"></p></div></div>`,
    actions: [
      button({ label: 'Close', press: call('_dialogClose', element) }),
      button({ label: 'Run', kind: 'primary', press: call('runBulkLighthouse') }),
    ],
  });
  void _lhBulkCount();
}

/** Tells how many companies the run would audit. */
export async function _lhBulkCount(): Promise<void> {
  const filter = valueOf('bulkPsiFilter') as AuditFilter;
  const answer = await ask(auditedCompanies, { filter, ...shownSide() });
  const line = place('bulkPsiStatus');
  if (!line || !('total' in answer) || on._lhRunning || valueOf('bulkPsiFilter') !== filter) return;
  Object.assign(line, { textContent: counted(answer.total, 'company', 'companies'), className: 'muted' });
}

export async function runBulkLighthouse(): Promise<void> {
  if (on._lhRunning) return void showToast('Websites are being audited already.');
  const [filter, strategy, backend] = [
    valueOf('bulkPsiFilter') || 'never',
    valueOf('bulkPsiStrategy') || 'mobile',
    valueOf('bulkPsiBackend'),
  ];
  const tell = (text: string, tone: string): void =>
    void Object.assign(place('bulkPsiStatus') ?? {}, { textContent: text, className: tone });
  const id = 'lh-bulk';
  setRunning(true);
  tell('Running...', 'soon');
  const msg = `Filter: ${filter} · Strategy: ${strategy} · Watch progress in the run log`;
  showToast({ id, kind: 'loading', title: 'Bulk Lighthouse audits running', msg, persistent: true });
  const more = { ...shownSide(), ...wayOf(strategy), ...(backend && { backend: backend as 'api' }) };
  const answer = await ask(runAudits, { filter: filter as AuditFilter, ...more });
  setRunning(false);
  dismissToast(id);
  if (!answer.ok) {
    tell(answer.error, 'late');
    return void showToast({ id, kind: 'error', title: 'Bulk audit failed', msg: answer.error });
  }
  const { succeeded, errors, summary } = answer;
  tell(summary, errors ? (succeeded ? 'soon' : 'late') : 'green');
  _lhRenderErrors(answer.results);
  showToast({ id, kind: errors ? 'warning' : 'success', title: endOf(answer, 'Bulk audits complete'), msg: summary || counts(answer) });
  if (place('lhList')) await filterLighthouse();
}
