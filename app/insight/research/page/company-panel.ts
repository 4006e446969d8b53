// The last stored audit of the company that is open, with its history.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, iconButton, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { domOf } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { scoresOf } from '#book/companies/shared/analysis.ts';
import { auditCompany, latestAudit, storedAudits, type AuditedFields, type PsiAudit } from '../shared/audit-runs.ts';
import { _psiBadge } from './scores.ts';

function openCompany(): { id: string; name: string } {
  const { type, id = '', record = {} } = on._entityDetailState ?? {};
  if (type === 'company') return { id, name: firstText(record, 'companyName', 'name') };
  return { id: on._zvCurCompanyId(), name: '' };
}

type Latest = Pick<PsiAudit, 'ranAt' | 'strategy' | 'performance' | 'accessibility' | 'bestPractices' | 'seo'> & { backend?: string };

/** The audit that was run from the record's card, where it is the newer one. */
function newest(stored: PsiAudit | undefined): Latest | undefined {
  const record = (on._entityDetailState?.record ?? {}) as AuditedFields;
  const { mobile, desktop, url = '', ranAt = '' } = record.lighthouse ?? {};
  // Without another, it may be of a website that the company no longer has.
  if (stored ? ranAt <= stored.ranAt : domOf(url) !== domOf(firstText(record, 'companyUrl', 'url'))) return stored;
  const [strategy, card] = mobile && !mobile.error ? (['mobile', mobile] as const) : (['desktop', desktop] as const);
  return card && !card.error ? { ranAt, strategy, ...scoresOf(card) } : stored;
}

/** Asks for the latest audit, and shows it unless another company is open by then. */
export async function loadCompanyPsi(): Promise<void> {
  if (!document.getElementById('companyPsiPanel')) return;
  const { id } = openCompany();
  const answer = id ? await ask(latestAudit, { companyId: id }) : {};
  const stored = 'audit' in answer ? answer.audit : undefined;
  if (openCompany().id === id) renderCompanyPsi(newest(stored), Boolean(stored));
}

const nameOf = (strategy: string): string => (strategy === 'desktop' ? 'Desktop' : 'Mobile');

export function renderCompanyPsi(audit?: Latest | null, hasHistory = true): void {
  const panel = document.getElementById('companyPsiPanel');
  if (!panel) return;
  const press = call('runCompanyLighthouse');
  if (!audit) {
    const run = button({ label: 'Run', small: true, press, more: { id: 'companyLighthouseBtn' } });
    return void (panel.innerHTML = html`<span class="muted">No audit yet</span><span class="grow"></span>${run}`.text);
  }
  const { performance, accessibility, bestPractices, seo, ranAt, strategy, backend } = audit;
  const at = new Date(ranAt);
  panel.innerHTML =
    html`${_psiBadge('Perf', performance, true)}${_psiBadge('A11y', accessibility, true)}${_psiBadge('Best', bestPractices, true)}${_psiBadge('SEO', seo, true)}
    <span class="grow"></span><span class="num muted sm" title="${[nameOf(strategy), backend, at.toLocaleString()].filter(Boolean).join(' · ')}">${nearDay(at)}</span>
    ${iconButton({ label: 'Re-run audit', icon: 'refresh', small: true, press, more: { id: 'companyLighthouseBtn' } })}
    ${hasHistory && iconButton({ label: 'History', icon: 'history', small: true, press: call('showCompanyPsiHistory') })}`.text;
}

export async function runCompanyLighthouse(): Promise<void> {
  const { id: companyId } = openCompany();
  const pressed = document.querySelector<HTMLButtonElement>('#companyLighthouseBtn');
  if (!companyId || pressed?.disabled) return;
  const before = pressed?.innerHTML ?? '';
  if (pressed) Object.assign(pressed, { disabled: true, textContent: 'Running…' });
  await on.getEnabledWidgets(true);
  const strategy = on.widgetConfig('lighthouse')['strategy'] === 'desktop' ? 'desktop' : 'mobile';
  const answer = await ask(auditCompany, { companyId, strategy });
  if (pressed) {
    pressed.disabled = false;
    pressed.innerHTML = before;
  }
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The website was not audited', msg: answer.error });
  if (openCompany().id === companyId) renderCompanyPsi(answer.audit);
}

export async function showCompanyPsiHistory(): Promise<void> {
  const { id, name } = openCompany();
  if (!id) return;
  const answer = await ask(storedAudits, { companyId: id });
  if (!('audits' in answer)) return void showToast({ kind: 'error', title: 'The history could not be read', msg: answer.error });
  const { audits } = answer;
  const line = ({ ranAt, strategy, performance, accessibility, bestPractices, seo }: PsiAudit) =>
    html`<tr><td class="num">${ranAt ? new Date(ranAt).toLocaleString() : '?'}</td><td>${nameOf(strategy)}</td>
      ${[performance, accessibility, bestPractices, seo].map((score) => html`<td class="r num">${score ?? '—'}</td>`)}</tr>`;
  const heads = ['When', 'On', 'Perf', 'A11y', 'Best', 'SEO'].map((head, at) => html`<th class="${at > 1 ? 'r' : ''}">${head}</th>`);
  openDialog({
    title: `Audit history for ${name || '?'} (${audits.length} ${audits.length === 1 ? 'run' : 'runs'})`,
    width: 560,
    body: audits.length
      ? html`<table class="audit-history"><thead><tr>${heads}</tr></thead><tbody>${audits.map(line)}</tbody></table>`
      : html`<p class="muted">No audits yet for this company.</p>`,
  });
}
