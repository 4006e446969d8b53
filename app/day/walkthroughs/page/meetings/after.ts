/** What follows a meeting: a thank-you, tasks for what was promised, and the deal brought up to date. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, select } from '#core/page/kit.ts';
import { _oppReasonFields, type GivenReason } from '#book/deals/shared/close-reason.ts';
import { updateDeal } from '#book/deals/shared/deal-routes.ts';
import { closesDeal } from '#book/deals/shared/stages.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  afterMeeting,
  type AfterView,
  followUp,
  heldMeetings,
  type Plan,
  readMeeting,
  type Recipient,
  type Step,
} from '#day/meetings/shared/after.ts';
import { _zvsWizFlow, type Walkthrough } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import {
  type AfterState,
  type Choices,
  choicesFrom,
  dealLabel,
  type Done,
  partsFrom,
  setChoice,
  type TaskChoice,
  thanksFor,
} from './after-state.ts';
import { meetingWhen } from './when.ts';

function pickStep({ meetings, id }: AfterState): Html {
  if (!meetings.length)
    return html`${kit.help(
      'No meetings held in the last week yet. A meeting shows here once it is logged as held — by a recording, automatically after it ends, or by you.',
    )}${kit.chip('Open the calendar', call('goPanel', 'activities'))}`;
  const tiles = meetings.map((meeting) => {
    const mark = meeting.followedUp
      ? html`<span class="ok">Followed up</span>`
      : meeting.recorded && html`<span class="muted">Recorded</span>`;
    const line = [meetingWhen(meeting.when), meeting.company].filter(Boolean).join(' · ');
    return html`<button type="button" aria-pressed="${String(meeting.id === id)}" onclick="${call('_zvsAmPick', meeting.id)}"><b>${meeting.subject || 'A meeting'} ${mark}</b><small>${line}</small></button>`;
  });
  return html`<div class="wiz-tiles wide">${tiles}</div>`;
}

function sourceOf({ via, meeting, aiError }: AfterView): string {
  if (via === 'ai') return meeting.recorded ? 'the recording' : 'the meeting and the account';
  return `the transcript’s own notes${aiError ? ` (the AI read did not answer: ${aiError})` : ''}`;
}

function side(title: string, whose: string, steps: readonly Step[]): Html {
  const one = ({ what, who, when }: Step): Html =>
    html`<li>${[what, [who, when].filter(Boolean).join(', ')].filter(Boolean).join(' — ')}</li>`;
  return html`<section>${kit.lbl(title)}${steps.length ? html`<ul class="wiz-what">${steps.map(one)}</ul>` : kit.help(`Nothing said for ${whose}.`)}</section>`;
}

/** Without a recording or a note there was nothing to read. */
const isBlank = ({ via, aiError }: AfterView, { recap, plan, ourSteps, theirSteps }: Plan): boolean =>
  via !== 'ai' && !aiError && !recap && ![plan, ourSteps, theirSteps].some(({ length }) => length);

function readOf(d: AfterView, read: Plan): Html {
  const { recap, plan, ourSteps, theirSteps, pricing } = read;
  const held = [meetingWhen(d.meeting.when), d.company?.name].filter(Boolean).join(' · ');
  const again = kit.chip('Read it again', call('_zvsAmRead'));
  if (isBlank(d, read)) {
    const ways = html`${kit.chip('Add a note', call('_zvMeetingNote', d.meeting.id))}${again}`;
    const tasks = read.suggestions.length ? ' The tasks in it are offered in the next step.' : '';
    return html`<p class="wiz-beside muted">${held}</p>
      ${d.noted.length > 0 && html`${kit.lbl('What was noted')}${d.noted.map((text) => html`<p class="wiz-noted">${text}</p>`)}`}
      <p class="wiz-beside">${d.noted.length ? `No AI is set up to read more out of it.${tasks}` : 'Nothing was written about this meeting. Note what happened, then read it again.'} ${ways}</p>`;
  }
  const priced = pricing.send ? ' They’re expecting it — it goes in the thank-you.' : '';
  return html`<p class="wiz-beside muted">${held} · read ${on._zvSigAgo(d.at)} from ${sourceOf(d)} ${again}</p>
    ${recap && html`<p>${recap}</p>`}
    ${plan.length > 0 && html`${kit.lbl('The plan from here')}<ol class="wiz-what numbered">${plan.map((one) => html`<li>${one}</li>`)}</ol>`}
    <div class="wiz-sides">${side('Your side', 'your side', ourSteps)}${side('Their side', 'their side', theirSteps)}</div>
    ${pricing.mentioned && html`<section class="wiz-block"><b>Pricing came up.</b> ${pricing.what.replace(/(?<![.!?…])$/, pricing.what && '.')}${priced}</section>`}`;
}

