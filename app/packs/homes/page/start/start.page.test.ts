import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { OhView } from './open-house.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { newZone, openAp, openBoard, openLBuyers, openOh, openSeller, openSellerPages, openZone } = await import('./index.ts');
const { fitPill, whyList } = await import('./matches.ts');
const { ohHappens } = await import('./open-house.ts');
const { sellerHappens } = await import('./seller-page.ts');
const { tagPills } = await import('./zone.ts');

const stage = (): string => document.querySelector('#zvStartStage')?.textContent ?? '';
const home = { type: 'on_market', addr: '3 C Street', town: 'Cedar', price: '', status: '', thumb: '', mine: true, closed: false, ohs: [] };
const homes = [
  { id: 'H1', ...home, seller: { id: 'S', name: 'sam Odell', email: 's@o.example' } },
  { id: 'H2', ...home, addr: '4 D Street' },
];

beforeEach(async () => {
  await on.goPanel('summary');
  on._zvsStartOn();
  on._zvsHome();
  asked.length = 0;
});

test('each view of matches keeps its own ticks, and a refused queue keeps them', async () => {
  const totals = { homes: 1, homesWithFits: 1, searches: 1, high: 1, mid: 0, low: 0, peopleSent: 0, peopleHeld: 0 };
  const row = {
    id: 'H1',
    type: 'on_market',
    address: '3 C Street',
    price: '',
    town: '',
    status: '',
    emailed: 3,
    held: 1,
    buyers: 1,
    high: 1,
    mid: 0,
    low: 0,
  };
  answers['/api/matches/board'] = {
    ok: true,
    at: '',
    searches: 1,
    rows: [row, { ...row, id: 'H9', address: 'Nobody’s', buyers: 0 }],
    totals,
  };
  const buyer = { contactId: 'B1', needId: 'N', name: 'Ana', email: '', fit: 'high', score: 90, why: [], starred: false, requestedAt: '' };
  const counts = { high: 1, mid: 0, low: 0 };
  answers['/api/listing/buyers'] = {
    ok: true,
    listingId: 'H1',
    type: 'on_market',
    address: '3 C Street',
    price: '',
    searches: 1,
    counts,
    rows: [buyer],
  };
  answers['/api/matches/queue'] = { ok: false, error: 'No mailbox.' };
  await openBoard();
  expect(stage()).not.toContain('Nobody’s');
  expect(stage()).toContain('emailed to 2 · 1 waiting for your review');
  on._zvsMSel('H1', true);
  await openLBuyers('H1');
  on._zvsMSel('B1', true);
  const sent = (): unknown => asked.findLast(({ path }) => path === '/api/matches/queue')?.body;
  await on._zvsMSend();
  expect(sent()).toEqual({ listingIds: ['H1'], contactIds: ['B1'], anyFit: true, resend: true, minFit: 'mid' });
  on._zvsBack();
  await on._zvsMSend();
  expect(sent()).toEqual({ listingIds: ['H1'], minFit: 'mid' });

  // Back from what was written, the board counts it.
  answers['/api/matches/queue'] = { ok: true, queued: [{ name: 'Ana', email: 'a@b.example', listings: 1 }], already: [], skipped: [] };
  answers['/api/matches/board'] = { ok: true, at: '', searches: 1, rows: [{ ...row, held: 2 }], totals };
  await openLBuyers('H1');
  on._zvsMSel('B1', true);
  await on._zvsMSend();
  on._zvsBack();
  on._zvsBack();
  await expect.poll(stage).toContain('emailed to 1 · 2 waiting for your review');

  answers['/api/listing/buyers'] = { ok: false, error: 'It is busy.' };
  await openLBuyers('H1');
  expect(stage()).toContain('It is busy.');
});

