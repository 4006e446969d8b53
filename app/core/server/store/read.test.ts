import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { openTestStore } from './testing.ts';

const deal = tableName('deal');
const mail = tableName('mail');

test('each kind of read follows every write, in the order of the table', async () => {
  const store = openTestStore();
  const once = async (): Promise<string[]> => {
    const found: string[] = [];
    await store.eachLite(deal, ['name', 'size'], ({ name }) => found.push(String(name)));
    return found;
  };
  const names = async (): Promise<string[][]> => [
    store.getAll(deal).map(({ name }) => String(name)),
    (await store.find(deal)).map(({ name }) => String(name)),
    store.findLite(deal, ['name']).map(({ name }) => String(name)),
    await once(),
    (JSON.parse(Buffer.concat([...store.texts(deal)]).toString()) as { name: string }[]).map(({ name }) => name),
  ];
  const all = (...expected: string[]): string[][] => [expected, expected, expected, expected, expected];
  expect(await names()).toEqual(all());
  for (const id of ['c', 'a', 'b']) await store.put(deal, { id, name: id });
  expect(await names()).toEqual(all('c', 'a', 'b'));
  await store.put(deal, { id: 'c', name: 'C' });
  expect(await names()).toEqual(all('C', 'a', 'b'));
  await store.put(deal, { id: 'c', name: 'CC' });
  await store.remove(deal, 'a');
  await store.put(deal, { id: 'a', name: 'again' });
  expect(await names()).toEqual(all('CC', 'b', 'again'));
  expect(store.count(deal)).toBe(3);

  store.rawRun(`UPDATE deal SET data = json_set(data, '$.name', ?) WHERE id = ?`, ['repaired', 'b']);
  expect(await names()).toEqual(all('CC', 'repaired', 'again'));
  store.rawExec('BEGIN');
  await store.put(deal, { id: 'd', name: 'd' });
  expect(store.getAll(deal)).toHaveLength(4);
  store.rawExec('ROLLBACK');
  expect(await names()).toEqual(all('CC', 'repaired', 'again'));
  store.rawExec('DROP TABLE deal');
  expect(await names()).toEqual(all());
  await store.put(deal, { id: 'e', name: 'new' });
  expect(await names()).toEqual(all('new'));
});

test('what a reader does to a record reaches nobody else', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a', team: [{ name: 'Ann' }] });
  for (const read of [async () => store.getAll(deal), () => store.find(deal), async () => store.findLite(deal, ['team'])]) {
    const [row] = (await read()) as { team?: unknown }[];
    if (Array.isArray(row?.team)) row.team[0].name = 'changed';
    else row!.team = 'changed';
  }
  expect(store.getAll(deal)[0]?.team).toEqual([{ name: 'Ann' }]);
  expect(store.findLite(deal, ['team'])).toEqual([{ id: 'a', team: '[{"name":"Ann"}]' }]);
});

const indexings = [
  ['looks at each record', {}],
  ['uses an index', { indexed: { deal: ['size', 'email', 'company'] } }],
] as const;

test.each(indexings)('a query compares type and value where it %s', async (_, settings) => {
  const store = openTestStore(settings);
  await store.put(deal, { id: 'a', email: 'Ann@harlow.example', size: 5 });
  store.rawRun(`INSERT INTO deal (id, data) VALUES ('b', 'not JSON')`);
  const cases: [object, number][] = [
    [{}, 1],
    [{ size: 5 }, 1],
    [{ size: '5' }, 0],
    [{ email: 'Ann@harlow.example' }, 1],
    [{ size: 5, email: 'ann@harlow.example' }, 0],
    [{ missing: undefined }, 0],
  ];
  for (const [query, found] of cases) expect(await store.find(deal, query), JSON.stringify(query)).toHaveLength(found);
});

test.each(indexings)('a query follows every write too, in the order of the table, where it %s', async (_, settings) => {
  const store = openTestStore(settings);
  const atHarlow = async (): Promise<string> => (await store.find(deal, { company: 'Harlow' })).map(({ id }) => id).join('');
  const put = (id: string, company: string): Promise<unknown> => store.put(deal, { id, company });
  for (const id of 'abcd') await put(id, id === 'b' ? 'Other' : 'Harlow');
  expect(await atHarlow()).toBe('acd');
  await put('e', 'Harlow');
  await store.remove(deal, 'c');
  expect(await atHarlow()).toBe('ade');
  await put('b', 'Harlow');
  expect(await atHarlow()).toBe('abde');
  await put('d', 'Other');
  await put('c', 'Harlow');
  expect(await atHarlow()).toBe('abec');
});

