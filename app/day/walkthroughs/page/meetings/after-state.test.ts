import { expect, test } from 'vitest';
import type { AfterView } from '#day/meetings/shared/after.ts';
import { type Choices, choicesFrom, partsFrom, setChoice, thanksFor } from './after-state.ts';

test('a choice is set by its path, also under an address, and the pricing ticks its documents', () => {
  const tasks = [{ on: true, subject: 'Send it', due: '' }];
  const choices: Choices = {
    email: true,
    to: {},
    subject: '',
    pricing: false,
    attach: { 'd.1': false, d2: true },
    tasks,
    sugg: [],
    oppId: '',
    opp: {},
  };
  setChoice(choices, 'to.ann@harlow.example', true);
  setChoice(choices, 'tasks.0.due', '2027-01-04');
  setChoice(choices, 'pricing', true);
  expect(choices).toMatchObject({
    to: { 'ann@harlow.example': true },
    tasks: [{ subject: 'Send it', due: '2027-01-04' }],
    attach: { 'd.1': true, d2: true },
  });
});

test('the done card says of each part whether it was done', () => {
  expect(partsFrom({ tasks: [], opp: null })).toEqual([{ ok: true, text: 'Marked as followed up.' }]);
  const made = partsFrom({
    tasks: [{ subject: 'Send it', ok: false, error: 'gone' }],
    opp: { ok: true, fields: ['stage', 'closeDate'] },
    updates: [
      ['stage', 'Won'],
      ['amount', '20.000 €'],
    ],
    mail: { pricing: true, error: '' },
  });
  expect(made.map(({ ok, text }) => [ok, text])).toEqual([
    [false, 'Task not made: Send it — gone'],
    [true, 'The deal: Stage, Close date updated'],
    [false, 'Amount of the deal not changed: “20.000 €” could not be read'],
    [false, 'The email could not be opened: unknown'],
  ]);
});

test('of a meeting that was followed up nothing is proposed a second time, and a deal that is over is left alone', () => {
  const plan = {
    pricing: { send: false },
    ourSteps: [{ what: 'Send it', due: '' }],
    suggestions: [],
    opp: { stage: { to: 'Proposal', why: '' } },
  };
  const view = (followedUp: string, stage: string): AfterView =>
    ({ meeting: { followedUp }, plan, to: [], opps: [{ id: 'o', stage }], pricingDocs: [], email: null }) as unknown as AfterView;
  const proposed = (followedUp: string, stage = 'Qualified'): unknown[] => {
    const choices = choicesFrom(view(followedUp, stage));
    return [choices?.email, choices?.tasks[0]?.on, choices?.opp['stage']?.on];
  };
  expect([proposed(''), proposed('2026-12-28T10:00:00Z'), proposed('', 'Closed Lost')]).toEqual([
    [true, true, true],
    [false, false, false],
    [true, true, false],
  ]);
});

test('the thank-you greets whom it goes to, and names the price of the deal that was chosen', () => {
  const people = { to: [{ email: 'ann@x.example', name: 'Ann Lee' }], others: [{ email: 'bo@x.example', name: 'Berg, Bo' }] };
  const email = { subject: '', html: '<p>Hi Ann,</p><p>Ann’s demo</p>', htmlPricing: 'Loggers: $900', priced: { trucks: 'Trucks: $400' } };
  const view = { ...people, email, plan: { email: { greeting: 'Hi Ann,' } } } as unknown as AfterView;
  const sent = (...to: string[]): string =>
    thanksFor(view, { pricing: false, oppId: '', to: Object.fromEntries(to.map((one) => [one, true])) });
  expect(sent('ann@x.example', 'bo@x.example')).toBe(email.html);
  expect(sent('bo@x.example')).toBe('<p>Hi Bo,</p><p>Ann’s demo</p>');
  expect(sent()).toBe('<p>Hi,</p><p>Ann’s demo</p>');
  const formal = {
    ...view,
    plan: { email: { greeting: 'Dear Ms. Lee,' } },
    email: { ...email, html: '<p>Dear Ms. Lee,</p>' },
  } as unknown as AfterView;
  expect(thanksFor(formal, { pricing: false, oppId: '', to: { 'bo@x.example': true } })).toBe('<p>Hi Bo,</p>');
  expect(['trucks', ''].map((oppId) => thanksFor(view, { pricing: true, oppId, to: {} }))).toEqual(['Trucks: $400', 'Loggers: $900']);
});
