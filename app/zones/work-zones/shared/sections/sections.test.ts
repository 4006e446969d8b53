import { expect, test } from 'vitest';
import { agendaFor, bulletsUnder, scrub } from '../demo-agenda.ts';
import { headed, split, takePageEdits } from '../demo-plan.ts';
import { besideMeetings, meetingRows } from '../meetings.ts';
import { siteOf, tidy } from '../overview.ts';
import { withoutMoney } from '../partner-rules.ts';
import { guessRole } from '../role.ts';
import { cleanDeal, dealOf, phraseOf, withRecord } from './deal-card.ts';
import { emailsBody, lineOf } from './emails.ts';
import { liveSteps, liveSummary, standOf, stepDates, typedStep } from './live-dates.ts';
import { aiParts, cleanLog, noteParts } from './log.ts';
import { fixNames, oneMeeting, roleFor, teamLensRule } from './readers.ts';
import { briefBody, dealPeople, dealsBody, docsBody, logsBody } from './team-blocks.ts';
import * as techStack from './tech-stack.ts';
import { build, clean, noteMeetings, paceOf } from './timeline.ts';

const at = (day: string): number => Date.parse(`${day}T12:00`);
const day = (time: number | undefined): string => (time === undefined ? '' : new Date(time).toLocaleDateString('sv'));

test.each([
  ['Send pricing by 2026-11-17 (Nov 12)', '2026-12-01', '2026-11-17', false],
  ['Send pricing (Nov 12)', '2026-12-01', '', true],
  ['Call on 12/3', '2026-01-02', '2025-12-03', false],
  ['Call on 12/3', '2026-11-20', '2026-12-03', true],
  ['Review with the decision committee 3 weeks out', '2026-11-20', '', true],
  ['Demo on March 4th, 2027', '2026-01-01', '2027-03-04', true],
  ['Send it by 20 November', '2026-12-01', '2026-11-20', false],
  ['Angebot bis 20.11.2026, Punkt 2.1.3', '2026-12-01', '2026-11-20', false],
  ['Angebot bis 20.11. senden, Punkt 2.1. klären', '2026-12-01', '2026-11-20', false],
  ['Termin am 20. Oktober', '2026-12-01', '2026-10-20', false],
  ['Vor dem 3. März 2027 anrufen', '2026-12-01', '2027-03-03', true],
  ['Démo le 1er août', '2026-09-01', '2026-08-01', false],
  ['20 may come, 12 marines too', '2026-12-01', '', true],
  ['Watched 24/7 by Sept. 5', '2026-09-05', '2026-09-05', true],
  ['On site Dec 29–31', '2026-12-30', '2026-12-31', true],
])('the step %j, read on %s, is for %j', (line, now, named, isLive) => {
  expect(stepDates(line, at(now)).map(day)).toEqual(named ? [named] : []);
  expect(liveSteps(line, at(now))).toBe(isLive ? line : '');
});

test.each([
  ['They want to have the contract signed by 11/20.', 1],
  ['Budget approval is anticipated by November 20.', 1],
  ['The pilot starts on November 20.', 1],
  ['They asked for a demo, which is scheduled for 11/20.', 1],
  ['Dana confirmed on 11/20 that they will take twelve.', 0],
  ['On November 20, Dana agreed to a pilot that will run for a month.', 0],
  ['After the demo on 11/20 they plan a second site.', 0],
])('of a day that has passed, %j is dropped %i times', (sentence, dropped) => {
  const rest = 'They freeze cod at the quay, and the power bill is what hurts.';
  expect(liveSummary(`${sentence} ${rest}`, at('2026-12-01')).dropped).toBe(dropped);
});

