// The mutual action plan, which both sides tick off.
import { attributes, html, type Html } from '#core/page/html.ts';
import { isUnwritten } from '#zones/hub/shared/blocks.ts';
import type { PlanStep, TimelineEvent, ZonePayload } from '#zones/hub/shared/payload.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { act, element } from '../base/act.ts';
import { busy } from '../base/controls.ts';
import { monthAndDay, nowText } from '../base/dates.ts';
import { sendAct } from '../base/live.ts';
import { asLink, button, dotted, fold, meter, type Markup } from '../base/markup.ts';
import { blocksOf, rowsShown } from '../base/shown.ts';
import { _whoName, redraw, zone } from '../base/state.ts';

/** What a reader said of a step, unless the seller has ticked or opened it since. */
function saidOf({ id = '', doneAt = '' }: PlanStep): (typeof zone.TASKSTATE)[string] | undefined {
  const said = zone.TASKSTATE[id];
  return said && said.at > doneAt ? said : undefined;
}

function stepsOf(payload: ZonePayload): PlanStep[] {
  const steps: PlanStep[] = rowsShown(payload, 'tasks') ?? payload.tasks ?? [];
  return steps
    .filter(({ label }) => label)
    .map((step, at) => {
      const id = step.id || `t${at}`;
      return { ...step, id, done: saidOf({ ...step, id })?.done ?? step.done };
    });
}

function step({ id = '', label, due, done }: PlanStep): Html {
  const by = done && zone.TASKSTATE[id]?.done && zone.TASKSTATE[id].name;
  return html`<li data-key="${id}"><label>
    <input type="checkbox" onchange="${act('toggleTask', element, id)}"${attributes({ checked: Boolean(done) })}>
    <span>${label}<small>${dotted(monthAndDay(due), by !== 'Prospect' && by)}</small></span>
  </label></li>`;
}

/** What has happened already stands before the steps. A call leads to its notes, where the page has these. */
function pastEvent({ id, title, at, txId }: TimelineEvent, noted: ReadonlySet<unknown>): Html {
  const call = [id, txId].find((one) => one && noted.has(one));
  const words = call ? button(title, act('aeGo', call), asLink) : title;
  return html`<li class="zp-past" data-key="${id}"><span>${words}<small>${monthAndDay(at)}</small></span></li>`;
}

/** With more behind them, the latest stand before the steps: a reader comes for what is next. */
const mostPast = 4;

export function planStrip(payload: ZonePayload, goal: Markup): Markup {
  const steps = stepsOf(payload);
  const events = (payload.autoEvents ?? []).toSorted((a, b) => a.at.localeCompare(b.at));
  const written = blocksOf(payload).filter((block) => !isUnwritten(block));
  const noted = new Set(written.flatMap(({ calls = [], callIds = [] }) => [...calls.map(({ id }) => id), ...callIds]));
  const past = events.map((event) => pastEvent(event, noted));
  const earlier = past.length > mostPast ? past.splice(0, past.length - mostPast + 1) : [];
  const done = steps.filter((one) => one.done).length;
  if (!steps.length && !events.length && !goal) return '';
  const title = titleOf(blocksOf(payload).find(({ kind }) => kind === 'tasks') ?? { kind: 'tasks' });
  const progress = steps.length
    ? html`<div class="zp-progress"><p class="zp-label">${title}</p><span><b>${done}</b> of ${steps.length} complete</span>${meter((done / steps.length) * 100)}</div>`
    : events.length > 0 && html`<p class="zp-label">So far</p>`;
  return html`<div class="zp-plan"><div class="zp-title">${progress}${goal}</div>
    ${earlier.length > 0 && fold(`Earlier (${earlier.length})`, html`<ol class="zp-steps">${earlier}</ol>`)}
    <ol class="zp-steps">${past}${steps.map(step)}</ol></div>`;
}

export async function toggleTask(box: HTMLInputElement, taskId: string): Promise<void> {
  const done = box.checked;
  const name = _whoName() || 'Prospect';
  const answer = await busy(box, '', sendAct({ kind: 'task', taskId, done, name }));
  if (answer.ok) zone.TASKSTATE[taskId] = { done, name, at: answer.at || nowText() };
  else box.checked = !done;
  redraw();
}
