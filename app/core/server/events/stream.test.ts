import type { ServerResponse } from 'node:http';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { newId, tableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ServerEvent } from '#core/shared/events.ts';
import { answer } from '../feature.ts';
import { startTestApp, type TestApp } from '../testing.ts';
import { makeEventStream } from './stream.ts';

/** Opens a window's stream; gives its events as they come. */
async function openWindow(app: TestApp): Promise<AsyncGenerator<ServerEvent>> {
  return eventsOf(await app.request('/events'));
}

async function* eventsOf(answer: Response): AsyncGenerator<ServerEvent> {
  let text = '';
  for await (const chunk of answer.body!.pipeThrough(new TextDecoderStream())) {
    const frames = (text + chunk).split('\n\n');
    text = frames.pop()!;
    for (const frame of frames) if (frame.startsWith('data: ')) yield JSON.parse(frame.slice(6)) as ServerEvent;
  }
}

const contact = tableName('contact');
const company = tableName('company');
const journal = tableName('team_journal');

test('writes made together reach an open window as one notice', async () => {
  const app = await startTestApp([{ tables: { quiet: [journal] } }]);
  onTestFinished(() => app.close());
  await app.store.put(contact, { id: 'before' });
  const events = await openWindow(app);
  for (const id of ['a', 'b', 'c']) await app.store.put(contact, { id });
  await app.store.put(company, { id: 'd' });
  await app.store.put(journal, { id: 'e' });
  expect((await events.next()).value).toEqual({ type: 'data', tables: { contact: 3, company: 1 } });
  await app.store.put(company, { id: 'f' });
  await app.store.link('a', 'f');
  expect((await events.next()).value).toEqual({ type: 'data', tables: { company: 1, record_link: 1 } });
});

test('a notice names the window that made all writes to a table, as long as its request had no answer', async () => {
  const save: Route<{ table: string; wait?: boolean }, { ok: true }> = route('POST', '/api/save');
  const write: Route<{ table: string }, { ok: true }> = route('POST', '/api/write');
  const later = Promise.withResolvers<void>();
  const put = answer(write, { table: z.string() }, async ({ table }, { store }) => {
    await store.put(tableName(table), { id: newId('Row') });
    return { ok: true } as const;
  });
  const app = await startTestApp([
    {
      routes: [
        put,
        answer(save, { table: z.string(), wait: z.boolean().optional() }, async ({ table, wait }, { api }) => {
          if (wait) void later.promise.then(() => api(write, { table }));
          else await api(write, { table });
          return { ok: true } as const;
        }),
      ],
    },
  ]);
  onTestFinished(() => app.close());
  const events = await openWindow(app);
  const ask = (window: string, sent: object): Promise<Response> =>
    app.request(save.path, { method: 'POST', headers: { 'x-zv-window': window }, body: JSON.stringify(sent) });
  // However long the requests take, their writes are told together.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await Promise.all([ask('one', { table: 'lead' }), ask('one', { table: 'company' }), ask('two', { table: 'company' })]);
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  expect((await events.next()).value).toEqual({ type: 'data', tables: { lead: 1, company: 2 }, by: { lead: 'one' } });
  await (await ask('one', { table: 'lead', wait: true })).text();
  await new Promise((done) => setTimeout(done, 50));
  later.resolve();
  expect((await events.next()).value).toEqual({ type: 'data', tables: { lead: 1 } });
});

test('a window is told that the server stops, and stays open when it starts again', async () => {
  const told = async (comesBack: boolean): Promise<ServerEvent[]> => {
    const app = await startTestApp([]);
    const events = await openWindow(app);
    await app.close({ comesBack });
    const heard: ServerEvent[] = [];
    for await (const event of events) heard.push(event);
    return heard;
  };
  expect(await told(false)).toEqual([{ type: 'server_shutdown' }]);
  expect(await told(true)).toEqual([]);
});

test('a server is deserted 20 s after its last window closed, and a reload is no end', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const onDeserted = vi.fn();
  const windows = makeEventStream(onDeserted);
  const openOne = (): ServerResponse => {
    const res = Object.assign(new PassThrough(), { writeHead: () => {} }) as unknown as ServerResponse;
    windows.join(res);
    return res;
  };
  openOne().emit('close');
  vi.advanceTimersByTime(19_000);
  const reloaded = openOne();
  vi.advanceTimersByTime(60_000);
  expect(onDeserted).not.toHaveBeenCalled();
  reloaded.emit('close');
  vi.advanceTimersByTime(20_000);
  expect(onDeserted).toHaveBeenCalledOnce();
});
