/** The mails of a running series, by person, and what can be done with each. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, iconButton, pill, sectionHead } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import {
  approveMails,
  campaignSetup,
  holdMails,
  refreshCampaign,
  sendMailNow,
  signalDone,
  stopCampaign,
  unholdMails,
  type CampaignView,
  type Selection,
  type Setup,
  type ShownStep,
  type StepStatus,
} from '../shared/campaign.ts';
import { drawAnswer, failed, state } from './state.ts';

const dayOf = (at = ''): string => (at ? new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric' }) : '');

type Tone = Parameters<typeof pill>[1];
export const standings: Record<StepStatus, [string, Tone]> = {
  review: ['Waiting for your OK', 'amber'],
  approved: ['Approved', 'text'],
  queued: ['Goes by itself', 'text'],
  handed: ['With the cloud', 'text'],
  held: ['Held', 'muted'],
  sent: ['Sent', 'green'],
  error: ['Did not go', 'red'],
};

type Verb = 'approve' | 'hold' | 'unhold' | 'stop' | 'refresh' | 'signal-done';
const routes = {
  approve: approveMails,
  hold: holdMails,
  unhold: unholdMails,
  stop: stopCampaign,
  refresh: refreshCampaign,
  'signal-done': signalDone,
} as const;

function actionOf(ref: string, { key, status, skip }: ShownStep): Html | false {
  if (skip) return false;
  const act = (label: string, verb: Verb): Html =>
    button({ label, small: true, kind: verb === 'approve' ? 'line' : 'quiet', press: call('_zvZoneCampDo', verb, { ref, key }) });
  if (status === 'review') return html`${act('Approve', 'approve')}${act('Hold', 'hold')}`;
  if (status === 'held') return act('Bring back', 'unhold');
  if (status === 'error') return act('Try again', 'unhold');
  if (status === 'sent') return false;
  const now = button({ label: 'Send now', small: true, kind: 'quiet', press: call('_zvZoneCampNow', ref, key, element) });
  return html`${status !== 'handed' && now}${act('Hold', 'hold')}`;
}

/** `isOn`: the series still runs for that person; where it doesn't, what has not gone never goes. */
function mailRow(ref: string, step: ShownStep, isOn: boolean): Html {
  const { key, name, subject, status, skip, sentAt, cloudSendAt, dueAt, error, heldWhy, edited } = step;
  const isOver = !isOn && status !== 'sent';
  const [label, tone] = skip ? (['Passed over', 'muted'] as const) : isOver ? (['Not sent', 'muted'] as const) : standings[status];
  const when = status === 'sent' ? dayOf(sentAt) : skip || isOver || status === 'held' ? '' : dayOf(cloudSendAt || dueAt);
  const detail = skip || error || heldWhy || subject;
  return html`<div class="zc-mail"><span class="num muted">${when}</span>
    <button type="button" class="two" onclick="${call('_zvZoneCampPrev', ref, key)}"><span class="strong cut">${name}${edited && html` <span class="muted">(your words)</span>`}</span><span class="${error ? 'late cut' : 'muted cut'}" title="${detail}">${detail}</span></button>
    ${pill(label, tone)}<span class="zc-acts">${isOn && actionOf(ref, step)}</span></div>`;
}