function whatHappened({ d, busy }: AfterState): Html {
  if (!d || busy) return html``;
  return d.plan ? readOf(d, d.plan) : html`<p class="wiz-beside">Not read yet. ${kit.chip('Read it', call('_zvsAmRead'))}</p>`;
}

const tick = (label: string, path: string, isOn: boolean): Html =>
  checkbox({ label, checked: isOn, change: call('_zvsAmSet', path, checked, true) });
const typed = (label: string, path: string, given: string, type = 'text'): Html =>
  field({ label, type, value: given, input: call('_zvsAmSet', path, value), more: { id: `zvsAm_${path}` } });

function taskLines(key: 'tasks' | 'sugg', tasks: readonly (TaskChoice & { why?: string })[]): Html[] {
  return tasks.map(
    ({ on: isOn, subject, due, why }, at) =>
      html`${tick(subject || 'A task', `${key}.${at}.on`, isOn)}${why && kit.help(why)}
        ${isOn && html`${typed('Task', `${key}.${at}.subject`, subject)}${typed('Due', `${key}.${at}.due`, due, 'date')}`}`,
  );
}

function thanks({ to, others, pricingDocs, plan }: AfterView, sel: Choices): Html {
  const person = ({ email, name, why }: Recipient): Html =>
    tick([name !== email && name, email, why].filter(Boolean).join(' · '), `to.${email}`, sel.to[email] === true);
  const pricing = html`${tick('Put the pricing in', 'pricing', sel.pricing)}
    ${sel.pricing && pricingDocs.map(({ id, name }) => tick(`Attach ${name}`, `attach.${id}`, sel.attach[id] === true))}`;
  // Of a large account, those who were not there would push all else out of view.
  const isFolded = to.length > 0 && others.length > 3 && !others.some(({ email }) => sel.to[email]);
  const rest = isFolded
    ? html`<details><summary>Somebody else at the account</summary>${others.map(person)}</details>`
    : others.map(person);
  const more = html`${kit.lbl('It goes to')}${to.map(person)}${rest}${!to.length && !others.length && kit.help('Nobody’s address is known: you fill it in when the email opens.')}
    ${typed('Subject', 'subject', sel.subject)}${(plan?.pricing.mentioned || pricingDocs.length > 0) && pricing}`;
  return html`<section class="wiz-block">${tick('Write the thank-you', 'email', sel.email)}${sel.email && more}</section>`;
}

function dealPart({ opps, stages }: AfterView, { oppId, opp }: Choices): Html | '' {
  const changes = Object.entries(opp);
  if (!changes.length || !opps.length) return '';
  const choices = opps.map(({ id, name, stage }) => ({ value: id, label: [name, stage].filter(Boolean).join(' · ') }));
  const toStage = (to: string): Html =>
    select({
      label: 'Becomes',
      choices: stages.map((stage) => ({ value: stage, label: stage })),
      value: to,
      change: call('_zvsAmSet', 'opp.stage.to', value),
    });
  return html`<section class="wiz-block">${kit.lbl('The deal')}
    ${select({ label: 'Update', choices, value: oppId, change: call('_zvsAmSet', 'oppId', value) })}
    ${changes.map(
      ([key, { on: isOn, to, why }]) =>
        html`${tick(dealLabel(key), `opp.${key}.on`, isOn)}${why && kit.help(why)}
          ${isOn && (key === 'stage' ? toStage(to) : typed('Becomes', `opp.${key}.to`, to, key === 'closeDate' ? 'date' : 'text'))}`,
    )}</section>`;
}

