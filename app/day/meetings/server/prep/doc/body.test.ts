import { afterEach, expect, test, vi } from 'vitest';
import { fromSections, mergeGaps, mergePeople, normalize, pointsOf, splitBlocks } from './body.ts';

afterEach(() => vi.unstubAllEnvs());

const said = `**Goal:** Agree on the pilot.

### Value propositions
- Alerts at night — nobody drives out
- **Fewer visits**

Questions:
1. Who signs?
2) When does the hall open?

## Objections
- The last system called too often — ours learns the rooms first
- Too dear

**Reasoning behind the value propositions**
They said so in May.
- And in June.

People
Dana Lee (buyer)

## Next steps
* Send the price`;

test('a prompt’s text is read into the page, whatever marks it uses', () => {
  const body = fromSections([{ name: 'Meeting prep', text: said }]);
  expect(body).toMatchObject({
    goal: 'Agree on the pilot.',
    summary: 'They said so in May.',
    valueProps: [
      { title: 'Alerts at night', why: 'nobody drives out' },
      { title: 'Fewer visits', why: '' },
    ],
    questions: ['Who signs?', 'When does the hall open?'],
    objections: [
      { objection: 'The last system called too often', answer: 'ours learns the rooms first' },
      { objection: 'Too dear', answer: '' },
    ],
    nextSteps: ['Send the price'],
  });
  expect(body.company.context).toContain('And in June.');
});

test('lines across the page are no words, and a table’s rows are read like a list', () => {
  const text = `# Meeting prep

---

## People
| Name | Why |
|:-----|----:|
| Dana Lee | Signs |

***
## Next steps
- [ ] Send the price
> Be brief.`;
  const body = fromSections([{ name: 'Meeting prep', text }]);
  expect(body).toMatchObject({
    summary: '',
    people: [{ name: 'Dana Lee', angle: 'Signs' }],
    nextSteps: ['Send the price', 'Be brief.'],
  });
});

test('an answer stays with its objection, and what explains an item with that item', () => {
  const text = `🎯 **Goal**
Agree on the pilot.
**Value propositions**
1. **Less waste**
   They lost 40 pallets in March.
**Objections**
- "No budget until July"
  - *Response:* Bill it in July.
- **Objection:** Too complex. **Answer:** It takes a day.`;
  expect(fromSections([{ name: 'Meeting prep', text }])).toMatchObject({
    goal: 'Agree on the pilot.',
    valueProps: [{ title: 'Less waste', why: 'They lost 40 pallets in March.' }],
    objections: [
      { objection: 'No budget until July', answer: 'Bill it in July.' },
      { objection: 'Too complex.', answer: 'It takes a day.' },
    ],
  });
});

test('an objection may be a heading of its own, and why to ask is no question', () => {
  const objections = `### 1. "It is too dear."\n**Response:** Begin with one hall.\n**Objection 2: No time**\n- Response: It takes a day.`;
  const questions = '1. **Who signs?**\n   - *Why ask:* Two have left.\n2. When?';
  const sections = [
    { name: 'Objection handling', text: objections },
    { name: 'Discovery questions', text: questions },
  ];
  expect(fromSections(sections)).toMatchObject({
    summary: '',
    objections: [
      { objection: 'It is too dear.', answer: 'Begin with one hall.' },
      { objection: 'No time', answer: 'It takes a day.' },
    ],
    questions: ['Who signs? — Two have left.', 'When?'],
  });
});

test('a text without headings goes where its prompt’s name says, and a long one gets a title of whole words', () => {
  const long = 'cold rooms that watch themselves '.repeat(5).trim();
  const [value] = fromSections([{ name: 'Value propositions', text: long }]).valueProps;
  expect(value?.title.length).toBeLessThanOrEqual(108);
  expect([value?.title.endsWith(' …'), value?.title.endsWith('…'), value?.why]).toEqual([false, true, long]);
  const two = 'It pays for itself in a year. The sensors replace two visits a week.';
  expect(fromSections([{ name: 'Value', text: two }]).valueProps).toEqual([
    { title: 'It pays for itself in a year', why: 'The sensors replace two visits a week.' },
  ]);
  expect(splitBlocks('It is 5:30: we go.')).toEqual([{ head: '', items: [], paragraphs: ['It is 5:30: we go.'] }]);
});