export function runBody({ status, mode, tracks, signals }: CampaignView, { lenses }: Setup): Html {
  const open = signals.filter(({ done }) => !done);
  const signal = ({ id, text, next, kind }: (typeof open)[number]): Html =>
    html`<div class="zc-mail"><span>${pill(kind === 'joined' ? 'New' : 'Worth a call', kind === 'pricing' ? 'amber' : 'text')}</span>
      <span class="two"><span class="strong">${text}.</span><span class="muted">${next}</span></span>${button({ label: 'Done', small: true, press: call('_zvZoneCampDo', 'signal-done', { sid: id }) })}</div>`;
  const ofPerson = ({
    ref,
    name,
    email,
    role,
    lens,
    status: own,
    stopReason,
    joined,
    answeredAt,
    steps,
  }: CampaignView['tracks'][number]): Html => {
    const waiting = steps.filter((step) => step.status === 'review' && !step.skip).length;
    const isOn = status === 'active' && own === 'active';
    const actions =
      isOn &&
      html`${waiting > 1 && button({ label: `Approve ${waiting}`, small: true, kind: 'line', press: call('_zvZoneCampDo', 'approve', { ref }) })}
        ${iconButton({ label: `Stop for ${name || email}`, icon: 'close', small: true, press: call('_zvZoneCampDo', 'stop', { ref }) })}`;
    const what = [
      role || email,
      lenses.find(({ key }) => key === lens)?.label,
      joined && 'joined later',
      answeredAt && `answered ${dayOf(answeredAt)}`,
      own === 'stopped' && (stopReason || 'stopped'),
    ];
    return html`<section class="zc-track"><header class="zc-line">${avatar({ name: name || email })}<b>${name || email}</b><span class="grow muted cut">${what.filter(Boolean).join(' · ')}</span>${actions}</header>
      ${steps.map((step) => mailRow(ref, step, isOn))}</section>`;
  };
  const standing =
    status === 'stopped'
      ? 'This series is stopped: nothing more goes out.'
      : mode === 'auto'
        ? 'Emails go on their day without a review.'
        : 'Each email waits for your OK, then goes on its day.';
  return html`<p class="hint">${standing}</p>${open.length > 0 && html`${sectionHead({ title: 'What they are reading', count: open.length })}${open.map(signal)}`}
    ${tracks.length ? tracks.map(ofPerson) : empty({ text: 'Nobody is on this series yet.' })}`;
}

export function runActions({ status, tracks }: CampaignView): Html {
  const active = tracks.filter((track) => track.status === 'active');
  const waiting = active.flatMap(({ steps }) => steps).filter((step) => step.status === 'review' && !step.skip).length;
  const isOn = status === 'active';
  return html`${isOn && button({ label: 'Stop the series', kind: 'danger', press: call('_zvZoneCampDo', 'stop', {}) })}<span class="grow"></span>
    ${isOn && button({ label: 'Write again', press: call('_zvZoneCampDo', 'refresh', {}, element), more: { title: 'Writes every email again that has not gone and that you have not changed, from what is on the zone now' } })}
    ${button({ label: isOn ? 'Change the choices' : 'Start again', kind: isOn ? 'line' : 'primary', press: call('_zvZoneCampChange', true) })}
    ${isOn && waiting > 0 && button({ label: waiting > 1 ? `Approve all ${waiting}` : 'Approve 1', kind: 'primary', press: call('_zvZoneCampDo', 'approve', { all: true }) })}`;
}

export async function _zvZoneCampDo(verb: Verb, body: Selection & { sid?: string } = {}, pressed?: HTMLButtonElement): Promise<void> {
  const { id, setup } = state;
  if (state.busy || !setup) return;
  if (
    verb === 'stop' &&
    !body.ref &&
    !(await showConfirm('Stop the whole series?', ['Nothing more goes out, also from the cloud. What was sent stays sent.'], 'Stop it'))
  )
    return;
  state.busy = true;
  // With an AI this takes up to a minute.
  const done = atWork(pressed, 'Writing the emails...');
  const sent = { id, ...body, sid: body.sid ?? '' };
  const answer = await ask(routes[verb] as typeof approveMails, sent).catch((error: Error) => ({
    ok: false as const,
    error: error.message,
  }));
  done();
  if (state.id !== id) return;
  state.busy = false;
  if (!answer.ok) return void failed(answer.error);
  if (state.setup) state.setup.campaign = answer.campaign;
  drawAnswer();
  // Where nothing changed on the zone, the mails look as they did.
  if (verb === 'refresh') on.showToast({ kind: 'success', title: 'The emails were written again' });
}

export async function _zvZoneCampNow(ref: string, key: string, pressed?: HTMLButtonElement): Promise<void> {
  const { id } = state;
  if (state.busy) return;
  state.busy = true;
  const done = atWork(pressed, 'Sending…');
  const sent = await ask(sendMailNow, { id, ref, key }).catch((error: Error) => ({ ok: false as const, error: error.message }));
  const setup = await ask(campaignSetup, { id });
  done();
  if (state.id !== id) return;
  state.busy = false;
  if (!sent.ok) failed(sent.error);
  if (setup.ok) state.setup = setup;
  drawAnswer();
}
