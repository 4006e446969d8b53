import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton, type IconKey, openMenu } from '#core/page/kit.ts';
import type { MenuEntry } from '#core/page/kit/menu.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { choiceFields } from '../../shared/summary-fields.ts';
import { contractActions } from '../card/menu.ts';
import { deleteOppDetail, openDeal } from './open-deal.ts';

function reportLabel({ stage = '' }: Opportunity): string {
  return /closed won/i.test(stage) ? 'Win report' : /closed lost/i.test(stage) ? 'Loss report' : 'Report';
}

export function _oppDetailsMenu(anchor: Element): void {
  const deal = openDeal();
  const removal: MenuEntry = { label: 'Delete this opportunity', icon: 'trash', danger: true, run: deleteOppDetail };
  openMenu(anchor, [...(deal ? contractActions(deal) : []), removal], 'Details');
}

/** The buttons in the head of a deal's details card; `design` is the record page's own. */
export function _oppDetailsActions(deal: Opportunity, design: Html): Html {
  const action = (label: string, icon: IconKey, press: ReturnType<typeof call>, title = label): Html =>
    iconButton({ label, icon, small: true, press, more: { title } });
  const tip =
    'AI deal report — a closed deal gets the post-close win/loss retrospective (no next steps); an open one gets the current-state read';
  return html`<span class="row">${action(reportLabel(deal), 'file', call('_zvOppReport', deal.id), tip)}
    ${action('Deal rating', 'gauge', call('_oppDealModal', deal.id), 'Deal rating and summary')}${design}
    ${action('Edit', 'pencil', call('toggleOppDetailEdit', true))}${action('More', 'more', call('_oppDetailsMenu', element))}</span>`;
}

/** How firm the deal is, as far as the seller has said. */
export function _oppAnalysisCard({ dealGrade, dealScore, dealSummary = {} }: Opportunity): Html | '' {
  const answered = choiceFields.filter(({ key, options }) => options.includes(dealSummary[key] ?? ''));
  if (!answered.length) return '';
  const answers = answered.map(({ key, label }) => html`<span class="grade">${label} <b>${dealSummary[key]}</b></span>`);
  return html`<p class="grades">${dealGrade && on._scorePill('Deal', dealGrade, Number(dealScore))}${answers}</p>`;
}
