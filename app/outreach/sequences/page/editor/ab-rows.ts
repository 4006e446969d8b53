/** The A/B test of a step, under its row in the editor. */
import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import {
  callAbTest,
  emailAnalytics,
  percent,
  startAbTest,
  stopAbTest,
  type StepRef,
  type TestedStep,
  type TestSummary,
} from '../../shared/ab-test.ts';
import type { AbTest, Step } from '../../shared/sequence.ts';
import { failed } from '../parts.ts';
import { draft, shelf, templateName } from '../state.ts';

const keptMs = 60_000;
let tests = { at: 0, all: [] as TestSummary[] };

export async function loadTests(force = false): Promise<void> {
  if (!force && Date.now() - tests.at < keptMs) return;
  const answer = await ask(emailAnalytics, { days: 365 });
  if (answer.ok) tests = { at: Date.now(), all: answer.abTests };
  on.renderSeqSteps();
}

/** The step as it is saved, which is the one that the server tests; none while it is moved or has another template. */
function savedStep({ stepNum, followupId }: Step): Step | undefined {
  return draft.stored?.steps?.find((saved) => saved.stepNum === stepNum && saved.followupId === followupId);
}

function runningRow({ id, arms, metric }: AbTest, at: number, isSaved: boolean): Html {
  const test = tests.all.find((one) => one.id === id);
  const armRow = ({ key, followupId }: AbTest['arms'][number]): Html => {
    const { n = 0, hits = 0 } = test?.arms.find((arm) => arm.key === key) ?? {};
    return html`<div><b>${key}</b><span class="cut grow">${templateName(followupId)}</span><span class="num">${n} ${metric === 'reply' ? 'sent' : 'tracked'} · ${percent(n && hits / n)} ${metric}</span>
      ${button({ label: `Call for ${key}`, small: true, disabled: !isSaved, press: call('_zvAbCall', at, key) })}</div>`;
  };
  return html`<div class="ab">${arms.map(armRow)}<div><span class="grow">${test?.verdict?.text ?? 'A test is running.'}</span>
    ${button({ label: 'Stop the test', small: true, kind: 'quiet', disabled: !isSaved, press: call('_zvAbStop', at) })}</div></div>`;
}

export function abRow(step: Step, at: number): Html | '' {
  const { ab, channel, followupId } = step;
  if (channel || !followupId) return '';
  if (ab?.status === 'running') return runningRow(ab, at, Boolean(savedStep(step)));
  const others = shelf.templates.filter(({ id }) => id !== followupId).map(({ id, name = id }) => ({ value: id, label: name }));
  if (!savedStep(step) || !others.length) return '';
  const last = ab && (ab.status === 'called' ? `The last test was called for ${ab.winner}.` : 'The last test was stopped.');
  return html`<div class="ab"><div><span>A/B test</span>
    ${select({ label: `The challenger of step ${step.stepNum}`, bare: true, choices: [{ value: '', label: '— against —' }, ...others], more: { id: `zvAbSel_${at}` } })}
    ${button({ label: 'Start', small: true, press: call('_zvAbStart', at) })}<span>${last}</span></div></div>`;
}

const refOf = (at: number): StepRef => ({ seqId: draft.stored?.id ?? '', stepNum: draft.steps[at]?.stepNum ?? 0 });

/** Both copies of the step take the answer, so that a later save keeps the test and sees no change of timing. */
function take({ stepNum, ab, followupId }: TestedStep): void {
  for (const steps of [draft.steps, draft.stored?.steps])
    Object.assign(steps?.find((step) => step.stepNum === stepNum) ?? {}, { ab, followupId });
  on.renderSeqSteps();
}

export async function _zvAbStart(at: number): Promise<void> {
  const challenger = typed(`zvAbSel_${at}`);
  if (!challenger) return void showToast({ kind: 'info', title: 'Pick a challenger', msg: 'Choose the template to test against.' });
  const answer = await ask(startAbTest, { ...refOf(at), challengers: [challenger] });
  if (!answer.ok) return failed('Not started', answer.error);
  take(answer);
  const msg = `Step ${answer.stepNum}: A = ${templateName(answer.followupId)}, B = ${templateName(challenger)}. New sends alternate by person.`;
  showToast({ kind: 'success', title: 'Test started', msg });
  await loadTests(true);
}

export async function _zvAbCall(at: number, key: string): Promise<void> {
  if (!draft.steps[at]?.ab) return;
  const answer = await ask(callAbTest, { ...refOf(at), winner: key });
  if (!answer.ok) return failed('Not called', answer.error);
  take(answer);
  showToast({
    kind: 'success',
    title: `Test called: ${key}`,
    msg: `Step ${answer.stepNum} now sends ${templateName(answer.followupId)} to everyone from here on.`,
  });
}

export async function _zvAbStop(at: number): Promise<void> {
  if (!draft.steps[at]?.ab) return;
  const answer = await ask(stopAbTest, refOf(at));
  if (!answer.ok) return failed('Not stopped', answer.error);
  take(answer);
  showToast({ kind: 'info', title: 'Test stopped', msg: `Step ${answer.stepNum} keeps A.` });
}
