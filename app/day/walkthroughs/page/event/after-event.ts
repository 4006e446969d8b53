/** Follows up on an event: who came, who didn't, and what each of them gets. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, type Choice, row, select } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  type AfterEventPlan,
  eventsToFollow,
  type EventSummary,
  eventToFollow,
  type EventToFollow,
  type Guest,
  type Invited,
  runAfterEvent,
  type SequenceInfo,
} from '../../shared/after-event.ts';
import { _zvsWizFlow, type FlowState, type Opened, type Walkthrough, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import { whenText } from './when-text.ts';

type Mark = 'came' | 'noshow' | '';
interface State extends FlowState {
  events: EventSummary[];
  o: {
    /** Absent until an event is picked. */
    d?: EventToFollow;
    /** By the guest's lead. */
    marks: { [leadId: string]: Mark };
    runCame: boolean;
    runNoShow: boolean;
    clickedOn: boolean;
    clickedSeq: string;
    invitedOn: boolean;
    invitedSeq: string;
    /** Those whom the user skips among who was asked. */
    drop: Set<string>;
  };
}
type Options = State['o'];
type AskedList = 'clicked' | 'invited';

const untouched = (): Options => ({
  marks: {},
  runCame: true,
  runNoShow: true,
  clickedOn: false,
  clickedSeq: '',
  invitedOn: false,
  invitedSeq: '',
  drop: new Set(),
});

const markOf = ({ attended, noShow }: Guest): Mark => (attended ? 'came' : noShow ? 'noshow' : '');

/** Whoever was marked elsewhere since, such as at the door, is so here; the other marks are the user's. */
function takeOver(o: Options, now: EventToFollow): void {
  const before = new Map(o.d?.people.registered.map((guest) => [guest.leadId, markOf(guest)]));
  for (const guest of now.people.registered) if (before.get(guest.leadId) !== markOf(guest)) o.marks[guest.leadId] = markOf(guest);
  o.d = now;
}

function optionsFor(d: EventToFollow): Options {
  const marks = Object.fromEntries(d.people.registered.map((guest) => [guest.leadId, markOf(guest)]));
  return { ...untouched(), d, marks, clickedOn: d.people.clicked.length > 0 };
}

async function open({ eventId }: { eventId?: string }): Promise<Opened<State> | Refused> {
  if (eventId) {
    const one = await ask(eventToFollow, { event: eventId });
    return one.ok ? { events: [], o: optionsFor(one), step: 2 } : one;
  }
  const answer = await ask(eventsToFollow, {});
  return answer.ok ? { events: answer.events, o: untouched() } : answer;
}

interface Plan extends Required<AfterEventPlan> {
  /** Guests whose mark is stored as it stands. */
  already: { came: number; noshow: number };
  any: boolean;
}

/** What the press would send: a mark that is stored already sends nothing. */
function planOf({ d, marks, runCame, runNoShow, drop, ...o }: Options): Plan {
  const guests = d?.people.registered ?? [];
  const marked = (mark: Mark, isStored: (guest: Guest) => boolean): [sent: string[], already: number] => {
    const own = guests.filter(({ leadId }) => marks[leadId] === mark);
    return [own.filter((guest) => !isStored(guest)).map(({ leadId }) => leadId), own.filter(isStored).length];
  };
  const [came, cameBefore] = marked('came', ({ attended }) => attended);
  const [noshow, missedBefore] = marked('noshow', ({ noShow }) => noShow);
  const asked = (list: AskedList): Plan['clicked'] => {
    const sequenceId = o[`${list}Seq`];
    const people = o[`${list}On`] && sequenceId ? (d?.people[list] ?? []) : [];
    return { sequenceId, contactIds: people.flatMap(({ contactId }) => (drop.has(contactId) ? [] : contactId)) };
  };
  const plan = {
    event: d?.event.id ?? '',
    attended: runCame ? came : [],
    noshow: runNoShow ? noshow : [],
    clicked: asked('clicked'),
    invited: asked('invited'),
  };
  const any = [plan.attended, plan.noshow, plan.clicked.contactIds, plan.invited.contactIds].some((ids) => ids.length > 0);
  return { ...plan, any, already: { came: cameBefore, noshow: missedBefore } };
}

/** How many rows of a list are drawn before it is scrolled: an event may have thousands of people. */
const atOnce = 300;
const people = (count: number): string => kit.plural(count, 'person', 'people');

function pickStep({ events, o }: State): Html {
  if (!events.length && o.d) return kit.help(`You picked ${o.d.event.name}.`);
  if (!events.length)
    return html`${kit.help('No event with a day is on file yet.')}${kit.chip('Create an event', call('_zvsAsk', 'create an event'))}`;
  const one = ({ id, name, when, registered, attended, noShow, followedUpAt }: EventSummary): Html =>
    row({
      title: name,
      detail: [
        whenText(when),
        `${registered} registered`,
        attended > 0 && `${attended} came`,
        noShow > 0 && `${noShow} didn’t`,
        followedUpAt && `followed up ${nearDay(followedUpAt)}`,
      ]
        .filter(Boolean)
        .join(' · '),
      press: call('_zvsAePick', id),
      ...(id === o.d?.event.id && { more: { 'aria-current': 'true' } }),
    });
  return html`${events.map(one)}`;
}

