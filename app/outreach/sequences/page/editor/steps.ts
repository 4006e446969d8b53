/** The steps in the editor: what each sends, how long it waits, and on which days they would go out. */
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, figure, iconButton, movers, select, stayWithMoved, textArea } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { offerBack } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { ZV_ANCHOR_MAP } from '../../shared/event-times.ts';
import { previewSequence, waitOf, type PreviewedStep } from '../../shared/plan.ts';
import { longestText, longestWait, type Step } from '../../shared/sequence.ts';
import { byId, sayError } from '../parts.ts';
import { draft, shelf, templateOf } from '../state.ts';
import { abRow } from './ab-rows.ts';

const kinds = [
  { value: 'email', label: 'Email' },
  { value: 'text', label: 'Text message' },
  { value: 'li_connect', label: 'LinkedIn connect' },
  { value: 'li_message', label: 'LinkedIn message' },
];

export const defaultWait = (): number => parseInt(typed('seqDelayDays'), 10) || 5;
const anchorWords = (anchor: string): string => ZV_ANCHOR_MAP.get(anchor)?.[2] ?? anchor;
const dayWords = (when: string): string => new Date(when).toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' });

function planItem({ stepNum, dueAt, anchor, cut, past }: PreviewedStep): Html {
  const title = cut ? 'On or after the event — not sent' : past && 'Already past';
  return html`<span${attributes({ class: title && 'is-cut', title })}>${stepNum} · <b>${dueAt ? dayWords(dueAt) : 'no event date'}</b>${anchor && html` <i>${anchorWords(anchor)}</i>`}</span>`;
}

function planHtml({ eventDate, steps }: { eventDate: string; steps: PreviewedStep[] }): Html {
  const cut = steps.filter((step) => step.cut).length;
  const warning = `${counted(cut, 'step')} would land on or after the event and would not be sent — lengthen less, or remove ${cut === 1 ? 'it' : 'them'}.`;
  return html`<span><b>If someone is enrolled now</b>${eventDate && ` · event ${dayWords(`${eventDate}T00:00`)}`}</span>${steps.map(planItem)}${cut > 0 && html`<p class="soon">${warning}</p>`}`;
}

const planning = typedSearch(
  220,
  () => ask(previewSequence, { id: draft.stored?.id, delayDays: defaultWait(), steps: draft.steps }),
  (answer) => answer.ok && drawInto('seqPlan', planHtml(answer)),
);

function planAgain(): void {
  if (draft.steps.length) return planning.search('');
  planning.cancel();
  drawInto('seqPlan', '');
}

function waitWords({ waitDays }: Step, at: number): Html {
  const days = waitOf({ waitDays: waitDays ?? 0 }, defaultWait());
  return html`${days === 1 ? 'day' : 'days'} after step ${draft.steps[at - 1]?.stepNum}${!waitDays && html` <i>(the sequence’s default)</i>`}`;
}

function waitControl(step: Step, at: number): Html {
  const { anchor = '' } = step;
  const isOfEvent = Boolean(draft.stored?.eventId);
  if (!at && !anchor) return html`<span>Sends <b>${isOfEvent ? 'right away' : 'when someone is enrolled'}</b></span>`;
  const anchors = isOfEvent || anchor ? [...ZV_ANCHOR_MAP.keys()].map((key) => ({ value: key, label: `Send ${anchorWords(key)}` })) : [];
  const unknown = anchor && !ZV_ANCHOR_MAP.has(anchor) ? [{ value: anchor, label: `(${anchor})` }] : [];
  const choices = [{ value: '', label: 'Wait' }, ...anchors, ...unknown];
  const mode = anchors.length
    ? select({
        label: `When step ${step.stepNum} goes`,
        bare: true,
        value: anchor,
        choices,
        change: call('_zvSwMode', at, value),
        more: { id: `seqMode_${at}` },
      })
    : html`<span>Wait</span>`;
  if (anchor) return mode;
  const more = { id: `seqWait_${at}`, min: 1, max: longestWait, placeholder: defaultWait(), title: 'Days after the step before' };
  const days = field({
    label: `Days before step ${step.stepNum}`,
    bare: true,
    type: 'number',
    value: waitOf(step, defaultWait()),
    input: call('_zvSwWait', at, value),
    more,
  });
  return html`${mode}${days}<span id="seqWaitWords_${at}">${waitWords(step, at)}</span>`;
}