test('a summary loses what it calls still to come though its day has passed, and is never cut to a stub', () => {
  const now = at('2026-12-01');
  const rest = 'They freeze cod at the quay, and the power bill is what hurts.';
  expect(liveSummary(`A kickoff is scheduled for 11/20. ${rest}`, now)).toEqual({ text: rest, dropped: 1 });
  expect(liveSummary(`The contract is to be fully signed by 11/20. ${rest}`, now).dropped).toBe(1);
  for (const kept of [
    'A kickoff is scheduled for 11/20. They freeze.',
    `The kickoff planned for 11/20 was held. ${rest}`,
    `2026-11-21: Kickoff will follow. ${rest}`,
  ])
    expect(liveSummary(kept, now)).toEqual({ text: kept, dropped: 0 });
  expect(liveSummary(`A visit by Dr. Berg and J. Vik of Berg & Co. KG is planned for 11/20. ${rest}`, now).text).toBe(rest);
  expect(typedStep({ nextStep: 'Lunch', updatedAt: '2026-01-01' }, { summary: 'Told', updatedAt: '2026-02-01' })).toBe('');
  const typed = { stage: 'Proposal', nextStep: 'Send it by 11/17\nCall Elin' };
  expect(standOf({ brief: null, opps: [typed], meetings: [], nowMs: now })).toBe('**What’s next**\n- Call Elin');
  const steps = {
    stage: 'Proposal',
    dealSummary: { nextSteps: '- Send the layout to the plant and wait for the word of its manager, Elin' },
  };
  const meeting = { label: 'Review', done: false, url: '' };
  expect(
    standOf({
      brief: { summary: rest },
      opps: [steps, { ...steps, amount: 5 }],
      meetings: [
        { ...meeting, at: '2026-12-01T09:00' },
        { ...meeting, at: '2026-12-01T11:30', label: 'Layout' },
      ],
      nowMs: now,
    }),
  ).toBe(
    `${rest}\n\n**What’s next**\n- Next meeting: Layout, 2026-12-01\n- Send the layout to the plant and wait for the word of its manager, Elin`,
  );
});

