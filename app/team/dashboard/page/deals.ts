// Rows of deals, with their grades, and the full report on the account of one.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, trusted, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { companyReport } from '#book/record-page/shared/report-routes.ts';
import { dealRating, type RatedDeal } from '#book/deals/shared/rating-routes.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';

export interface DealOnScreen {
  oppId?: string | undefined;
  companyId?: string | undefined;
  company: string;
}
/** In the order of the rows; a deal that moved three times has three. */
export let _tdDealIx: DealOnScreen[] = [];
export const _tdRatings: { [oppId: string]: RatedDeal } = {};
export const _TD_STAGES: readonly string[] = OPP_STAGES;
const mostGraded = 60;

/** A stage of the user's own stands among the open ones. */
export function _tdStageRank(stage: string): number {
  const name = stage.toLowerCase();
  const listed = _TD_STAGES.findIndex((each) => each.toLowerCase() === name);
  if (listed >= 0) return listed;
  if (name.includes('won')) return _TD_STAGES.length - 2;
  return name.includes('lost') ? _TD_STAGES.length - 1 : _TD_STAGES.length - 2.5;
}

export const clearDeals = (): void => void (_tdDealIx = []);

/** The cells that every deal row ends with: its grade, and the way to the report on its account. */
export function dealEnd(deal: DealOnScreen): { grade: Html; report: Html | '' } {
  const at = _tdDealIx.push(deal) - 1;
  const known = deal.oppId ? _tdRatings[deal.oppId] : undefined;
  return {
    grade: html`<span data-td-grade="${at}">${known && badge(known)}</span>`,
    report: deal.companyId
      ? button({
          label: 'Generate report',
          icon: 'file',
          small: true,
          press: call('_tdDealReport', at, element),
          more: { title: `All that is on file about ${deal.company}` },
        })
      : '',
  };
}

function badge({ grade = '', score }: Partial<RatedDeal>): Html {
  const title = `Deal grade ${grade}${score === undefined ? '' : ` · ${score}/100`}`;
  return html`<span class="pill ${on._gradeColor(grade)}" title="${title}">${grade}</span>`;
}

/** The deals that were graded since the page was last opened; the grades of others show until they are read again. */
const graded = new Set<string>();
export const renewGrades = (): void => graded.clear();

/** Grades the deals on screen, one after the other; one that can't be graded stays without. */
export async function _tdDealGrades(): Promise<void> {
  const rows = _tdDealIx;
  const deals = [...new Set(rows.flatMap(({ oppId }) => oppId || []))].slice(0, mostGraded);
  for (const oppId of deals) {
    if (rows !== _tdDealIx) return;
    const known = graded.has(oppId) && _tdRatings[oppId];
    const rating = known || (await ask(dealRating, { oppId }));
    if (!rating.ok || !rating.grade) continue;
    _tdRatings[oppId] = rating;
    graded.add(oppId);
    for (const [at, row] of rows.entries()) {
      const cell = row.oppId === oppId && rows === _tdDealIx && document.querySelector(`[data-td-grade="${at}"]`);
      if (cell) cell.innerHTML = badge(rating).text;
    }
  }
}

const words = [
  ['contacts', 'contacts'],
  ['opps', 'deals'],
  ['notes', 'notes'],
  ['emails', 'emails'],
] as const;

let asked = 0;
let viewShown = '';
/** The report that shows, in the view where it was asked for: it outlives a redraw of that view. */
let report: { view: string; content: Html } | undefined;

/** The one place for a report, as it stands in a view. */
export function reportPlace(view: string): Html {
  viewShown = view;
  const content = report?.view === view && report.content;
  return html`<div${attributes({ id: 'tdReport', hidden: !content })}>${content}</div>`;
}

function showReport(view: string, content: Html): void {
  report = { view, content };
  const place = view === viewShown && document.getElementById('tdReport');
  if (!place) return;
  place.hidden = false;
  place.innerHTML = content.text;
}

/** The same report that a rep reads, in the dashboard's one place for it. */
export async function _tdDealReport(at: number, pressed: HTMLButtonElement): Promise<void> {
  const { companyId, company } = _tdDealIx[at] ?? {};
  const place = document.getElementById('tdReport');
  if (!companyId || !place) return;
  Object.assign(pressed, { disabled: true, textContent: 'Generating…' });
  const view = viewShown;
  showReport(view, html`<p class="muted td-pad">Generating the report for ${company || 'this account'}…</p>`);
  place.scrollIntoView({ block: 'nearest' });
  const own = ++asked;
  const answer = await ask(companyReport, { companyId, name: company ?? '', mode: 'full' });
  pressed.disabled = false;
  pressed.textContent = answer.ok ? 'Generate again' : 'Generate report';
  // The report of another account was asked for since.
  if (own !== asked) return;
  if (!answer.ok)
    return showReport(view, html`<p class="late td-pad" role="alert">${answer.error || 'Could not generate the report.'}</p>`);
  const { cleanHtml } = await import('#core/page/clean-html.ts');
  const { counts } = answer;
  const basis = counts && html`<p class="hint">${words.map(([key, word]) => `${counts[key] ?? 0} ${word}`).join(' · ')}</p>`;
  showReport(view, html`<article class="td-sheet">${trusted(cleanHtml(answer.html, { drawings: true }).text)}${basis}</article>`);
}
