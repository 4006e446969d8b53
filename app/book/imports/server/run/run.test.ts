import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { ServerEvent } from '#core/shared/events.ts';
import { features } from '#features.server.ts';
import { statusEffects } from '#outreach/sequences/server/door.ts';
import { startWorker, stopWorker, workerReports, type ReportFile, type RunMode } from '../../shared/run.ts';

interface Site {
  app: TestApp;
  events: ServerEvent[];
  /** Runs the worker to its end; gives its lines. */
  run(mode: RunMode): Promise<string[]>;
}

/** The app with a company whose website is a server of the test's own. */
async function openSite(answer: (path: string) => string | undefined): Promise<Site> {
  const site = createServer(({ url = '' }, res) => {
    const page = answer(url);
    if (page !== undefined) res.end(page);
  }).listen(0, '127.0.0.1');
  await new Promise((done) => site.once('listening', done));
  const app = await startTestApp(features, { mayReach: () => true });
  onTestFinished(async () => {
    await app.api(stopWorker, {});
    site.closeAllConnections();
    site.close();
    await app.close();
  });
  const events: ServerEvent[] = [];
  app.broadcast = (event) => void events.push(event);
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow & Sons', companyUrl: url, companyCity: 'Wells' });
  const ended = (): boolean => events.some((event) => event.type === 'run' && event.state === 'ended');
  return {
    app,
    events,
    async run(mode) {
      events.length = 0;
      expect(await app.api(startWorker, { mode })).toEqual({ ok: true });
      await vi.waitFor(() => expect(ended()).toBe(true), 30_000);
      return events.flatMap((event) => (event.type === 'log' ? [event.text] : []));
    },
  };
}

test('the worker reads a website for what the company lacks, and goes to others next time', async () => {
  const { app, events, run } = await openSite(
    () => '<title>Harlow</title><footer>12 Main Street, Bath, ME 04530 <b>(207) 555-0190</b></footer>',
  );
  const lines = await run('detect');
  expect(lines).toContain('STATUS: Harlow & Sons: Address, State, ZIP, Phone');
  expect(app.store.get('company', 'Comp-1')).toMatchObject({
    companyAddress: '12 Main Street',
    companyCity: 'Wells',
    companyPhone: '(207) 555-0190',
  });
  expect(events).toContainEqual({ type: 'run', state: 'going', domains: 1, emails: 0, errors: 0 });
  // A timer of the app may write settings meanwhile.
  expect(events.findLast(({ type }) => type === 'run')).toEqual({ type: 'run', state: 'ended' });
  await app.store.patch('company', 'Comp-1', { companyPhone: '' });
  expect((await run('detect')).join()).toContain('its website was read this month');
});

test('an address is read with its suite and from abroad, and none from the page of a domain that is for sale', async () => {
  const pages: Record<string, string> = {
    '/suite': '<p>100 Congress Ave<br>Suite 400<br>Austin, TX 78701</p><p>Boston: 1 Beacon St, Boston, MA 02108</p>',
    '/abroad': '<footer>Müller GmbH · Hauptstraße 12 · 10115 Berlin · Tel. +49 30 123456-0</footer>',
    '/gone': 'This domain is for sale! 14455 N Hayden Rd, Scottsdale, AZ 85260, 855-555-0199',
  };
  const { app, run } = await openSite((path) => pages[path]);
  const { companyUrl = '' } = app.store.get('company', 'Comp-1')!;
  await app.store.remove('company', 'Comp-1');
  for (const path of Object.keys(pages)) await app.store.put('company', { id: path, companyName: path, companyUrl: companyUrl + path });
  expect(await run('detect')).toContainEqual(expect.stringMatching(/^\/gone: .* is for sale$/));
  expect(Object.keys(pages).map((id) => app.store.get('company', id))).toMatchObject([
    { companyAddress: '100 Congress Ave #400', companyCity: 'Austin', companyZip: '78701' },
    { companyAddress: 'Hauptstraße 12', companyCity: 'Berlin', companyPhone: '+49 30 123456-0' },
    expect.not.objectContaining({ companyPhone: expect.anything() }),
  ]);
});

test('a run writes reports that can be read, and settles the mails of those who opted out', async () => {
  const { app, events, run } = await openSite(() => '<h1>Harlow</h1>');
  await app.store.put('company', { id: 'Comp-2', companyName: 'Gone', companyUrl: 'http://127.0.0.1:1' });
  const own = { id: 'Comp-3', companyName: 'Dr. Molar', companyUrl: 'http://127.0.0.1:1', companyCity: 'Wells', space: 'life' as const };
  await app.store.put('company', own);
  await app.store.put('contact', { id: 'Cont-1', status: 'opt-out' });
  // The opt-out has cancelled what was there; this one is left from before.
  await app.use(statusEffects).after('Cont-1');
  await app.store.put('scheduled_email', { id: 's1', contactId: 'Cont-1', status: 'pending' });
  const lines = await run('all');
  expect(lines).toContain('One queued email follows the status of its person now.');
  expect(app.store.get('scheduled_email', 's1')).toMatchObject({ status: 'cancelled' });
  expect(events).toContainEqual({ type: 'log', level: 'warning', text: expect.stringContaining('does not answer') });
  const { reports } = (await app.api(workerReports, {})) as { reports: ReportFile[] };
  expect(reports.map(({ name }) => name).toSorted()).toEqual(['Overview', 'Website audit']);
  const [overview, audit] = await Promise.all(
    ['Overview', 'Website audit'].map(async (title) => {
      const { path } = reports.find(({ name }) => name === title)!;
      return (await app.request(`/api/report?path=${path}`)).text();
    }),
  );
  expect(audit).toContain('<td>Harlow &amp; Sons</td>');
  // The user's dentist is no account.
  expect(audit).not.toContain('Molar');
  expect(overview).toContain('<td>(not given)</td><td>2</td>');
  expect(overview).toContain('<td>Opt-out</td><td>1</td>');
  expect((await app.request('/api/report?path=../zovira.config.json')).status).toBe(404);
});

test('a worker that can’t be started stands in the way of no later one', async () => {
  const { run } = await openSite(() => '');
  const program = process.execPath;
  process.execPath = '/gone';
  expect(await run('sync').finally(() => (process.execPath = program))).toEqual([expect.stringContaining('could not be started')]);
  expect((await run('sync')).join()).not.toContain('could not be started');
});

test('one run at a time, until it is stopped', async () => {
  const { app, events } = await openSite(() => undefined);
  expect(await app.api(startWorker, { mode: 'audit' })).toEqual({ ok: true });
  expect(await app.api(startWorker, { mode: 'sync' })).toMatchObject({ ok: false, error: expect.stringContaining('already running') });
  expect(await app.api(workerReports, {})).toMatchObject({ runningSince: expect.any(Number) });
  await app.api(stopWorker, {});
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ type: 'run', state: 'ended', isStopped: true }), 10_000);
  expect(await app.api(workerReports, {})).not.toHaveProperty('runningSince');
});