function whatToDo(state: AfterState): Html {
  const { d } = state;
  // It may have been left out while the read was not there yet.
  const sel = (state.sel ??= d && choicesFrom(d));
  if (!d || !sel) return html``;
  const help = d.meeting.followedUp
    ? `You followed this meeting up ${nearDay(d.meeting.followedUp)}. Tick what is still to be done.`
    : 'All from the meeting — change anything, untick what you don’t want.';
  return html`${kit.help(help)}${thanks(d, sel)}
    ${sel.tasks.length > 0 && html`<section class="wiz-block">${kit.lbl('Your next steps, as tasks')}${taskLines('tasks', sel.tasks)}</section>`}
    ${dealPart(d, sel)}
    ${sel.sugg.length > 0 && html`<section class="wiz-block">${kit.lbl('You could also')}${taskLines('sugg', sel.sugg)}</section>`}`;
}

const flow = _zvsWizFlow<AfterState>({
  key: 'after_meeting',
  said: 'after the meeting',
  title: 'After the meeting',
  subtitle: ({ d }) => [d?.meeting.subject, d?.company?.name].filter(Boolean).join(' · '),
  onStep: '_zvsAmStep',
  async open() {
    const answer = await ask(heldMeetings, {});
    if (!answer.ok) return { ok: false, error: kit.err(answer, 'The meetings could not be read.') };
    return { meetings: answer.meetings, id: '', o: {} };
  },
  async again(state) {
    const answer = await ask(heldMeetings, {});
    if (answer.ok) state.meetings = answer.meetings;
  },
  steps: [
    {
      label: 'Which meeting',
      needs: ({ d }) => !d && 'Pick a meeting first.',
      draw: pickStep,
      forward: ({ d }) => (d ? { label: '', press: call('_zvsAmStep', 2) } : null),
    },
    {
      label: 'What happened',
      needs: ({ d }) => !d?.plan && 'Read the meeting first.',
      draw: whatHappened,
      forward: ({ d }) => (d?.plan ? { label: 'What to do', press: call('_zvsAmStep', 3) } : null),
    },
    { label: 'What to do', draw: whatToDo, forward: () => ({ label: 'Do it', press: call('_zvsAmDo') }) },
  ],
  done: {
    title: 'Followed up',
    buttons({ d }) {
      const context = on._zvsWizCtx();
      const { id = '', name = '' } = d?.company ?? {};
      return [
        ...(id ? [kit.btn(context, name ? `Open ${name}` : 'Open the account', call('openCompanyById', id), true)] : []),
        kit.btn(context, 'Another meeting', call('_zvsWizOpen', 'after_meeting'), !id),
        kit.btn(context, 'Back to Start', call('_zvsHome')),
      ];
    },
  },
});

export const afterTheMeeting: Walkthrough = {
  ...flow.walkthrough,
  async open(context, options: { activityId?: string }) {
    await flow.walkthrough.open(context, options);
    if (options.activityId && !flow.mine()?.unread) await _zvsAmPick(options.activityId.replace(/^act:/, ''));
  },
};

const idle = { busy: false, busyText: '' };

export async function _zvsAmPick(id: string): Promise<void> {
  const state = flow.mine();
  if (!state || state.busy || state.unread) return;
  flow.update(state, {
    id,
    d: undefined,
    sel: undefined,
    isChanged: false,
    error: '',
    step: 2,
    busy: true,
    busyText: 'Opening the meeting…',
  });
  const answer = await ask(afterMeeting, { activityId: id });
  if (!answer.ok) return flow.update(state, { ...idle, step: 1, error: kit.err(answer, 'That meeting could not be opened.') });
  flow.update(state, { ...idle, d: answer, sel: choicesFrom(answer) });
  if (!answer.plan && flow.mine() === state) await _zvsAmRead();
}