test.each(indexings)('of many values in several fields any finds a record, once, where the query %s', async (_, settings) => {
  const store = openTestStore(settings);
  expect(await store.findAny(deal, { company: ['Harlow'] })).toEqual([]);
  await store.put(deal, { id: 'a', company: 'Harlow', email: 'ann@harlow.example' });
  await store.put(deal, { id: 'b', company: 'Other', size: 5 });
  await store.put(deal, { id: 'c', company: 'Marsh', email: 'bo@marsh.example' });
  await store.put(deal, { id: 'd', email: 'ann@harlow.example' });
  const found = await store.findAny(deal, { company: ['Harlow', 'Marsh', 'Harlow'], email: ['ann@harlow.example'], size: ['5'] });
  expect(found.map(({ id }) => id)).toEqual(['a', 'c', 'd']);
  expect(await store.findAny(deal, { company: [] })).toEqual([]);
});

test('what any of some indexed fields holds between two texts is found once, in the order of the table', async () => {
  const store = openTestStore({ indexed: { deal: ['begins', 'ends'] } });
  const found = async (): Promise<string> =>
    (await store.findBetween(deal, ['begins', 'ends'], '2026-03', '2026-05')).map(({ id }) => id).join('');
  expect(await found()).toBe('');
  for (const [id, begins] of Object.entries({
    a: '2026-04-01',
    b: '2026-02',
    c: '2026-03',
    d: '2026-05-01',
    e: undefined,
    f: '2026-03-09',
  }))
    await store.put(deal, { id, begins });
  expect(await found()).toBe('acf');
  await store.patch(deal, 'c', { begins: '2027' });
  await store.patch(deal, 'a', { ends: '2026-04-02' });
  await store.patch(deal, 'b', { ends: '2026-04-02' });
  expect(await found()).toBe('abf');
});

test('a projection takes fields of any name, and the id of the row', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a', name: 'Harlow', won: true, 'close-date': 'x' });
  store.rawRun(`INSERT INTO deal (id, data) VALUES (?, ?), (?, ?)`, ['b', '{"name":"no id inside"}', 'c', 'not JSON']);
  const fields = ['id', 'name', 'won', 'close-date', `x') --`, 'missing'];
  const rows = [
    { id: 'a', name: 'Harlow', won: 1, 'close-date': 'x', [`x') --`]: null, missing: null },
    { id: 'b', name: 'no id inside', won: null, 'close-date': null, [`x') --`]: null, missing: null },
  ];
  expect(store.findLite(deal, fields)).toEqual(rows);
  expect(store.findLiteIds(deal, fields, ['c', 'b', 'gone', '', 'b'])).toEqual(rows.slice(1));
  expect(await store.findLiteSoon(deal, fields)).toEqual(rows);
  expect(await store.findLiteWarm(deal, fields)).toBe(2);
  expect(await store.cellTexts(deal, [['Won', 'won'], [], [`x') --`, 'close-date']])).toEqual([
    '["a",true,\u001f,"x"]',
    '["b",null,\u001f,null]',
  ]);
  expect(store.findLeanIds(deal, ['b', 'c', 'a']).map(({ id }) => id)).toEqual(['a', 'b']);
  expect(JSON.parse(Buffer.concat([...store.texts(deal)]).toString())).toEqual(store.getAll(deal));
  expect([store.text(deal, 'b'), store.text(deal, 'c')]).toEqual(['{"name":"no id inside","id":"b"}', null]);
});

test('the text of a record is always its latest', async () => {
  const store = openTestStore();
  const name = (): unknown => JSON.parse(store.text(deal, 'a') ?? 'null')?.name;
  expect(name()).toBe(undefined);
  await store.put(deal, { id: 'a', name: 'Harlow' });
  expect([name(), name()]).toEqual(['Harlow', 'Harlow']);
  await store.patch(deal, 'a', { name: 'Harlow & Sons' });
  expect(name()).toBe('Harlow & Sons');
  store.rawRun(`UPDATE deal SET data = '{"id":"a","name":"repaired"}'`);
  expect(name()).toBe('repaired');
  await store.remove(deal, 'a');
  expect(name()).toBe(undefined);
});