test('a seller’s page is not published over settings that could not be read, and an unsaved note is told', async () => {
  answers['/api/seller-zone/status'] = { ok: false, error: 'Busy.' };
  // From its own record a home is meant also where another one's address holds its own.
  const others = [...homes, { ...homes[0], id: 'H3', addr: '13 C Street' }];
  answers['/api/start/seller-homes'] = { ok: true, homes: others, canPublish: true };
  await openSeller('3 C Street', 'H1');
  expect(asked.findLast(({ path }) => path === '/api/seller-zone/status')?.query.get('listingId')).toBe('H1');
  // Typed, a number is that one alone, and who sells the home names it as well.
  answers['/api/start/seller-homes'] = { ok: true, homes: [others[1], { ...others[2], seller: undefined }], canPublish: true };
  asked.length = 0;
  await openSeller('3 C Street');
  expect(asked.some(({ path }) => path === '/api/seller-zone/status')).toBe(false);
  answers['/api/start/seller-homes'] = { ok: true, homes, canPublish: true };
  await openSeller('Sam Odell');
  expect(stage()).toContain('The page’s settings could not be read: Busy.');
  expect(stage()).not.toContain('Publish');

  answers['/api/seller-zone/status'] = {
    ok: true,
    settings: { canAnswer: true, password: 'lake', update: '', show: { questions: false } },
  };
  answers['/api/seller-zone/settings'] = { ok: true };
  answers['/api/seller-zone/update-note'] = { ok: false, error: 'Too long.' };
  answers['/api/seller-zone/publish'] = { ok: true, url: 'https://z.example/1' };
  await on._zvsSfPick('H1');
  on._zvsSf('takeDown', 'date');
  await on._zvsSfGo();
  expect(stage()).toContain('Pick the day the page comes down.');
  expect(asked.some(({ path }) => path === '/api/seller-zone/settings')).toBe(false);
  on._zvsSf('takeDown', 'sold');
  on._zvsSf('note', 'Hello');
  await on._zvsSfGo();
  expect(asked.find(({ path }) => path === '/api/seller-zone/settings')?.body).toMatchObject({ canAnswer: false, password: 'lake' });
  expect(stage()).toContain('Your note was not saved: Too long.');
});

test('what happens to a seller’s page names the seller, and leaves out what there is none of', () => {
  const show = { showings: true, feedback: true, questions: true, nearby: true, sold: true, docs: true, thread: true };
  const s = { canAnswer: true, code: '', note: 'Hi', noteWas: 'Hi', takeDown: 'never', takeDownDate: '', show } as const;
  const lines = sellerHappens({ home: homes[0]!, s, live: false });
  expect(lines[0]).toBe('A page for 3 C Street goes live, at a link of its own for Sam.');
  expect(lines.some((line) => line.startsWith('Left off'))).toBe(false);
  expect(lines).toContain('Your note stays at the top.');
  expect(lines.some((line) => line.startsWith('Sam can answer'))).toBe(true);
});

test('a zone that can’t be read opens as a record, once', async () => {
  answers['/api/start/zone'] = { ok: false, error: 'not found' };
  answers['/api/entity/buyer_zone/Z1'] = { ok: false, error: 'not found' };
  const opened = vi.spyOn(on, '_openEntityPage');
  await openZone('Z1');
  expect(opened).toHaveBeenCalledWith('buyer_zone', 'Z1');
  opened.mockRestore();
});

test('an answer that is being typed outlives what the page brings meanwhile, however much that is, and goes once it is sent', async () => {
  const at = '2026-03-02T10:00:00.000Z';
  const question = { at, who: 'Ana', text: 'asked: Is there a yard?', question: { answer: '' } };
  const visits = Array.from({ length: 12 }, (_, second) => ({
    at: `2026-03-03T10:00:${10 + second}.000Z`,
    who: 'Ana',
    text: 'read a section',
  }));
  const zone = {
    ok: true,
    id: 'Z1',
    name: 'Ana',
    roomId: 'R1',
    url: '',
    live: true,
    people: [],
    feed: [...visits, question],
    brief: '',
    stage: '',
  };
  answers['/api/start/zone'] = { ...zone, steps: [], homes: [], feedback: [] };
  answers['/api/room/activity'] = { ok: true, activity: [] };
  answers['/api/room/answer'] = { ok: true };
  await openZone('Z1');
  const box = (): HTMLTextAreaElement => document.querySelector('#zvStartStage textarea')!;
  box().value = 'Yes, a <small> one';
  box().dispatchEvent(new InputEvent('input', { bubbles: true }));
  await on._zvsZoneCheck(document.createElement('button'));
  expect(box().value).toBe('Yes, a <small> one');
  await on._zvsZoneAnswer(at, box().parentElement!.querySelector('button')!);
  expect(asked.find(({ path }) => path === '/api/room/answer')?.body).toMatchObject({ a: 'Yes, a <small> one' });
  expect(box().value).toBe('');

  const type = (text: string): void => {
    box().value = text;
    box().dispatchEvent(new InputEvent('input', { bubbles: true }));
  };
  type('Yes');
  answers['/api/room/answer'] = () => {
    type('Yes, and a shed');
    answers['/api/start/zone'] = { ...zone, feed: [{ ...question, question: { answer: 'Yes' } }], steps: [], homes: [], feedback: [] };
    return { ok: true };
  };
  await on._zvsZoneAnswer(at, box().parentElement!.querySelector('button')!);
  expect([stage().includes('Your answer: Yes'), box().value]).toEqual([true, 'Yes, and a shed']);
});

