import { ask, noServer } from '#core/page/ask.ts';
import { longWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { tellWhile } from '#core/page/toast.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { analyzeCompany, auditSite } from '../../shared/analysis.ts';

function finding(line: string): Html {
  const colon = line.indexOf(':');
  const isLabelled = colon >= 1 && colon <= 13;
  return html`<p>${isLabelled ? html`<b>${line.slice(0, colon)}</b>${line.slice(colon)}` : line}</p>`;
}

/** Why an account fits or doesn't, one finding a line, and the day on which that was looked at. */
export function _fmtIcpFit(text: string | null | undefined, date?: string): Html | '' {
  const lines = (text ?? '').split('\n').filter((line) => line.trim());
  return lines.length ? html`<div class="fit">${lines.map(finding)}${date && html`<p class="muted sm">Analyzed ${date}</p>`}</div>` : '';
}

function why({ error }: { error: string }, otherwise: string): string {
  return error && error !== noServer ? error : otherwise;
}

/** Shows the stored result wherever the page shows it; false when another page is open by now. */
async function showStored(companyId: string): Promise<boolean> {
  const open = on._entityDetailState;
  if (open?.type !== 'company' || open.id !== companyId) return false;
  await on._entityReloadRecord();
  return true;
}

/** Looks at the fit from the head of a company's page. */
export async function _icpPillClick(companyId: string, name: string, url: string): Promise<void> {
  const answer = await tellWhile({ kind: 'info', title: 'Analyzing ICP fit—' }, ask(analyzeCompany, { companyId, name, url }));
  if (!answer.ok) return void on.showToast({ kind: 'error', title: why(answer, 'Could not analyze') });
  const score = Number.isFinite(answer.icpScore) ? ` (${answer.icpScore}/100)` : '';
  on.showToast({ kind: 'success', title: `ICP fit ${answer.icpGrade}${score}` });
  await showStored(companyId);
}

export interface FitOf {
  companyId: string;
  name: string;
  url: string;
  /** The id of the element that takes the result. */
  area: string;
}

export function fitButton(label: string, { companyId, name, url, area }: FitOf): Html {
  return button({
    label,
    icon: 'sparkle',
    small: true,
    press: call('_analysisFit', element),
    more: { 'data-id': companyId, 'data-name': name, 'data-url': url, 'data-area': area },
  });
}

/** The area after a wait, in which a mail or a call may have had the card drawn anew; none where another company's page is open. */
function areaNow(before: HTMLElement, companyId: string): HTMLElement | null {
  if (before.isConnected) return before;
  const ofCompany = document.querySelector(`button[data-area="${CSS.escape(before.id)}"][data-id="${CSS.escape(companyId)}"]`);
  return ofCompany && document.getElementById(before.id);
}

/** Looks at the fit from the card, into the area that the button names. */
export async function _analysisFit(pressed: HTMLButtonElement): Promise<void> {
  const { id: companyId = '', name = '', url = '', area: areaId = '' } = pressed.dataset;
  const before = document.getElementById(areaId);
  if (!before) return;
  before.innerHTML = html`<p class="muted">Analyzing…</p>`.text;
  const work = longWork(pressed, 'Analyzing…');
  const answer = await ask(analyzeCompany, { companyId, name, url });
  work.done();
  if (answer.ok && (await showStored(companyId))) return;
  const area = areaNow(before, companyId);
  if (!area) return;
  if (!answer.ok) area.innerHTML = html`<p class="late" role="alert">${why(answer, 'Could not analyze.')}</p>`.text;
  else {
    const today = _cfDayOf(new Date().toISOString());
    area.innerHTML =
      html`${_fmtIcpFit(answer.fit, today) || 'No summary.'}${fitButton('Re-analyze', { companyId, name, url, area: areaId })}`.text;
  }
}

/** Has the company's website audited; that takes half a minute. */
export async function _analysisAudit(companyId: string, url: string, pressed: HTMLButtonElement): Promise<void> {
  const work = longWork(pressed, 'Auditing…');
  const answer = await ask(auditSite, { entityType: 'company', entityId: companyId, url });
  work.done();
  if (!answer.ok) on.showToast({ kind: 'error', title: 'The website was not audited', msg: answer.error });
  await on._zvCardRefresh(['analysis']);
}