function contentOf({ channel, textBody, followupId = '', stepNum }: Step, at: number): Html {
  if (channel === 'linkedin') return html`<span class="muted grow">Written by AI when it comes due, as a task for you</span>`;
  if (channel === 'text') {
    const more = { id: `seqText_${at}`, maxlength: longestText, placeholder: 'Hi {{FirstName}}, …' };
    return textArea({
      label: `The message of step ${stepNum}`,
      bare: true,
      rows: 2,
      value: textBody,
      input: call('_seqStepSet', at, 'textBody', value),
      more,
    });
  }
  const choices = [
    { value: '', label: '— pick a template —' },
    ...shelf.templates.map(({ id, name = id }) => ({ value: id, label: name })),
    ...(followupId && !templateOf(followupId) ? [{ value: followupId, label: 'This template is archived or gone' }] : []),
  ];
  const change = call('_seqStepSet', at, 'followupId', value);
  return html`${select({ label: `The template of step ${stepNum}`, bare: true, choices, value: followupId, change, more: { id: `seqTemplate_${at}` } })}
    ${button({ label: 'View', small: true, kind: 'quiet', disabled: !followupId, press: call('_zvSeqTplOpen', followupId) })}
    ${button({ label: 'New', icon: 'plus', small: true, kind: 'quiet', press: call('_seqStepNewTemplate', at) })}`;
}

function stepRow(step: Step, at: number): Html {
  const kind = step.channel === 'linkedin' ? `li_${step.liKind ?? 'connect'}` : (step.channel ?? 'email');
  const [what, count] = [`step ${step.stepNum}`, draft.steps.length];
  return html`<li><div class="what">${figure(step.stepNum, 'muted')}
      ${select({ label: `The kind of step ${step.stepNum}`, bare: true, choices: kinds, value: kind, change: call('_seqStepKind', at, value), more: { id: `seqKind_${at}` } })}
      ${contentOf(step, at)}${movers({ list: 'seqSteps', what, at, count, press: (by) => call('_seqStepMove', at, by) })}
      ${iconButton({ label: 'Remove this step', icon: 'close', small: true, press: call('_seqStepRemove', at), more: { 'aria-label': `Remove ${what}` } })}</div>
    <div class="when">${waitControl(step, at)}</div>${abRow(step, at)}</li>`;
}

export function renderSeqSteps(): void {
  const list = byId('seqSteps');
  if (!list) return;
  const focused = list.contains(document.activeElement) ? document.activeElement?.id : '';
  drawInto('seqSteps', html`${draft.steps.map(stepRow)}`);
  if (focused) byId(focused)?.focus();
  planAgain();
}

function renumber(focus = ''): void {
  for (const [at, step] of draft.steps.entries()) step.stepNum = at + 1;
  renderSeqSteps();
  byId(focus)?.focus();
}

export function _seqStepAdd(): void {
  sayError('seqError', '');
  renumber(`seqTemplate_${draft.steps.push({ stepNum: 0, followupId: '' }) - 1}`);
}

export function _seqStepRemove(at: number): void {
  const { steps } = draft;
  const [entry] = steps.splice(at, 1);
  renumber('seqAddStep');
  const list = (): Step[] | undefined => (draft.steps === steps && byId('seqSteps') ? steps : undefined);
  if (entry?.followupId || entry?.textBody?.trim()) offerBack(`Step ${at + 1} removed`, { list, at, entry, redrawn: renumber });
}

export function _seqStepMove(at: number, by: -1 | 1): void {
  draft.steps.splice(at + by, 0, ...draft.steps.splice(at, 1));
  renumber();
  stayWithMoved('seqSteps', at + by, by);
}

export function _seqStepKind(at: number, kind: string): void {
  const { channel: _channel, liKind: _liKind, textBody = '', ab, ...step } = draft.steps[at] ?? { stepNum: at + 1 };
  if (kind === 'email') draft.steps[at] = { ...step, ...(ab && { ab }) };
  else if (kind === 'text') draft.steps[at] = { ...step, followupId: '', channel: 'text', textBody };
  else draft.steps[at] = { ...step, followupId: '', channel: 'linkedin', liKind: kind === 'li_message' ? 'message' : 'connect' };
  renderSeqSteps();
}

export function _seqStepSet(at: number, key: 'followupId' | 'textBody', written: string): void {
  Object.assign(draft.steps[at] ?? {}, { [key]: written });
  if (key === 'followupId') renderSeqSteps();
}

export function _seqStepNewTemplate(at: number): void {
  const step = draft.steps[at];
  draft.awaitsTemplate = step ? { step, known: new Set(shelf.templates.map(({ id }) => id)) } : null;
  on.newFollowupTemplate();
}

export function _zvSwWait(at: number, written: string): void {
  const [step, days] = [draft.steps[at], Number(written)];
  if (!step || (written && !(Number.isInteger(days) && days >= 1))) return;
  // An emptied box is no wait of its own: of "14" the "1" was left, and is not meant.
  if (written) step.waitDays = Math.min(longestWait, days);
  else delete step.waitDays;
  drawInto(`seqWaitWords_${at}`, waitWords(step, at));
  planAgain();
}

export function _zvSwMode(at: number, anchor: string): void {
  const { anchor: _anchor, waitDays: _waitDays, ...step } = draft.steps[at] ?? { stepNum: at + 1 };
  draft.steps[at] = anchor ? { ...step, anchor } : step;
  renderSeqSteps();
}