test('why a summary could not be written is told, though the work went on in the background', async () => {
  const zone = { ok: true, id: 'Z2', name: 'Ana', roomId: '', url: '', live: false, people: [], feed: [], brief: '', stage: '' };
  answers['/api/start/zone'] = { ...zone, steps: [], homes: [], feedback: [] };
  answers['/api/account/brief/refresh'] = { ok: true, started: true, total: 3 };
  answers['/api/account/brief/status'] = { ok: true, job: { running: false, done: 0, total: 3, error: 'The AI is out of credit.' } };
  await openZone('Z2');
  const told = vi.spyOn(on, 'showToast');
  vi.useFakeTimers();
  const pressed = on._zvsZoneBrief(document.createElement('button'));
  await vi.advanceTimersByTimeAsync(3000);
  vi.useRealTimers();
  await pressed;
  expect(told).toHaveBeenCalledWith({ kind: 'error', title: 'Could not write the summary', msg: 'The AI is out of credit.' });
  told.mockRestore();
});

test('an open house moves with its kind until its hours were chosen, and says what it will do', async () => {
  answers['/api/start/seller-homes'] = { ok: true, homes, canPublish: true };
  const [me, other] = [
    { id: 'me', name: 'Ada', email: 'a@b.example', role: 'You' },
    { id: 'x', name: 'Bo', email: '', role: 'Buyer Agent' },
  ];
  answers['/api/start/oh-setup'] = { ok: true, hosts: [me, other], me: 'me', fromName: '' };
  const buyer = {
    contactId: 'B1',
    needId: '',
    name: 'Ana',
    email: 'ana@b.example',
    fit: 'high',
    score: 90,
    why: [],
    starred: false,
    requestedAt: '',
  };
  // Ana has two searches.
  const others = [{ email: '' }, { fit: 'low' }, { resting: 'Under contract' }].map((more, at) => ({
    ...buyer,
    contactId: `B${at + 2}`,
    ...more,
  }));
  const rows = [buyer, ...others, { ...buyer, fit: 'mid' }];
  answers['/api/listing/buyers'] = { ok: true, rows, counts: {} };
  await openOh('H1');
  const state = (): OhView => on._zvsWizCtx().ST.cur as OhView;
  expect(state()).toMatchObject({ step: 2, o: { hosts: { me: true }, invite: { B1: true }, start: '13:00' } });
  expect([state().buyers.length, state().o.hosts['x'], state().o.invite]).toEqual([3, undefined, { B1: true }]);
  expect(stage()).toContain('Ana · Under contract');
  on._zvsOhKind('broker');
  expect([state().o.start, new Date(`${state().o.date}T12:00`).getDay()]).toEqual(['10:00', 2]);
  on._zvsOh('start', '09:30');
  on._zvsOhKind('open');
  expect(state().o).toMatchObject({ kind: 'open', start: '09:30', end: '13:00' });
  expect(ohHappens(state())[3]).toBe('1 buyer whose search it fits get the invite email, with the page link: Ana.');
  on._zvsOh('publish', false);
  expect([state().o.signIn, ohHappens(state()).some((line) => line.includes('sign-in link'))]).toEqual([false, false]);
});