test('an AI’s answer is brought into bounds, and its gaps filled', () => {
  const people = [...Array.from({ length: 11 }, (_, at) => ({ name: `P${at}`, title: 'Buyer' })), { name: 'p1' }, {}];
  const own = normalize({
    goal: { text: '**Win**' },
    questions: 'Who signs?',
    people,
    company: 7,
    objections: ['Dear'],
    history: [{ text: 'x', src: '2' }],
  });
  expect(own).toMatchObject({
    goal: 'Win',
    questions: ['Who signs?'],
    objections: [{ objection: 'Dear', answer: '' }],
    history: [{ point: 'x', source: 2 }],
  });
  expect([own.people.length, own.people[0]]).toEqual([10, { name: 'P0', role: 'Buyer', angle: '' }]);
  const parsed = normalize({ questions: ['When?'], nextSteps: ['Call'], deal: { status: 'Open' } });
  expect(mergeGaps(own, parsed)).toMatchObject({ questions: ['Who signs?'], nextSteps: ['Call'], deal: { status: 'Open' } });
});

test('a heading is taken at its meaning', () => {
  const text = '## Follow-up questions\n- Who signs?\n\n## Success stories\n- Harlow saved a day a week\n\n## Next steps\n- Call';
  expect(fromSections([{ name: 'Brief', text }])).toMatchObject({ questions: ['Who signs?'], outcome: '', nextSteps: ['Call'] });
});

test('labels without marks are headings, too, where they name a part of the page', () => {
  const text = `Goal: Agree on the pilot.
Where we stand: The quote is open.
Objections:
- "Too expensive" - the outage in August cost more
Next steps: Send the contract.`;
  const body = fromSections([{ name: 'Meeting prep', text }]);
  expect(body).toMatchObject({
    goal: 'Agree on the pilot.',
    objections: [{ objection: 'Too expensive', answer: 'the outage in August cost more' }],
    nextSteps: ['Send the contract.'],
  });
  expect(body.company.context).toEqual(['Where we stand: The quote is open.']);
});

test('people of the page are those on file, with what was said of them', () => {
  const onFile = [
    { name: 'Dana Lee', title: 'Buyer' },
    { name: 'Bob', title: '' },
    { name: 'José García', title: 'CFO' },
  ];
  const more = [
    { name: 'Dana', role: 'Head', angle: 'signs' },
    { name: 'Bob Vance', role: 'Chef', angle: '' },
    { name: 'Ada', role: '', angle: 'new' },
    { name: 'Dr. Jose Garcia', role: '', angle: 'pays' },
  ];
  expect(mergePeople(onFile, more)).toEqual([
    { name: 'Dana Lee', role: 'Buyer', angle: 'signs' },
    { name: 'Bob', role: 'Chef', angle: '' },
    { name: 'José García', role: 'CFO', angle: 'pays' },
    { name: 'Ada', role: '', angle: 'new' },
  ]);
});

test('what was said before is told in the words of those who said it', () => {
  const passage = { title: 'Demo', date: '2026-03-02T09:30:00.000Z', kind: 'activity', text: 'activity Type: meeting\nics Uid: x@y' };
  const mail = { ...passage, title: 'Roof', kind: 'email', text: 'Roof\nFrom: Ann <a@x.example>\nTo: b@y.example\n\nWe need four.' };
  const later = { ...mail, date: '2026-03-04' };
  const noted = { ...passage, text: 'activity Type: call\nnotes: They wait for the board.' };
  expect(pointsOf([later, mail, passage, noted], '2026-03-04T08:00:00.000Z')).toEqual([
    { point: 'Roof: We need four.', source: 2 },
    { point: 'Demo', source: 3 },
    { point: 'Demo: They wait for the board.', source: 4 },
  ]);
});

test('a mail of yesterday afternoon was written before a meeting of this morning, also in Auckland', () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const mail = { title: 'Gate', kind: 'note', date: '2027-01-11T03:00:00.000Z', text: 'Two gates.' };
  const ofToday = { ...mail, date: '2027-01-11T18:00:00.000Z' };
  expect(pointsOf([mail, ofToday], '2027-01-11T20:00:00.000Z')).toEqual([{ point: 'Gate: Two gates.', source: 1 }]);
});
