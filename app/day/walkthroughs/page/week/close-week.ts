/** Closes the week: what slipped is moved, done or dropped, and quiet deals get a next step. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, facts, field, row } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { closeWeek, type QuietDeal, readWeek, type SlippedTask, type Week, type WeekPlan } from '../../shared/close-week.ts';
import { _zvsWizFlow, type FlowState, partsOf, type Walkthrough, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';

type Act = 'move' | 'done' | 'drop';
interface NextStep {
  on: boolean;
  subject: string;
  due: string;
}
interface State extends FlowState {
  o: {
    d: Week;
    /** By the task's id; one without an entry stays as it is. */
    act: { [taskId: string]: Act };
    moveTo: string;
    next: { [dealId: string]: NextStep };
  };
}
type Options = State['o'];

function optionsFor(d: Week): Options {
  const due = d.week.nextMonday;
  const step = ({ name, company, hasTask }: QuietDeal): NextStep => ({
    on: !hasTask,
    subject: `Call ${company || 'them'} about ${name || 'the deal'}`,
    due,
  });
  return { d, act: {}, moveTo: due, next: Object.fromEntries(d.stalling.map((deal) => [deal.id, step(deal)])) };
}

function planOf({ d, act, moveTo, next }: Options): Required<WeekPlan> & { any: boolean } {
  const those = (wanted: Act): string[] => d.slipped.flatMap(({ id }) => (act[id] === wanted ? id : []));
  const plan = {
    reschedule: those('move').map((id) => ({ id, dueDate: moveTo })),
    done: those('done'),
    drop: those('drop'),
    nextSteps: d.stalling.flatMap(({ id }) => {
      const step = next[id];
      return step?.on ? { oppId: id, subject: step.subject, dueDate: step.due } : [];
    }),
  };
  return { ...plan, any: Object.values(plan).some((list) => list.length > 0) };
}

function weekStep({ o: { d } }: State): Html {
  const { done, meetings, slipped, stalling, closedAt } = d.week;
  return html`${facts([
    ['Tasks done', done],
    ['Meetings held', meetings],
    ['Tasks left over', slipped],
    ['Deals gone quiet', stalling],
    ...(closedAt ? [['Last closed', nearDay(closedAt)] as [string, string]] : []),
  ])}${kit.help('Next you say what becomes of the tasks left over, then of the deals. Nothing changes before the last step.')}`;
}

const acts: readonly { key: Act; label: string; all: string }[] = [
  { key: 'move', label: 'Move', all: 'Move all' },
  { key: 'done', label: 'Done', all: 'All are done' },
  { key: 'drop', label: 'Drop', all: 'Drop all' },
];

function more(shown: number, all: number, what: string): Html | '' {
  return all > shown ? kit.help(`These are ${kit.num(shown)} of ${kit.num(all)} ${what}. Close the week again for the rest.`) : '';
}

function slippedStep({ o }: State): Html {
  const { slipped, week } = o.d;
  if (!slipped.length) return kit.help('Nothing is left over. Go on to the deals.');
  const one = ({ id, subject, who, due }: SlippedTask): Html =>
    row({
      title: subject || 'A task without words',
      detail: [who, `due ${nearDay(due)}`].filter(Boolean).join(' · '),
      actions: html`${acts.map(({ key, label }) => kit.chip(label, call('_zvsCwAct', id, key), o.act[id] === key))}`,
    });
  return html`<div class="wiz-chips">${acts.map(({ key, all }) => kit.chip(all, call('_zvsCwActAll', key)))}</div>
    <div class="wiz-people">${slipped.map(one)}</div>
    ${more(slipped.length, week.slipped, 'tasks')}
    ${field({ label: 'Moved tasks go to', type: 'date', value: o.moveTo, change: call('_zvsCwMoveTo', value) })}
    ${kit.help('A task that you leave alone keeps its day.')}`;
}

