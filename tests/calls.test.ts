import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { standInWhisper } from '../app/day/meetings/server/speech/testing.ts';
import { startApp, wasShown } from './kit/app.ts';
import { startBrowser } from './kit/browser.ts';

const fakeDevices = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream', '--autoplay-policy=no-user-gesture-required'];

test('a meeting that starts is recorded through a lost line, kept when the server is away, and logged with its transcript', async () => {
  await using app = await startApp({ companies: 2 });
  const post = async (path: string, body: object): Promise<Record<string, unknown>> => {
    const headers = { 'content-type': 'application/json' };
    return (await (await app.request(path, { method: 'POST', headers, body: JSON.stringify(body) })).json()) as Record<string, unknown>;
  };
  await post('/api/config', standInWhisper(join(app.dataDir, 'tools')));
  const start = Date.now();
  const [meetingStart, meetingEnd] = [start, start + 1_800_000].map((time) => new Date(time).toISOString());
  const activity = {
    id: 'Act-now',
    activityType: 'online_meeting',
    subject: 'Second hall',
    companyId: 'company-1',
    meetingStart,
    meetingEnd,
  };
  await post('/api/activities', { action: 'create', activity });
  const opened = await post('/api/meeting/observe', { state: 'open', app: 'Zoom', title: 'Zoom Meeting' });

  const browser = await startBrowser(fakeDevices);
  const context = await browser.newContext();
  await context.addInitScript(wasShown);
  const page = await context.newPage();
  await page.goto(await app.server.invite());
  const toast = (title: string): ReturnType<typeof page.locator> => page.locator('.toast', { hasText: title });
  // The window was not there when the shell told of the meeting, and asks.
  await toast('Second hall is starting').getByRole('button', { name: 'Record this meeting' }).dblclick();
  await toast('Recording — Second hall').waitFor();

  await page.evaluate('_txCap.tracks[1].getTracks()[0].dispatchEvent(new Event("ended"))');
  await toast('The call audio dropped out').getByRole('button', { name: 'Reconnect call audio' }).click();
  await toast('Call audio reconnected').waitFor();
  const heard = (): Promise<number> => page.evaluate('_txCap.ctx.currentTime');
  const reconnected = await heard();
  await expect.poll(heard).toBeGreaterThan(reconnected + 1.5);
  expect(await page.evaluate('[_txRec.state, _txCap.bothSides]')).toEqual(['recording', true]);

  await page.route('**/api/transcribe/start*', (route) => route.abort(), { times: 1 });
  const { ended } = await post('/api/meeting/observe', { state: 'end', sessionId: opened['sessionId'], at: new Date().toISOString() });
  await page.evaluate(`_zvMeetingEnded(${JSON.stringify(ended)})`);
  await toast('Could not transcribe').getByRole('button', { name: 'Send it again' }).click();
  await toast('Call transcribed').waitFor();

  const [file = ''] = readdirSync(join(app.dataDir, 'calls'));
  const decoded = execFileSync(
    'ffmpeg',
    ['-loglevel', 'error', '-i', join(app.dataDir, 'calls', file), '-f', 's16le', '-ar', '8000', '-ac', '1', '-'],
    {
      maxBuffer: 100_000_000,
    },
  );
  expect(decoded.length / 16_000).toBeGreaterThan(1.4);
  const { activities } = (await (await app.request('/api/activities?companyId=company-1')).json()) as { activities: { id: string }[] };
  expect(activities.filter(({ id }) => id === 'Act-now')).toMatchObject([
    { outcome: 'held', heldVia: 'recording', transcriptId: file.split('.')[0] },
  ]);
  await page.evaluate('goPanel("calls")');
  await page.locator('#txCalls').getByText('Second hall').first().click();
  await page.locator('#txModalPre', { hasText: 'We can deliver in May.' }).waitFor();

  // A window that is gone in the middle of a call leaves what was said so far to the next one.
  const kept = (): Promise<number> =>
    page.evaluate(`caches.open('zovira-calls').then((calls) => calls.keys()).then(({ length }) => length)`);
  await expect.poll(kept).toBe(0);
  await page.evaluate('_txToggleRecord()');
  await expect.poll(kept).toBeGreaterThan(0);
  await page.close();
  const next = await context.newPage();
  await next.goto(await app.server.invite());
  await next.locator('.toast', { hasText: 'was cut short' }).waitFor();
  await expect.poll(() => readdirSync(join(app.dataDir, 'calls')).length).toBe(2);
  await browser.close();
});