function cameStep({ o }: State): Html {
  const guests = o.d?.people.registered ?? [];
  if (!guests.length) return kit.help('Nobody registered. Those who were invited come next.');
  const one = ({ leadId, name, detail, mark }: Guest & { mark: Mark | undefined }): Html => {
    const chips = html`${kit.chip('Came', call('_zvsAeMark', leadId, 'came'), mark === 'came')}${kit.chip('Didn’t', call('_zvsAeMark', leadId, 'noshow'), mark === 'noshow')}`;
    return row({ title: name, detail, actions: chips });
  };
  const all = html`${button({ label: 'Everybody came', small: true, kind: 'line', press: call('_zvsAeMarkAll', 'came') })}
    ${button({ label: 'The rest didn’t', small: true, kind: 'line', press: call('_zvsAeMarkAll', 'rest') })}`;
  return html`<div class="wiz-chips">${all}</div><div class="wiz-people">${lateRows(
    guests.map((guest) => ({ ...guest, mark: o.marks[guest.leadId] })),
    one,
    atOnce,
  )}</div>`;
}

const fromElsewhere = 'Their emails leave from the computer that published the event’s page.';

/** The steps of one of the event's own sequences. */
function sequenceLine(sequence: SequenceInfo | null): Html {
  if (!sequence) return html`<p class="soon">No sequence yet — it is made when the event is published.</p>`;
  const { name, steps } = sequence;
  const said = steps.map((step) => `${step.name}${step.delayDays ? ` (+${step.delayDays}d)` : ''}`);
  return html`<p class="muted">${steps.length ? `${name}: ${said.join(' → ')}` : `${name} — no steps yet`}</p>`;
}

function personRow({ contactId, name, detail, clicks, opens, isDropped }: Invited & { isDropped: boolean }): Html {
  const did = clicks ? kit.plural(clicks, 'click') : opens ? kit.plural(opens, 'open') : 'no open';
  return row({
    title: name,
    detail,
    figure: did,
    actions: kit.chip(isDropped ? 'Include' : 'Skip', call('_zvsAeDrop', contactId)),
    more: isDropped ? { class: 'li wiz-off' } : {},
  });
}

function askedBlock({ o }: State, list: AskedList, title: string, note: string): Html {
  const all = o.d?.people[list] ?? [];
  const [isOn, picked] = [o[`${list}On`], o[`${list}Seq`]];
  const tick = checkbox({
    label: `${title} · ${people(all.length)}`,
    checked: isOn && all.length > 0,
    disabled: !all.length,
    change: call('_zvsAe', `${list}On`, checked),
  });
  const choices: Choice[] = [
    { value: '', label: 'Pick a sequence…' },
    ...(o.d?.allSeqs ?? []).map(({ id, name, steps }) => ({
      value: id,
      label: `${name}${steps ? ` · ${kit.plural(steps, 'step')}` : ''}`,
    })),
  ];
  const more =
    isOn &&
    all.length > 0 &&
    html`${select({ label: 'They get', value: picked, choices, change: call('_zvsAe', `${list}Seq`, value), more: { id: `zvsAeSeq_${list}Seq` } })}
      ${!picked && html`<p class="hint wiz-beside">or ${kit.chip('make one', call('goPanel', 'sequences'))} and come back</p>`}
      <div class="wiz-people">${lateRows(
        all.map((person) => ({ ...person, isDropped: o.drop.has(person.contactId) })),
        personRow,
        atOnce,
      )}</div>`;
  return html`<section class="wiz-block">${tick}${kit.help(note)}${more}</section>`;
}

function whoGetsWhat(state: State): Html {
  const { o } = state;
  const plan = planOf({ ...o, runCame: true, runNoShow: true });
  const own = (
    key: 'runCame' | 'runNoShow',
    title: string,
    count: number,
    already: number,
    sequence: SequenceInfo | null | undefined,
  ): Html =>
    html`<section class="wiz-block">
      ${checkbox({ label: `${title} · ${people(count)}`, checked: o[key], change: call('_zvsAe', key, checked) })}
      ${already > 0 && kit.help(`${people(already)} marked earlier: nothing is sent to them again.`)}${o.d?.elsewhere ? kit.help(fromElsewhere) : sequenceLine(sequence ?? null)}
    </section>`;
  return html`${own('runCame', 'They came', plan.attended.length, plan.already.came, o.d?.followup)}
    ${own('runNoShow', 'They didn’t come', plan.noshow.length, plan.already.noshow, o.d?.noshow)}
    ${askedBlock(state, 'clicked', 'They clicked the invitation and never registered', 'Interested, and something kept them from it.')}
    ${askedBlock(state, 'invited', 'They were invited and never answered', 'Leave this off unless you have something new to say.')}`;
}