test('mail is told by who wrote last, in fewer conversations rather than half ones', () => {
  const mail = {
    subject: 'The *doors*',
    at: '2026-11-20T10:00Z',
    from: '"Elin Berg" <elin@x.example>',
    inCount: 1,
    lastDir: 'in',
    lastIn: '2026-11-20T10:00Z',
  };
  expect(lineOf(mail)).toBe('Elin Berg wrote 2026-11-20 · 1 message');
  expect(lineOf({ ...mail, outCount: 2, lastDir: 'out', startedAt: '2026-11-02' })).toBe(
    'We wrote 2026-11-20 · 3 messages since 2026-11-02 (1 from them, 2 from us)',
  );
  for (const [from, name] of [
    ["'Sean O'Brien' <sean@x.example>", "Sean O'Brien"],
    ['"Berg, Elin (Oslo)" <elin@x.example>', 'Elin Berg (Oslo)'],
    ['<elin@x.example>', 'elin@x.example'],
    ['""', 'Someone'],
  ])
    expect(lineOf({ ...mail, from })).toBe(`${name} wrote 2026-11-20 · 1 message`);
  const many = Array.from({ length: 12 }, (_, index) => ({ ...mail, at: `2026-11-${index + 10}`, lastDir: index % 2 ? 'in' : 'out' }));
  const body = emailsBody(many, 0, at('2026-11-25'));
  expect(body).toMatch(/^\*\*12 conversations\*\* in the last 90 days · 12 messages from them, 0 from us · last heard/);
  expect(body).toMatch(/### They wrote last[^]*- \*\*The doors\*\*[^]*### We wrote last[^]*\n\n4 older conversations not listed\.$/);
  const long = many.map((one) => ({ ...one, subject: 'x'.repeat(110), summary: 'y '.repeat(900) }));
  expect(emailsBody(long, 90, at('2026-11-25')).length).toBeLessThan(3900);
  expect(emailsBody([{ at: '2026-11-20' }], 90, at('2026-11-25'))).toContain('### Conversations\n- **(no subject)**');
  expect(emailsBody([mail], 30, at('2027-11-25'))).toBe('');
});

test('a deal’s card says why it is what it is, and leads with what the record lacks', () => {
  const factor = (key: string, score: number, weight: number, known = true) => ({ key, label: '', score, weight, known });
  const factors = [
    factor('stage', 85, 20),
    factor('power', 0, 30, false),
    factor('icp', 54, 5),
    factor('meetings', 55, 9),
    factor('odd', 99, 99),
  ];
  const rated = { letter: 'B', score: 74, riskPenalty: 8, factors: factors as never, note: '' };
  const card = dealOf(
    { name: 'Room', stage: 'Proposal', dealSummary: { riskLevel: 'High', risks: '1. No date\n\n– No rival' } },
    rated,
    at('2026-12-01'),
  )!;
  expect(card).toMatchObject({ word: 'Solid momentum', risks: ['No date', 'No rival'] });
  expect(card.why).toBe('Strong on Stage (85). Held back by Power (nothing on file), Fit (54), and High risk (−8).');
  expect(withRecord(card, { contacts: [], partners: [{ name: 'Nord' }, { name: 'Vik' }], account: 'Marsvik' })).toMatchObject({
    flagged: 1,
    risks: [
      'No one at Marsvik is on file, so there is no access to power yet. Conversations so far run through Nord and Vik.',
      'No date',
      'No rival',
    ],
  });
  expect(withRecord(card, { contacts: [1], account: 'Marsvik' }).risks?.[0]).toBe(
    'No decision-maker is identified among the 1 contact on file at Marsvik.',
  );
  expect(['closed-won', 'Closed_Lost', ''].map((stage) => phraseOf(39, stage))).toEqual([
    'You did it!! CLOSED WON!',
    'Closed Lost',
    'Pure garbage, nothing here…',
  ]);
  expect([cleanDeal({ grade: 'AB' }), cleanDeal({ ...card, score: 700, flagged: 9 })]).toMatchObject([
    undefined,
    { score: 100, flagged: 2 },
  ]);
});

test('technologies come from the record first, each once in its first spelling', () => {
  const company = {
    platform: 'Shop One, Two',
    techStack: 'Oracle; SAP, C++, C#',
    erp: ['A', { name: 'B' }],
  };
  expect(techStack.bodyOf({ tech: ['oracle! [mail]', 'Loggers [note 3]'] }, company)).toBe(
    ['Oracle', 'SAP', 'C++', 'C#', 'Platform: Shop One, Two', 'ERP: A', 'ERP: B', 'Loggers'].map((one) => `- ${one}`).join('\n'),
  );
  // The record's card took the older list over when it was edited, and Oracle was taken off there.
  expect(techStack.listOf(null, { ...company, companyTechStack: { Other: 'SAP' } })).toEqual([
    'Other: SAP',
    'Platform: Shop One, Two',
    'ERP: A',
    'ERP: B',
  ]);
  expect(techStack.bodyOf(null, {})).toBe('');
});

test('a log holds days of one shape, and a note gives its title once', () => {
  expect(noteParts({ text: 'Summary:\n\nAll well' })).toEqual({ title: 'Summary', text: 'All well' });
  expect(noteParts({ text: 'Évaluation:\nTout va bien' })).toEqual({ title: 'Évaluation', text: 'Tout va bien' });
  expect(noteParts({ title: 'Call notes', text: 'Call notes: we met' })).toEqual({ title: 'Call notes', text: 'we met' });
  expect(noteParts({ text: 'Ab:\nnothing' }).title).toBe('');
  expect(aiParts({ title: 'Deal risks — Marsvik', text: 'Deal risks — 3 found\nThe date' })).toEqual({
    title: 'Deal risks',
    text: 'The date',
  });
  for (const heading of ['## Summary', '**Summary**', '**Summary:**', 'Summary'])
    expect(aiParts({ promptName: 'Summary', text: `${heading}\n\nThey open a hall.` }).text).toBe('They open a hall.');
  expect(aiParts({ promptName: 'Summary', text: '**Summary** of it\nMore' }).text).toBe('**Summary** of it\nMore');
  const items = Array.from({ length: 100 }, () => ({ k: 'note', t: 'T', x: 'x'.repeat(900) }));
  const log = cleanLog([
    { day: '2026-1-5', items },
    { day: '2026-01-05', items: [{ k: 'task' }, ...items] },
  ]);
  expect([log.length, log[0]?.items.length, log[0]?.items.at(-1)?.x]).toEqual([1, 100, '']);
  // What is too long ends with a whole sentence.
  const [long] = cleanLog([{ day: '2026-01-05', items: [{ k: 'note', t: 'T', x: 'They open a hall in May. '.repeat(90) }] }]);
  expect(long?.items[0]?.x).toMatch(/in May\. …$/);
  const mail = { at: new Date().toISOString(), subject: 'Doors', summary: 'We would like both trucks fitted the week before '.repeat(6) };
  expect(emailsBody([mail], 90, Date.now())).toMatch(/ (?:We|would|like|both|trucks|fitted|the|week|before) …$/);
});

test('a lane picks up, slows or is quiet by its touches, and a meeting kept as a note was held', () => {
  const events = (...given: [number, number][]): never => given.map(([on, count]) => [on, 'call', count]) as never;
  expect([events([40, 4], [20, 2]), events([40, 1], [20, 4]), events([40, 2]), events()].map((one) => paceOf(one, 42).pace)).toEqual([
    'up',
    'down',
    'steady',
    'quiet',
  ]);
  const lane = {
    cid: 'c',
    name: 'C',
    ev: [
      [999, 'call', 0],
      [1, 'odd', 1],
      [2, 'email', 5000, 'x'],
    ],
  };
  expect(clean({ from: '2026-01-01', back: 42, ahead: 14, lanes: [lane, {}] })?.lanes).toMatchObject([
    {
      pace: 'steady',
      ev: [
        [56, 'call', 1],
        [2, 'email', 999, 'x'],
      ],
    },
  ]);
  expect(clean({ from: 'once' })).toBeUndefined();
  // Of an account with something each day, today is never what is left out.
  const each = Array.from({ length: 43 }, (_, before) => new Date(at('2026-12-01') - before * 86_400_000).toISOString());
  const facts = {
    opps: [],
    meetings: each.map((on) => ({ at: on, label: '', done: true, url: '' })),
    calls: each.map((on) => ({ at: on, subject: 'Call', meeting: false })),
    notes: each.map((date) => ({ date })),
    threads: [{ msgs: each.map((on) => ({ at: on })) }],
  };
  expect(build([{ cid: 'c', name: 'C', facts }], at('2026-12-01'))?.lanes[0]?.ev.at(-1)?.[0]).toBe(42);
  const held = { at: '2026-11-20T09:00', label: 'Visit', done: true, url: '' };
  const calls = ['2026-11-20', '2026-11-21'].map((on) => ({ at: on, meeting: true, subject: 'Visit' }));
  expect(noteMeetings(calls, [held], at('2026-12-01'))).toEqual([calls[1]]);
  expect(besideMeetings(calls, [held])).toEqual([calls[1]]);
});

test('activities are meetings once held or booked; a to-do to call somebody is none', () => {
  const now = at('2026-12-02');
  const call = { activityType: 'call', status: 'open', subject: 'Call Elin' };
  const rows = meetingRows(
    [
      { id: '1', ...call, date: '2026-12-01' },
      { id: '2', ...call, date: '2026-12-03' },
      { id: '3', ...call, date: '2026-12-04', source: 'note' },
      { id: '4', activityType: 'demo', status: 'cancelled', meetingStart: '2026-12-05T10:00' },
      { id: '6', activityType: 'meeting', subject: 'Abgesagt: Layout', meetingStart: '2026-12-05T10:00' },
      { id: '5', activityType: 'meeting', status: 'done', date: '2026-11-05' },
      { id: '7', activityType: 'onsite', status: 'open', meetingStart: '2026-12-06T10:00' },
      { id: '8', activityType: 'task', status: 'open', meetingStart: '2026-12-06T10:00' },
      { id: '9', activityType: 'meeting', status: 'open', meetingStart: '2026-11-06T10:00', outcome: 'rescheduled' },
      // A fair is on until its last day has passed, and on its own days wherever the user is.
      { id: '10', activityType: 'meeting', allDay: true, meetingStart: '2026-11-30T13:00Z', dueDate: '2026-12-01', endDate: '2026-12-02' },
    ],
    now,
  );
  expect(rows.map((one) => [one.at, one.done])).toEqual([
    ['2026-11-05', true],
    ['2026-12-01', false],
    ['2026-12-03', false],
    ['2026-12-06T10:00', false],
  ]);
});

test('the sections of an account tell its deals, people, files and days', () => {
  const now = at('2026-12-01');
  const contacts = ['Elin Berg', 'Tom Dahl', 'Ada Vik'].map((name, index) => ({
    id: `c${index}`,
    name,
    jobTitle: index ? '' : 'Operations',
  }));
  expect(dealPeople({ contactId: 'c0' }, contacts)).toEqual(['Elin Berg (Operations)']);
  const left = { id: 'c9', name: 'Una Lie', jobTitle: 'Owner', status: 'inactive' };
  expect(dealPeople({}, [left, ...contacts])).toEqual(['Elin Berg (Operations)', 'Tom Dahl', 'Ada Vik']);
  expect(dealPeople({ contactId: 'c9' }, [left])).toEqual(['Una Lie (No longer there)']);
  expect(dealPeople({ contactName: 'tom dahl', people: ['c2'] }, contacts)).toEqual(['Tom Dahl', 'Ada Vik']);
  const deals = [
    // It was forecast for the end of the year, and won before.
    {
      name: 'Room',
      stage: 'Closed Won',
      amount: 1200,
      contactId: 'c1',
      closeDate: '2026-12-31',
      stageEnteredAt: '2026-11-20T12:00',
      nextStep: 'Get it signed',
    },
    ...['Dead end', 'Closed-Lost', 'Lost to a rival', 'Disqualified'].map((stage) => ({ stage })),
    { name: 'Schulung Monteur*innen', contactId: 'c2' },
  ];
  expect(dealsBody(deals, contacts, null, now)).toBe(
    '- **Room** — Closed Won · $1,200 · close 2026-11-20\n  - with: Tom Dahl\n- Schulung Monteur*innen\n  - with: Ada Vik',
  );
  const file = { name: 'Plan.pdf', kind: 'application/pdf', by: '', at: '2026-11-21' };
  expect(
    docsBody([
      { ...file, size: 1_572_864 },
      { ...file, name: 'Mail.eml', size: 1 },
    ]),
  ).toMatch(/^- \*\*Plan.pdf\*\* — PDF · 1.5 MB · filed 2026-11-21\n\nThese stay/);
  const held = { at: '2026-11-20', label: 'Visit', done: true, url: '' };
  const log = logsBody(
    [{ subject: 'Doors', lastAt: '2026-11-22', count: 1 }],
    [{ text: 'Secret', internal: true, createdAt: '2026-11-23' }],
    [],
    [held, held],
    { windowDays: 90, includeInternal: false, nowMs: now },
  );
  expect(log.split('\n').slice(0, 3)).toEqual([
    '**1** email thread · **2** meetings held · last 2026-11-22',
    '',
    '- 2026-11-22 · Email — “Doors”',
  ]);
  const brief = { priorities: ['Less waste [call 2]', 'less waste.'], timeline: [{ date: '2026-01-01', what: 'Opened' }, { what: '' }] };
  expect(briefBody(brief, ' Go easy ', now)).toBe(
    '**What I’d tell you:** Go easy\n\n### Priorities\n- Less waste\n\n### Latest developments\n- 2026-01-01 — Opened',
  );
  expect(briefBody(null, '', now)).toBe('');
  expect(briefBody({ risks: ['They waver. '.repeat(30)] }, '', now)).toMatch(/waver\. …$/);
});

test('readers have a role, names are mended by a letter or two, and a day’s meeting has one row', () => {
  expect(
    ['Customer Success Manager', 'Partner Manager', 'Sales Engineer', 'VP Sales', 'Baker'].map((title) => roleFor(title, 'odd')),
  ).toEqual(['cs', 'partner', 'consultant', 'manager', 'other']);
  expect(['Senior Account Manager', 'Solutions Architect', 'Channel Partner Lead', 'Support Specialist'].map(guessRole)).toEqual([
    'manager',
    'consultant',
    'partner',
    'cs',
  ]);
  expect(teamLensRule([])).toMatch(/^ THESE READERS .* below\. $/);
  const people = ['Elin Bergstrom', { name: 'Tom Ash' }];
  expect(fixNames('Elin Bergstom and elin Bergstom met Elin Vagstrom and Tom Ashe', people)).toBe(
    'Elin Bergstrom and elin Bergstom met Elin Vagstrom and Tom Ashe',
  );
  expect(fixNames('Elin Bergstrom’s plan and Elin Bergstom’s note', people)).toBe('Elin Bergstrom’s plan and Elin Bergstrom’s note');
  expect(fixNames('Dr. Meyer, Eva Meyer und Eva Meiers Plan', ['Dr. Eva Meier'])).toBe('Dr. Meyer, Eva Meier und Eva Meiers Plan');
  expect(fixNames('Anna Berger and Anna Bergr', ['Anna Berg', 'Anna Berger'])).toBe('Anna Berger and Anna Berg');
  const rows = [
    { at: '2026-11-20', title: 'Call', summary: 'A long one' },
    { at: '2026-11-20', title: 'Layout review', summary: 'Short' },
  ];
  expect(oneMeeting(rows)).toEqual([{ at: '2026-11-20', title: 'Layout review', summary: 'A long one' }]);
  // Two recordings are two conversations, whatever they are called.
  const recorded = rows.map((row, index) => ({ ...row, txId: `tx-${index}` }));
  expect(oneMeeting(recorded)).toEqual(recorded);
  expect(oneMeeting(recorded.toReversed())).toEqual(recorded.toReversed());
});

test('no way of writing an amount gets past the rule for partners', () => {
  const text = 'They pay $184,000 (EUR 2 million), 184k or 184.000 for 24 doors in 2027.';
  expect(withoutMoney(text, [184_000])).toBe('They pay, or for 24 doors in 2027.');
  for (const amount of [
    '1,2 Mio. €',
    '184 000 kr',
    '184 Tsd. Euro',
    '184 T€',
    '5000,- EUR',
    "CHF 20'000.–",
    '$5-10k',
    'A$ 5,000',
    '2 000 zł',
  ])
    expect(withoutMoney(`They pay ${amount} for 24 doors`)).toBe('They pay for 24 doors');
  expect(withoutMoney('24 doors in 2027', [184_000, 2027])).toBe('24 doors in 2027');
  expect(withoutMoney('They pay 2,027 for 24 doors by 2027-03-01', [2027])).toBe('They pay for 24 doors by 2027-03-01');
});

test('a company is read at its public website alone, and an excuse is no overview', () => {
  const sites = [
    'marsvik.example/about',
    'http://10.0.0.4',
    'https://nas.local',
    'localhost:3000',
    'marsvik',
    'ftp://a.example',
    '[::1]',
    'холод.рф',
  ];
  expect(sites.map(siteOf)).toEqual(['https://marsvik.example', '', '', '', '', '', '', 'https://xn--d1anib6a.xn--p1ai']);
  expect(tidy('Sorry, I could not find anything at all about this one company.')).toBe('');
  expect(tidy('**Marsvik** freezes [cod](https://x.example) and haddock [1, 2] at the quay in Bergen 【4】.')).toBe(
    'Marsvik freezes cod and haddock at the quay in Bergen.',
  );
  expect(tidy('They freeze fish at the quay each day. '.repeat(60))).toMatch(/^.{200,900}day\.$/);
});

test('a plan that a reader edits lands once all its parts are there', () => {
  const zone = {};
  const words = btoa(String.fromCharCode(...new TextEncoder().encode('### Zeig\n- Kühlung')));
  const part = (index: number, text: string, key = 'k') => ({ by: 'Ben', fields: { key, accountId: 'c', part: `${index}/2`, c0: text } });
  const [one, two] = [part(0, words.slice(0, 9)), part(1, words.slice(9))];
  expect(takePageEdits(zone, [two, part(2, 'x'), { fields: { key: 'o', accountId: 'c', part: '0/7' } }])).toEqual([]);
  expect(takePageEdits(zone, [one])).toMatchObject([{ cid: 'c', text: '### Zeig\n- Kühlung', by: 'Ben' }]);
  expect(takePageEdits(zone, [one, two])).toEqual([]);
  takePageEdits(
    zone,
    Array.from({ length: 11 }, (_, index) => part(0, 'x', `half ${index}`)),
  );
  expect(Object.keys(Reflect.get(zone, 'planParts') as object)).toHaveLength(10);
  expect(headed('Here is the plan:\n\n**Their business**\n- a\n\n## Show:\n- c')).toBe('### Their business\n- a\n\n### Show\n- c');
  expect(split('### About their business\n- a\n- b\n### Show\n- c')).toEqual({ business: ['a', 'b'], plan: '### Show\n- c' });
});

test('an agenda keeps what is about the demonstration', () => {
  expect(
    scrub(
      '```md\nIn short\n# Agenda\n* the dashboard\n- Their sales were flat\n## Facts\nFounded in 1987:\n- 12 boats\n### Notes\nOnly words\n```',
    ),
  ).toBe('In short\n### Agenda\n- the dashboard\n### Notes\nOnly words');
  const plan = '### Open with\n- Two pallets lost in June\n### Show\n- Alerts by text message\n### Ask\n- Who signs off on new sensors?';
  expect(scrub(plan)).toBe(plan);
  expect(bulletsUnder('Next steps:\n\n• One\n- Two\nElse\nNext steps\n- Three', 'next steps')).toEqual(['One', 'Two']);
  const zone = {
    entityId: 'c',
    roomToken: 'r',
    content: {
      agenda: [
        { time: '10', label: 'Layout', who: '' },
        { time: '11', label: '', who: '' },
      ],
    },
  };
  expect(agendaFor([{ ...zone, unpublishedAt: 'x' }, zone], 'c')).toHaveLength(1);
});
