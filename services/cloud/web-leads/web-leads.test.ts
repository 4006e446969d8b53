import { expect, test } from 'vitest';
import { startWorld } from '../testing.ts';

test('a form’s key leads to its owner until it is rotated, and visits are counted by page and origin', async () => {
  await using world = await startWorld([], ['ann@quill.example', 'ben@oak.example']);
  const [ann, ben] = world.installs.map((app) => app.loadConfig());
  const ask = (op: string, sent: object, { userEmail: email, appToken: token } = ann!): Promise<Record<string, unknown>> =>
    world.post(`/leads/${op}`, { email, token, ...sent });
  const [key, newer, beacon] = ['a', 'b', 'c'].map((letter, at) => `${at < 2 ? 'lf' : 'bc'}_${letter.repeat(24)}`);
  const submit = async (sent: Record<string, string>): Promise<[number, string | null]> => {
    const answer = await fetch(`${world.cloud.address}/leads/submit`, { method: 'POST', body: new URLSearchParams(sent) });
    return [answer.status, answer.headers.get('access-control-allow-origin')];
  };
  const lead = { key: key!, name: 'Cy Fir', email: 'cy@fir.example', message: 'Hello\nthere', p: 'https://quill.example/contact' };
  expect(await submit(lead)).toEqual([403, '*']);
  expect(await ask('register', { key, kind: 'form' })).toEqual({ ok: true, key });
  expect(await ask('register', { key, kind: 'form' }, ben)).toMatchObject({ ok: false });
  // The second comes from a visitor whom the first answer never reached, and whose phone sets a full stop.
  expect([
    await submit(lead),
    await submit({ ...lead, email: 'cy@fir.example. ' }),
    await submit({ key: key!, name: 'Nobody' }),
    await submit({ ...lead, email: 'cy@fir' }),
  ]).toEqual([
    [200, '*'],
    [200, '*'],
    [400, '*'],
    [400, '*'],
  ]);
  const pulled = await ask('pull', { since: 0 });
  expect(pulled['leads']).toHaveLength(1);
  expect(pulled).toMatchObject({ leads: [{ name: 'Cy Fir', message: 'Hello\nthere', business: '' }], more: false });
  expect(await ask('pull', { since: pulled['cursor'] })).toMatchObject({ leads: [] });
  const ids = (pulled['leads'] as { id: string }[]).map(({ id }) => id);
  expect([await ask('ack', { ids }, ben), await ask('ack', { ids })]).toMatchObject([{ removed: 0 }, { removed: 1 }]);
  await ask('register', { key: newer, kind: 'form' });
  expect(await submit(lead)).toEqual([403, '*']);
  // It still stands in old pages.
  expect(await ask('register', { key, kind: 'form' }, ben)).toMatchObject({ ok: false });

  await ask('register', { key: beacon, kind: 'beacon' });
  for (const r of ['https://küchen.example/?q=x', 'https://quill.example/'])
    await world.post('/leads/look', { key: beacon, p: 'https://quill.example/möbel?utm=1', r });
  expect(await ask('visits', {})).toMatchObject({
    today: 2,
    d30: 2,
    byDay: [...Array.from({ length: 29 }, () => ({ n: 0 })), { n: 2 }],
    topPages: [{ k: '/möbel', n: 2 }],
    topRefs: [{ k: 'küchen.example', n: 1 }],
  });
});