function lastStep({ o }: State): Html {
  const { attended, noshow, clicked, invited, already } = planOf(o);
  const named = (id: string): string => o.d?.allSeqs.find((one) => one.id === id)?.name ?? '';
  const before = already.came + already.noshow;
  function into(sequence: SequenceInfo | null | undefined, name: string): string {
    if (o.d?.elsewhere) return `. ${fromElsewhere}`;
    return sequence?.steps.length ? `, and put into the ${name} sequence.` : '. No mail follows: the event has none for them.';
  }
  return whatHappens([
    attended.length > 0 && `${people(attended.length)} marked as having come${into(o.d?.followup, 'Follow-up')}`,
    noshow.length > 0 && `${people(noshow.length)} marked as no-shows${into(o.d?.noshow, 'No-show')}`,
    clicked.contactIds.length > 0 && `${people(clicked.contactIds.length)} who clicked put into “${named(clicked.sequenceId)}”.`,
    invited.contactIds.length > 0 && `${people(invited.contactIds.length)} who never answered put into “${named(invited.sequenceId)}”.`,
    before > 0 && `${people(before)} marked earlier: nothing changes for them.`,
  ]);
}

function listTrouble({ o }: State): string | undefined {
  if (!planOf(o).any) return 'Nothing is ticked to go out. Turn a list on, or go back and mark who came.';
  const lacks = (list: AskedList): boolean => o[`${list}On`] && Boolean(o.d?.people[list].length) && !o[`${list}Seq`];
  if (lacks('clicked')) return 'Pick a sequence for the people who clicked, or turn that list off.';
  return lacks('invited') ? 'Pick a sequence for the people who never answered, or turn that list off.' : undefined;
}

const flow = _zvsWizFlow<State>({
  key: 'after_event',
  said: 'after the event',
  title: 'After the event',
  subtitle: ({ o }) => o.d?.event.name ?? '',
  onStep: '_zvsAeStep',
  open,
  async again(state) {
    const { o } = state;
    if (!o.d) {
      const list = await ask(eventsToFollow, {});
      if (list.ok) state.events = list.events;
      return;
    }
    const answer = await ask(eventToFollow, { event: o.d.event.id });
    if (answer.ok && o.d.event.id === answer.event.id) takeOver(o, answer);
  },
  tables: ['lead'],
  steps: [
    {
      label: 'Which event',
      needs: ({ o }) => !o.d && 'Pick an event first.',
      draw: pickStep,
      forward: ({ o }) => (o.d ? { label: '', press: call('_zvsAeStep', 2) } : null),
    },
    { label: 'Who came', draw: cameStep },
    { label: 'Who gets what', needs: listTrouble, draw: whoGetsWhat },
    { label: 'Here’s what happens', draw: lastStep, forward: () => ({ label: 'Do it', press: call('_zvsAeGo') }) },
  ],
  done: {
    title: ({ parts = [] }) => (parts.every(({ ok }) => ok !== false) ? 'The event is followed up' : 'Not all of it went out'),
    buttons: () => [
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome'), true),
      kit.btn(on._zvsWizCtx(), 'Another event', call('_zvsWizOpen', 'after_event')),
    ],
  },
});
export const afterEvent: Walkthrough = flow.walkthrough;

export async function _zvsAePick(id: string): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy) return;
  flow.update(state, { busy: true, busyText: 'Reading the event…' });
  const answer = await ask(eventToFollow, { event: id });
  const idle = { busy: false, busyText: '' };
  flow.update(state, answer.ok ? { ...idle, o: optionsFor(answer), step: 2, error: '' } : { ...idle, error: kit.err(answer) });
}

export function _zvsAeStep(to: number): void {
  flow.step(to);
}

export function _zvsAeMark(leadId: string, mark: 'came' | 'noshow'): void {
  flow.change(({ o }) => (o.marks[leadId] = o.marks[leadId] === mark ? '' : mark));
}

export function _zvsAeMarkAll(mark: 'came' | 'noshow' | 'rest'): void {
  flow.change(({ o }) => {
    for (const { leadId } of o.d?.people.registered ?? [])
      if (mark !== 'rest') o.marks[leadId] = mark;
      else o.marks[leadId] ||= 'noshow';
  });
}

export function _zvsAe<Key extends 'runCame' | 'runNoShow' | 'clickedOn' | 'invitedOn' | 'clickedSeq' | 'invitedSeq'>(
  key: Key,
  given: Options[Key],
): void {
  flow.set(key, given);
}

export function _zvsAeDrop(contactId: string): void {
  flow.change(({ o }) => o.drop.delete(contactId) || o.drop.add(contactId));
}

export function _zvsAeGo(): Promise<void> {
  return flow.press('Sending…', async ({ o }) => {
    const { any: _any, already: _already, ...plan } = planOf(o);
    const answer = await ask(runAfterEvent, plan);
    if (!answer.ok) return [{ ok: false, text: `Nothing went out: ${kit.err(answer)}` }];
    return answer.parts.length ? answer.parts : [{ ok: null, text: 'Nothing needed doing.' }];
  });
}