test('a new seller says whether there is a home; what was left open for a buyer is not sent', async () => {
  answers['/api/entity-search'] = { ok: true, results: [] };
  openAp('seller', '  dana  de klee ');
  expect(stage()).toContain('Add a seller');
  on._zvsApStep(3);
  expect(stage()).toContain('Is there a home? Pick one of the three.');
  on._zvsApHome('known');
  on._zvsApStep(3);
  expect(stage()).toContain('The street address, at least.');

  openAp('buyer', 'tom and siobhán o’brien');
  expect([...document.querySelectorAll<HTMLInputElement>('#zvStartStage input')].slice(1, 3).map(({ value }) => value)).toEqual([
    'Tom and Siobhán',
    'O’Brien',
  ]);

  openAp('buyer', 'dana de klee');
  on._zvsAp('o.preApproved', 'Not yet');
  on._zvsAp('o.areas', ' ');
  on._zvsApStep(3);
  answers['/api/start/add-person'] = { ok: false, error: '' };
  await on._zvsApGo();
  expect(asked.find(({ path }) => path === '/api/start/add-person')?.body).toMatchObject({
    person: { firstName: 'Dana', lastName: 'De Klee' },
    profile: { preApproved: 'No' },
  });
  expect(stage()).toContain('Not added.');

  // A form that could not be made is made later, and for the same person.
  const added = { ok: true, contactId: 'dana', contactName: 'Dana', email: '' };
  answers['/api/start/add-person'] = { ...added, formError: 'No connection' };
  await on._zvsApGo();
  expect(stage()).toContain('The form was not made: No connection');
  expect(stage()).toContain('They were on file already, and no “Dana De Klee” was added.');
  answers['/api/start/add-person'] = { ...added, form: { id: 'f', url: 'https://forms.example/r/f' } };
  await on._zvsApForm();
  expect(asked.findLast(({ path }) => path === '/api/start/add-person')?.body).toEqual({ kind: 'buyer', contactId: 'dana', form: true });
  expect(stage()).toContain('Email them the form');
});

test('whoever is searched for and not on file is added by that name, unless another was typed', async () => {
  answers['/api/entity-search'] = { ok: true, results: [] };
  openAp('buyer');
  const first = (): string => [...document.querySelectorAll<HTMLInputElement>('#zvStartStage input')][1]!.value;
  on._zvsApFind('lee ann park');
  await expect.poll(first).toBe('Lee');
  on._zvsApStep(3);
  expect(stage()).toContain('Lee Ann Park becomes a new contact.');
  on._zvsApStep(1);
  on._zvsAp('p.firstName', 'Leonora');
  on._zvsApFind('leo');
  await expect.poll(() => asked.findLast(({ query }) => query.has('q'))?.query.get('q')).toBe('leo');
  await expect.poll(first).toBe('Leonora');
  openAp('buyer', 'jane doe');
  await expect.poll(() => asked.findLast(({ query }) => query.has('q'))?.query.get('q')).toBe('Jane Doe');
  on._zvsApFind('joan dow');
  await expect.poll(first).toBe('Joan');
});

test('a page for a buyer is offered to nobody of the user’s own life', async () => {
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'c', entityType: 'contact', name: 'Ana Lee', otherSide: true }] };
  await newZone('Ana');
  expect(asked.find(({ path }) => path === '/api/entity-search')?.query.get('mode')).toBe('work');
  expect(asked.map(({ path }) => path)).not.toContain('/api/buyer-zone/for-contact');
  expect(stage()).not.toContain('Ana Lee');
});

test('pills tell how well a home fits, why, and what was done with it', () => {
  expect([fitPill('mid', 120), fitPill('low', Number.NaN)].map(({ text }) => /width:(\d+)%/.exec(text)?.[1])).toEqual(['100', '4']);
  expect(whyList(['has: yard', 'not seen: garage', 'not in Lake', '1 bed short']).text.match(/class="[^"]+"|✓/g)).toEqual([
    'class="zvm-why"',
    '✓',
    'class="zvm-why muted"',
    'class="zvm-why soon"',
    'class="zvm-why soon"',
  ]);
  const tags = [
    { kind: 'starred', who: 'Ana' },
    { kind: 'fit', who: 'Ana' },
    { kind: 'starred', who: 'Marc' },
    { kind: 'toured', level: 'high' },
  ] as const;
  expect(tagPills(tags).text.replace(/<[^>]+>/g, '|')).toBe('|Starred · Ana &amp; Marc||Fits||Seen · high|');
});

test('the list of sellers’ pages shows what became of one when somebody comes back to it', async () => {
  const listed = (live: boolean): object => ({
    ok: true,
    homes: [{ ...homes[0], page: { live, url: 'https://z.example/1', publishedAt: '' } }],
    canPublish: true,
  });
  answers['/api/start/seller-homes'] = listed(true);
  answers['/api/seller-zone/status'] = { ok: true };
  await openSellerPages();
  expect(stage()).toContain('Live');
  await openSeller('', 'H1');
  answers['/api/start/seller-homes'] = listed(false);
  on._zvsBack();
  await vi.waitFor(() => expect(stage()).toContain('Taken down'));
});
