import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton, row } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf, _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _oppReasonFields } from '../../shared/close-reason.ts';
import { beganAt } from '../../shared/closed-at.ts';
import { updateDeal, type Updated } from '../../shared/deal-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { _closedDayOf, historyOf, isClosing, isWon, OPP_STAGES, stageName, staysClosed } from '../../shared/stages.ts';
import { _oppReasonAsk } from './close-reason.ts';
import { openDeal } from './open-deal.ts';

const day = 86_400_000;
type Moved = Extract<Updated, { ok: true }>;

/** Moves a deal; a stage that closes it asks for the reason first. Null when the user thought better of it. */
export async function moveDeal(oppId: string, stage: string): Promise<Updated | null> {
  const reason = isClosing(stage) ? await _oppReasonAsk(stage) : '';
  return reason === null ? null : ask(updateDeal, { action: 'update', oppId, updates: { stage, ..._oppReasonFields(stage, reason) } });
}

/** Says where a deal was moved, with a press that takes it back: it has then stood there all the while. */
export function sayMoved(title: string, { opp, was }: Moved): void {
  const { id } = opp;
  const said = { kind: 'success', title } as const;
  if (!was) return void showToast(said);
  async function moveBack(): Promise<void> {
    const answer = await ask(updateDeal, { action: 'update', oppId: id, updates: was!, from: stageName(opp) });
    if (!answer.ok) showToast({ kind: 'error', title: 'Could not move it back', msg: answer.error });
    else if (openDeal()?.id === id) await on.loadEntity('opportunity', id);
  }
  offerUndo(said, moveBack, `moved-${id}`);
}

/** Moves a deal from wherever it is shown, and says how that went. False where it stays in its stage. */
export async function _oppMove(oppId: string, stage: string): Promise<boolean> {
  const answer = await moveDeal(oppId, stage);
  if (!answer) return false;
  if (!answer.ok) {
    const title = answer.locked ? 'Locked' : 'Could not update stage';
    showToast({ kind: 'error', title, msg: answer.error || 'This stage is locked.' });
    return false;
  }
  sayMoved(`Stage → ${stage}`, answer);
  await Promise.all([answer.closedWon && on._productLinkModal(answer), on.loadEntity('opportunity', oppId)]);
  return true;
}

export async function _oppSetStage(stage: string): Promise<void> {
  const deal = openDeal();
  if (!deal || stage === stageName(deal)) return;
  if (isClosing(deal.stage)) return void showToast({ kind: 'info', title: 'Locked', msg: staysClosed(deal) });
  await _oppMove(deal.id, stage);
}

const startOf = (deal: Opportunity): string => _cfDayOf(beganAt(deal));

/** Sets or clears the day from which a deal's reports and cycle time run. */
export async function _oppEditStarted(): Promise<void> {
  const deal = openDeal();
  if (!deal) return;
  const hint = `The real-world start — the first meeting, the RFP, the day it became a deal. Reports and cycle time use THIS date; the record’s own creation stamp (${_cfDayOf(deal.createdAt ?? '')}) is kept as-is.`;
  const typed = (await _zvAskP('When did this deal actually start?', startOf(deal), { type: 'date', hint }))?.trim();
  if (typed === undefined) return;
  const noon = Date.parse(`${typed}T12:00`);
  if (typed && Number.isNaN(noon))
    return void showToast({ kind: 'error', title: 'That date did not parse', msg: 'Use the picker, or YYYY-MM-DD.' });
  if (noon > Date.now() + day)
    return void showToast({ kind: 'error', title: 'That start date is in the future', msg: 'A deal cannot have started after today.' });
  const answer = await ask(updateDeal, { action: 'update', oppId: deal.id, updates: { startedAt: typed && new Date(noon).toISOString() } });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save the start date', msg: answer.error });
  if (typed)
    showToast({ kind: 'success', title: `Start date set — ${typed}`, msg: 'The timeline, cycle time and deal report now run from here.' });
  else showToast({ kind: 'success', title: 'Start date cleared', msg: 'Back to the record’s creation date.' });
  await on.loadEntity('opportunity', deal.id);
}

const openStages = OPP_STAGES.filter((stage) => !isClosing(stage));
const daysBetween = (from: string, to: string): string =>
  counted(Math.max(0, Math.round((Date.parse(to) - Date.parse(from)) / day)), 'day');

/** Within a year the month says which one is meant, and a narrow step has no room for more. */
function enteredOn(at: string): string {
  return nearDay(at, Date.now() - Date.parse(at) < 300 * day ? new Date(at) : undefined);
}

/** The five open stages, each with the day on which the deal came there. A lost deal shows how far it got. */
function steps(deal: Opportunity, isReadOnly: boolean): Html {
  const history = historyOf(deal);
  const lastOpen = isClosing(deal.stage) ? (history.at(-1)?.from ?? history.at(-2)?.stage ?? '') : stageName(deal);
  const reached = isWon(deal) ? openStages.length : openStages.indexOf(lastOpen);
  const step = (stage: string, at: number): Html => {
    const own = {
      type: 'button',
      class: at <= reached ? 'on' : undefined,
      'aria-current': stage === stageName(deal) && 'step',
      title: stage,
      disabled: isReadOnly,
      onclick: call('_oppSetStage', stage),
    };
    const entered = at <= reached && history.findLast((change) => change.stage === stage)?.at;
    return html`<button${attributes(own)}><span class="cut">${stage.replace('Customer ', '')}</span><span class="num">${entered && enteredOn(entered)}</span></button>`;
  };
  return html`<div class="deal-steps ${isClosing(deal.stage) && (isWon(deal) ? 'won' : 'lost')}" role="group" aria-label="Stage">${openStages.map(step)}</div>`;
}

function timeline(context: CardContext): Html {
  const deal = context.record as Opportunity;
  const isReadOnly = context.mode === 'room' || on._isMirror(context);
  const edit = (label: string, name: '_oppEditStarted' | '_oppReasonEdit'): { actions?: Html } =>
    isReadOnly ? {} : { actions: iconButton({ label, icon: 'pencil', small: true, press: call(name) }) };
  const [started, today, closed] = [startOf(deal), _zvTodayLocal(), isClosing(deal.stage) && _closedDayOf(deal)];
  const entered = _cfDayOf(deal.stageEnteredAt ?? '') || started;
  const reason = [...new Set([deal.closeReason, deal.wonReason || deal.lostReason])].filter(Boolean).join(' · ');
  const state =
    closed === false
      ? row({ title: stageName(deal), detail: entered && `For ${daysBetween(entered, today)}` })
      : row({
          title: `${stageName(deal)}${closed && `, ${nearDay(closed)}`}`,
          detail: reason || 'No reason given',
          ...edit('Edit the reason', '_oppReasonEdit'),
        });
  const since = row({
    title: started ? `Started ${nearDay(started)}` : 'No start date',
    detail: started && (closed ? `${daysBetween(started, closed)} to the close` : `Open for ${daysBetween(started, today)}`),
    ...edit('Set the real start date', '_oppEditStarted'),
  });
  return html`${steps(deal, isReadOnly)}${state}${since}`;
}

registerSection({
  type: 'opp_stage',
  label: 'Deal Stage',
  labelEntity: 'Deal Stage',
  desc: 'Stage progress timeline',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 2 },
  fits: ['opportunity'],
  headerActions: (context) =>
    on._isMirror(context) || isClosing(context.record['stage'])
      ? ''
      : html`${OPP_STAGES.filter(isClosing).map((stage) => button({ label: stage, small: true, press: call('_oppSetStage', stage) }))}`,
  renderEntity: timeline,
});
