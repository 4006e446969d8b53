import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, openMenu, row, tryAgain } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import type { TableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type BattleCards, battleCards, competitorChoices, type Faced, type KnowledgeKey, linkDeals } from '../shared/competitor.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    battle?: BattleCards | Refused;
  }
}

const section = 'battle_cards';
/** In the order in which a seller needs them in front of a buyer. */
const parts: readonly (readonly [KnowledgeKey, label: string, accent?: string])[] = [
  ['objections', 'What you will hear'],
  ['objectionHandling', 'Objection handling', 'var(--accent)'],
  ['trapQuestions', 'Trap questions', 'var(--accent)'],
  ['whyWeWin', 'Why we win'],
  ['whyWeLose', 'Why we lose', 'var(--red)'],
  ['weaknesses', 'Weaknesses'],
  ['strengths', 'Strengths'],
  ['pricing', 'Pricing'],
];

export function _bcSec(label: string, body: string, accent = 'var(--muted)'): Html | '' {
  return body.trim() && html`<div><dt class="label" style="color:${accent}">${label}</dt><dd>${body}</dd></div>`;
}

function battleCard({ type, record, isLinked }: Faced, isReadOnly: boolean): Html {
  const { id, name = '', dealsWon = 0, dealsLost = 0, winRate } = record;
  const sections = parts.map(([key, label, accent]) => _bcSec(label, firstText(record, key), accent)).filter(Boolean);
  const action = isLinked
    ? iconButton({ label: `Remove ${name} from this deal`, icon: 'close', small: true, press: call('_bcUnlink', type, id) })
    : button({ label: 'Link', small: true, press: call('_bcLink', type, id), more: { title: 'The deal’s summary names it' } });
  const head = row({
    title: name,
    detail: firstText(record, 'positioning', 'category'),
    figure: dealsWon + dealsLost ? `${dealsWon} won · ${dealsLost} lost` : '',
    detailFigure: winRate === undefined ? '' : `${winRate}% win rate`,
    press: call('_entityOpenLinked', type, id),
    ...(!isReadOnly && { actions: action }),
  });
  return html`${head}${sections.length ? html`<dl class="battle">${sections}</dl>` : html`<p class="hint card-note">Nothing is known of it yet. Open it to research it.</p>`}`;
}

export function _bcHtml(answer: BattleCards | Refused | undefined, isReadOnly = false): Html {
  if (!answer?.ok) return empty({ text: 'Could not load.', action: tryAgain(call('_zvCardRefresh', [section])), alert: true });
  if (answer.noType)
    return empty({
      text: html`<span>No competitor-shaped entity yet. Install the <b>competitor</b> type from the Sales pack (Settings → Industry packs), or add a <code>researchedDate</code> field to a type you already have.</span>`,
      action: button({ label: 'See the Sales pack', small: true, press: call('_vpOpen', 'sales') }),
    });
  if (answer.competitors.length) return html`${answer.competitors.map((competitor) => battleCard(competitor, isReadOnly))}`;
  return empty({
    text: html`<span>No competitor on this deal yet. <b>Link</b> one and their objection handling, trap questions and your win/loss history land here.</span>`,
  });
}

export async function _bcLinkOpen(oppId: string, anchor: Element): Promise<void> {
  const answer = await ask(competitorChoices, {});
  if (!anchor.isConnected || on._currentOppDetail?.id !== oppId) return;
  const choices = (answer.ok ? answer.choices : []).map(({ type, id, name, status }) => ({
    label: name,
    detail: status,
    run: () => _bcLink(type, id),
  }));
  openMenu(
    anchor,
    choices.length ? choices : [{ label: answer.ok ? 'No competitor records yet.' : answer.error, disabled: true }],
    'Competitors',
  );
}

async function change(action: 'link' | 'unlink', type: TableName, id: string): Promise<boolean> {
  const dealId = on._currentOppDetail?.id;
  if (!dealId) return false;
  const answer = await ask(linkDeals, { type, id, oppIds: [dealId], unlink: action === 'unlink' });
  if (answer.ok) await on._zvCardRefresh([section, 'opp_linked']);
  else showToast({ kind: 'error', title: `Could not ${action}`, msg: answer.error });
  return answer.ok;
}

export async function _bcLink(type: TableName, id: string): Promise<void> {
  await change('link', type, id);
}

export async function _bcUnlink(type: TableName, id: string): Promise<void> {
  if (await change('unlink', type, id))
    showToast({ kind: 'success', title: 'Removed from this deal', msg: 'The competitor record itself is untouched.' });
}

registerSection({
  type: section,
  label: 'Battle cards',
  desc: 'For each competitor on the deal: what to answer, what to ask, and how you have fared',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 8, h: 5 },
  fits: ['opportunity'],
  tables: ['competitor'],
  loadEntity: async ({ id }) => ({ battle: await ask(battleCards, { oppId: id }) }),
  count: ({ battle }) => (battle?.ok && battle.competitors.length) || undefined,
  headerActions: (context) =>
    on._isMirror(context) ? '' : button({ label: 'Link', icon: 'link', small: true, press: call('_bcLinkOpen', context.id, element) }),
  renderEntity: (context) => _bcHtml(context.battle, on._isMirror(context)),
});