test('an unchanged table is answered from memory, until its copy is let go', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a', name: 'Harlow' });
  const stored = (): unknown[] => [store.findLite(deal, ['name'])[0]?.name, store.getAll(deal)[0]?.name];
  expect(stored()).toEqual(['Harlow', 'Harlow']);
  const elsewhere = new Database(store.path);
  elsewhere.exec(`UPDATE deal SET data = '{"id":"a","name":"changed elsewhere"}'`);
  elsewhere.close();
  expect(stored()).toEqual(['Harlow', 'Harlow']);
  expect(store.dropKept(60_000)).toBe(0);
  expect(store.dropKept(0)).toBe(2);
  expect(stored()).toEqual(['changed elsewhere', 'changed elsewhere']);
});

test('whole records are kept for those who read a few of their fields only once there are several', async () => {
  const store = openTestStore();
  const long = 'n'.repeat(500);
  await store.put(deal, { id: 'a', name: 'Harlow', stage: 'Won', notes: long });
  await store.findLiteSoon(deal, ['name']);
  expect(store.dropKept(0)).toBe(1);
  await store.findLiteSoon(deal, ['name']);
  expect(await store.findLiteSoon(deal, ['stage', 'notes'])).toEqual([{ id: 'a', stage: 'Won', notes: long }]);
  expect(store.dropKept(0)).toBe(3);
});

test('copies that are dear to build lie idle longer', async () => {
  const store = openTestStore({ heavy: { mail: ['body'] } });
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const table of [deal, mail]) {
    await store.put(table, { id: 'a' });
    store.getAll(table);
    store.findLite(table, ['name']);
  }
  const dropped = [2000, 2000].map((ms) => {
    vi.advanceTimersByTime(ms);
    return store.dropKept(1000);
  });
  expect(dropped).toEqual([2, 2]);
});

test('heavy fields stay on disk until somebody looks', async () => {
  const store = openTestStore({ heavy: { mail: ['body', 'html'] } });
  const sent = { id: 'm', body: 'Hello', subject: 'Hi', html: '<p>Hello</p>' };
  await store.put(mail, sent);
  await store.put(mail, { id: 'plain', subject: 'No body' });
  const first = async () => (await store.find(mail, { subject: 'Hi' }))[0]!;

  const [early, written, moved] = [await first(), await first(), await first()];
  expect(Object.keys(early).slice(0, 4)).toEqual(['id', 'body', 'subject', 'html']);
  written.body = 'Mine';
  moved.id = 'copy';
  store.rawRun(`UPDATE mail SET data = json_set(data, '$.body', 'Read late', '$.html', '') WHERE id = 'm'`);
  expect(early).toMatchObject({ body: 'Read late', html: '' });
  expect(written).toMatchObject({ body: 'Mine', html: '' });
  await store.put(mail, moved);
  expect(store.get(mail, 'copy')).toMatchObject({ subject: 'Hi', body: 'Read late' });

  expect(store.getAll(mail).map((record) => Object.keys(record).includes('body'))).toEqual([true, false, true]);
  expect((await store.find(mail, { body: 'Read late' })).map(({ id }) => id)).toEqual(['m', 'copy']);
});

test('a long read leaves others their turn and counts what they write meanwhile', async () => {
  const store = openTestStore();
  store.ensureTable(deal);
  const rows = JSON.stringify(Array.from({ length: 30_000 }, (_, i) => ({ id: `d${i}`, name: 'Harlow', notes: 'n'.repeat(200) })));
  store.rawRun(`INSERT INTO deal (id, data) SELECT value ->> 'id', value FROM json_each(?)`, [rows]);
  let turns = 0;
  const reading = store.find(deal);
  const busy = setInterval(() => (turns += 1));
  await new Promise((turn) => setTimeout(turn));
  await store.remove(deal, 'd0');
  await store.put(deal, { id: 'd29999', name: 'written meanwhile' });
  const read = await reading;
  clearInterval(busy);
  expect(turns).toBeGreaterThan(1);
  expect(read).toHaveLength(29_999);
  expect(read.at(-1)?.name).toBe('written meanwhile');
});
