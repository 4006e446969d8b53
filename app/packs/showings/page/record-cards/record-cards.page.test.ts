import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Question, ShowingDay, Stop } from '../../shared/showing-day.ts';

const { answers, asked } = serve({});
const failed = vi.fn();
expose({ _bzFail: failed, _phCoverDataUrl: () => Promise.resolve('') });
const { _sdStopFromRecord, _sdZoneLine } = await import('./index.ts');
const { holdDay, holdKept, holdPeople, holdStops, mergeStops } = await import('./hand.ts');
const { holdBank } = await import('./questions.ts');
const { _sdPublishHtml } = await import('./draw.ts');

test('what is typed here and what another window stored both stay', () => {
  const stop = (id: string, address: string, more: Partial<Stop> = {}): Stop => ({ id, address, ...more });
  const base = [stop('a', 'A'), stop('b', 'B'), stop('c', 'C'), stop('d', 'D')];
  // Here: a half-typed row, a headline, one taken off. There: another time, one taken off, one added.
  const mine = [stop('a', 'A', { headline: 'Bright' }), stop('c', 'C'), stop('d', 'D'), stop('new', '5 Ne')];
  const stored = [stop('e', 'E'), stop('a', 'A', { at: '10:00' }), stop('b', 'B'), stop('c', 'C')];
  expect(mergeStops(base, mine, stored)).toEqual([
    stop('e', 'E'),
    stop('a', 'A', { at: '10:00', headline: 'Bright' }),
    stop('c', 'C'),
    stop('new', '5 Ne'),
  ]);
  // A window that closes asks first where a home would be lost, and not for an empty row.
  const asksWith = (...stops: Stop[]): boolean => {
    holdStops(stops);
    return holdsTyped();
  };
  holdDay({ id: 'day', stops: [stop('a', 'A')] });
  expect([asksWith(stop('a', 'A'), stop('n', '')), asksWith(stop('a', 'A'), stop('n', '5 New St')), asksWith()]).toEqual([
    false,
    true,
    true,
  ]);
  asksWith(stop('a', 'A'));
  expect([on._sdSpan([stop('a', 'A', { at: '23:45' }), stop('b', 'B', { at: '09:00', mins: 0 })]), on._sdSpan([stop('a', 'A')])]).toEqual([
    '9:00 AM – 12:15 AM',
    '',
  ]);
});

test('a stop that moves to another home takes nothing along, and no seller hears what buyers say', async () => {
  const contact = (id: string): object => ({ entityType: 'contact', id, name: id, record: {} });
  const home = {
    entityType: 'property',
    id: 'P',
    name: 'P',
    record: { City: 'Cedar Bend', Street_Address: '1 Elm', 'Unit #': '2B', Bedrooms: '3', ownerRef: 'contact:owner' },
  };
  const moved = (links: object[], record: object = {}): Promise<Stop> => {
    answers['/api/entity/on_market/L'] = { ok: true, record: { id: 'L', listPrice: '300000', ...record } };
    answers['/api/entity-links/L'] = { ok: true, links, dangling: 0 };
    const before = {
      id: 's',
      at: '10:00',
      listingId: 'K',
      address: '9 Oak',
      town: 'Far',
      price: '1',
      photo: 'x',
      agentContactId: 'former',
    };
    return _sdStopFromRecord({ id: 'L', type: 'on_market' }, { ...before, blurb: 'Typed' });
  };
  const found = {
    id: 's',
    at: '10:00',
    blurb: 'Typed',
    address: '1 Elm 2B',
    town: 'Cedar Bend',
    price: '300000',
    photo: '',
    headline: '3 bd',
  };
  expect(await moved([home, contact('vi')])).toMatchObject({ ...found, agentContactId: 'vi' });
  expect(await moved([home, contact('owner')])).toMatchObject({ agentContactId: '' });
  expect(await moved([home, contact('vi'), contact('ben')])).toMatchObject({ agentContactId: '' });
  const named = { listingAgentRef: 'contact:dana' };
  expect(await moved([home, contact('vi'), contact('ben')], named)).toMatchObject({ agentContactId: 'dana' });
});

test('a day follows the list of questions until it has a choice of its own, which follows their order', async () => {
  openFrame();
  const chips = (key: string, isOn: boolean): Question => ({ key, label: key, kind: 'chips', on: isOn, options: [{ v: 'y', l: 'Yes' }] });
  let stored = [chips('price', true), chips('yard', false), chips('light', true)];
  holdBank(stored);
  holdDay({ id: 'day' } as ShowingDay);
  answers['GET /api/zevir/questions'] = () => ({ ok: true, bank: stored });
  answers['POST /api/zevir/questions'] = ({ bank }: { bank: Question[] }) => ({ ok: true, bank: (stored = bank) });
  answers['POST /api/entity/showing_day'] = ({ record }: { record: object }) => ({ ok: true, id: 'day', record });
  const writes = (): typeof asked => asked.filter(({ body }) => body);
  const written = (): unknown =>
    writes()
      .slice(-2)
      .map(({ path, body }) => [path.split('/').at(-1), keysIn(body)]);
  const keysIn = (body: unknown): string[] => {
    const { bank, record } = body as { bank?: Question[]; record?: ShowingDay };
    return (bank ?? record?.questions ?? []).map(({ key }) => key);
  };
  expect(on._vqSelected({}, on._vqBank)).toEqual({ price: true, light: true });
  asked.length = 0;
  await on._vqMove('day', 'price', -1);
  expect(writes()).toHaveLength(0);
  await on._vqTick('day', 'yard', true);
  // Meanwhile another window adds a question to the list.
  stored = [...stored, chips('noise', false)];
  await on._vqMove('day', 'price', 1);
  expect(written()).toEqual([
    ['questions', ['yard', 'price', 'light', 'noise']],
    ['showing_day', ['yard', 'price', 'light']],
  ]);
  // A day that another window deleted meanwhile doesn't come back.
  expect(writes().at(-1)?.body).toMatchObject({ existing: true });
  // However fast the buttons are pressed, each press counts.
  await Promise.all([
    on._vqMove('day', 'noise', -1),
    on._vqMove('day', 'noise', -1),
    on._vqTick('day', 'noise', true),
    on._vqTick('day', 'light', false),
  ]);
  expect(stored.map(({ key }) => key)).toEqual(['yard', 'noise', 'price', 'light']);
  expect(keysIn(writes().at(-1)?.body)).toEqual(['yard', 'noise', 'price']);
  // What the form lacks is said, and nothing is written.
  const before = writes().length;
  on._vqForm('day', '');
  await on._vqAddSave('day');
  expect(failed).toHaveBeenLastCalledWith('Could not add it', new Error('The question needs some words.'));
  expect(writes()).toHaveLength(before);
});