export async function _zvsAmRead(): Promise<void> {
  const state = flow.mine();
  if (!state?.d || state.busy) return;
  const lines = ['What you changed under “What to do” is written anew.'];
  if (state.isChanged && !(await on.showConfirm('Read the meeting again?', lines, 'Read it again'))) return;
  if (flow.mine() !== state) return;
  const { recorded } = state.d.meeting;
  const busyText = recorded ? 'Reading the recording… what was agreed, what happens next' : 'Reading the meeting and what is on file…';
  flow.update(state, { busy: true, busyText, error: '' });
  const answer = await ask(readMeeting, { activityId: state.id });
  const read = answer.ok
    ? { d: answer, sel: choicesFrom(answer), isChanged: false }
    : { error: kit.err(answer, 'The meeting could not be read.') };
  flow.update(state, { ...idle, ...read });
}

export function _zvsAmStep(to: number): void {
  flow.step(to);
}

export function _zvsAmSet(path: string, given: string | boolean, rerender = false): void {
  flow.change((state) => {
    if (state.sel) setChoice(state.sel, path, given);
    state.isChanged = true;
  }, rerender);
}

/** The mail must not name the price that the same press has just changed. */
async function withNewPrice(d: AfterView, { pricing, oppId }: Choices, changed: Done['opp']): Promise<AfterView> {
  if (!pricing || !changed?.ok || !changed.fields.includes('amount')) return d;
  const answer = await ask(afterMeeting, { activityId: d.meeting.id, oppId });
  return answer.ok && answer.email ? { ...d, email: { ...answer.email, priced: {} } } : d;
}

async function openThanks(d: AfterView, sel: Choices, to: readonly string[]): Promise<Done['mail']> {
  const attachDocIds = sel.pricing ? Object.keys(sel.attach).filter((id) => sel.attach[id]) : [];
  try {
    await on._mailCompose({
      to: to.join(', '),
      subject: sel.subject || d.email?.subject,
      bodyHtml: thanksFor(d, sel),
      companyId: d.company?.id ?? '',
      source: 'after_meeting',
      attachDocIds,
    });
    return { pricing: sel.pricing };
  } catch (error) {
    return { pricing: sel.pricing, error: error instanceof Error ? error.message : String(error) };
  }
}

/** Why a deal closed, where the press closes one: nothing leads back from there. Null when the user thought better of it. */
async function askWhyClosed({ opps }: AfterView, { oppId }: Choices, stage = ''): Promise<GivenReason | '' | null> {
  const deal = opps.find(({ id }) => id === oppId);
  return deal && closesDeal('opportunity', 'stage', deal.stage, stage) ? on._oppReasonAsk(stage) : '';
}

export function _zvsAmDo(): Promise<void> {
  return flow.press('Doing it…', async (state) => {
    const { d, sel, id } = state;
    if (!d || !sel) return 'Read the meeting first.';
    const tasks = [...sel.tasks, ...sel.sugg].flatMap(({ on: isOn, subject, due }) =>
      isOn && subject.trim() ? { subject: subject.trim(), due } : [],
    );
    const updates = Object.entries(sel.opp).flatMap(([key, { on: isOn, to }]) => (isOn && to.trim() ? [[key, to.trim()] as const] : []));
    const to = Object.keys(sel.to).filter((address) => sel.to[address]);
    if (sel.email && !to.length && d.to.length + d.others.length > 0) return 'Pick who the thank-you goes to, or untick the email.';
    if (!sel.email && !tasks.length && !updates.length) return 'Nothing is ticked.';
    const opp = updates.length && sel.oppId ? { oppId: sel.oppId, updates: Object.fromEntries(updates) } : null;
    const stage = updates.find(([field]) => field === 'stage')?.[1];
    const reason = await askWhyClosed(d, sel, stage);
    if (reason === null) return '';
    const answer = await ask(followUp, { activityId: id, tasks, opp, email: sel.email });
    if (!answer.ok) return kit.err(answer, 'It could not be done.');
    if (stage && reason && answer.opp?.ok)
      await ask(updateDeal, { action: 'update', oppId: sel.oppId, updates: _oppReasonFields(stage, reason) });
    const mail = sel.email && d.email ? await openThanks(await withNewPrice(d, sel, answer.opp), sel, to) : undefined;
    void on._zvsNeedsRefresh();
    return partsFrom({ ...answer, ...(opp && { updates }), ...(mail && { mail }) });
  });
}