function dealBlock({ id, name, company, stage, why, hasTask }: QuietDeal, { on: isOn, subject, due }: NextStep): Html {
  const about = [company !== name && company, stage, why, hasTask && 'has an open task'].filter(Boolean).join(' · ');
  const step =
    isOn &&
    html`${field({ label: 'Next step', value: subject, input: call('_zvsCwNext', id, 'subject', value) })}
      ${field({ label: 'Due', type: 'date', value: due, input: call('_zvsCwNext', id, 'due', value) })}`;
  return html`<section class="wiz-block">
    ${checkbox({ label: name || 'A deal without a name', checked: isOn, change: call('_zvsCwNext', id, 'on', checked) })}
    <p class="muted">${about}</p>${step}
  </section>`;
}

function dealsStep({ o: { d, next } }: State): Html {
  if (!d.stalling.length) return kit.help('No deal has gone quiet.');
  const all =
    d.stalling.length > 1 &&
    html`<div class="wiz-chips">${kit.chip('Tick all', call('_zvsCwNextAll', true))}${kit.chip('Untick all', call('_zvsCwNextAll', false))}</div>`;
  return html`${all}${d.stalling.map((deal) => dealBlock(deal, next[deal.id]!))}${more(d.stalling.length, d.week.stalling, 'deals')}`;
}

function lastStep({ o }: State): Html {
  const { reschedule, done, drop, nextSteps, any } = planOf(o);
  if (!any) return whatHappens(['Nothing changes. The week is noted as reviewed.']);
  return whatHappens([
    reschedule.length > 0 && `${kit.plural(reschedule.length, 'task')} moved to ${nearDay(o.moveTo)}.`,
    done.length > 0 && `${kit.plural(done.length, 'task')} marked done.`,
    drop.length > 0 && `${kit.plural(drop.length, 'task')} dropped.`,
    nextSteps.length > 0 && `${kit.plural(nextSteps.length, 'next step')} on quiet deals, as tasks.`,
  ]);
}

const flow = _zvsWizFlow<State>({
  key: 'close_week',
  said: 'closing the week',
  title: 'Close the week',
  onStep: '_zvsCwStep',
  async open() {
    const answer = await ask(readWeek, {});
    return answer.ok ? { o: optionsFor(answer) } : answer;
  },
  steps: [
    { label: 'Your week', draw: weekStep },
    {
      label: 'What is left over',
      needs: ({ o }) => !/^\d{4}-\d{2}-\d{2}$/.test(o.moveTo) && 'Pick the day the kept tasks move to.',
      draw: slippedStep,
    },
    { label: 'Quiet deals', draw: dealsStep },
    { label: 'Here’s what happens', draw: lastStep, forward: () => ({ label: 'Close the week', press: call('_zvsCwGo') }) },
  ],
  done: { title: ({ parts = [] }) => (parts.every(({ ok }) => ok !== false) ? 'The week is closed' : 'Not all of it was saved') },
});
export const closeTheWeek: Walkthrough = flow.walkthrough;

export function _zvsCwStep(to: number): void {
  flow.step(to);
}
/** Pressing the same again leaves the task alone. */
export function _zvsCwAct(taskId: string, act: Act): void {
  flow.change(({ o }) => {
    if (o.act[taskId] === act) delete o.act[taskId];
    else o.act[taskId] = act;
  });
}
export function _zvsCwActAll(act: Act): void {
  flow.change(({ o }) => (o.act = Object.fromEntries(o.d.slipped.map(({ id }) => [id, act]))));
}
export function _zvsCwMoveTo(day: string): void {
  flow.set('moveTo', day, false);
}
export function _zvsCwNext<Key extends keyof NextStep>(dealId: string, key: Key, given: NextStep[Key]): void {
  flow.change(({ o }) => {
    const step = o.next[dealId];
    if (step) step[key] = given;
  }, key === 'on');
}
export function _zvsCwNextAll(isOn: boolean): void {
  flow.change(({ o }) => {
    for (const step of Object.values(o.next)) step.on = isOn;
  });
}

export function _zvsCwGo(): Promise<void> {
  return flow.press('Closing the week…', async ({ o }) => {
    const { any: _any, ...plan } = planOf(o);
    const parts = partsOf(await ask(closeWeek, plan));
    void on._zvsNeedsRefresh();
    return parts;
  });
}