test('whoever was put on a day by mistake leaves the page that they joined with it', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<p id="sdZoneLine"></p>');
  holdDay({ id: 'day' } as ShowingDay);
  const zone = { id: 'zone', name: 'Whitfield Rudi Zadu', live: true, url: '', pk: '' };
  const joined = [{ id: 'wrong', name: 'Kim Whitfield' }];
  answers['/api/buyer-zone/for-day'] = () => ({ ok: true, zone, created: false, joined: joined.splice(0) });
  answers['/api/events/attendees'] = { ok: true, attendees: [] };
  for (const type of ['showing_day', 'buyer_zone']) answers[`POST /api/entity/${type}`] = { ok: true };
  await on._sdPersonLink('day', 'wrong');
  asked.length = 0;
  // Who was on it before stays there, and who was put there with another day.
  await on._sdPersonUnlink('other', 'wrong');
  for (const id of ['ana', 'wrong']) await on._sdPersonUnlink('day', id);
  const left = asked.filter(({ path }) => path.endsWith('/buyer_zone')).map(({ body }) => body);
  expect(left).toEqual([{ action: 'unlink', fromId: 'zone', toId: 'wrong' }]);

  // A look at an old day makes no page for people who have bought since; putting somebody on it does.
  const ensured = async (more: object): Promise<unknown[]> => {
    holdDay({ id: 'day', ...more });
    asked.length = 0;
    await _sdZoneLine('day');
    await on._sdPersonLink('day', 'ana');
    return asked.flatMap(({ path, query }) => (path.endsWith('/for-day') ? query.has('ensure') : []));
  };
  expect([await ensured({ date: '2020-01-02' }), await ensured({ date: '2999-01-02' }), await ensured({ status: 'Cancelled' })]).toEqual([
    [false, true],
    [true, true],
    [false, true],
  ]);
});

test('who did not get the summary of a day is named, with the reason', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<p id="sdOutMsg"></p>');
  const people = ['ana', 'ben'].map((name) => ({ name, email: `${name}@w.example`, fresh: true, zone: true }));
  const failed = ['ben@w.example: The mailbox is full.'];
  let sent = 1;
  holdDay({ id: 'day' });
  holdPeople([{ id: 'zoe', name: 'Zoë', email: '' }] as Parameters<typeof holdPeople>[0]);
  answers['POST /api/showing-day/summary-out'] = ({ preview }: { preview?: boolean }) =>
    preview ? { ok: true, rated: true, people } : { ok: true, sent, failed };
  const said = async (): Promise<unknown[]> => {
    const sending = on._sdSummaryOut('day', document.createElement('button'));
    await vi.waitFor(() => expect(document.querySelector('dialog[open]')?.textContent).toContain('No email address on file: Zoë.'));
    document.querySelector<HTMLElement>('#confirmOkBtn')!.click();
    await sending;
    return [
      document.querySelector('#sdOutMsg')?.textContent,
      [...document.querySelectorAll('.toast')].at(-1)?.textContent?.includes('Not sent'),
    ];
  };
  expect(await said()).toEqual([`Sent to 1 buyer. ${failed[0]}`, false]);
  sent = 0;
  expect(await said()).toEqual([failed[0], true]);
});

test('a page that a colleague published is shown as live, with its links and where it is changed', () => {
  const links = { zevirLinks: { ana: 'https://pages.example/zevir.html?p=1' }, zevirAgentUrl: 'https://pages.example/zevir.html?p=2' };
  const shown = (day: object): string => String(_sdPublishHtml('day', { id: 'day', ...day }));
  // Whoever published it may have left; then the day can have a page from here.
  expect(shown(links)).toMatch(/to give the day a page from here/);
  expect(shown(links)).toContain('_sdPublishDay');
  holdKept('It is changed on their computer.');
  const theirs = shown(links);
  holdKept('');
  expect(theirs).toContain('It is changed on their computer.');
  expect(theirs).not.toContain('_sdPublishDay');
  expect(theirs).toMatch(/Live[\s\S]*\?p=1/);
  // The agent's own page is its publisher's.
  expect(theirs).not.toMatch(/Not published|You may rate/);
  expect(shown({ ...links, zevirToken: 'day' })).toMatch(/Live[\s\S]*\?p=1[\s\S]*You may rate/);
  expect(shown({})).toContain('Not published');
});
