import { afterEach, expect, test, vi } from 'vitest';
import { _bootStep, _zvBootErrors } from '#core/page/boot-step.ts';
import { html, type Html } from '#core/page/html.ts';
import { lateHeader } from '#core/shared/late.ts';
import { renderApiUsage } from './api-usage.ts';
import { _usageHeartbeatStart } from './heartbeat.ts';
import { _statFlush, _statHaversineMiles, _statTrackInit, _statTravelToggle } from './meter.ts';
import { _zvUsageKindRows, _zvUsageMoreRows } from './report-rows.ts';

afterEach(() => void vi.useRealTimers());

function hear(): { path: string; body: Record<string, unknown> }[] {
  const sent: { path: string; body: Record<string, unknown> }[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (path, init) => {
    sent.push({ path: String(path), body: JSON.parse(String(init?.body)) });
    return Response.json({ ok: true });
  });
  return sent;
}

test('whole minutes, clicks and miles go out once, and what is left over waits', async () => {
  let closeOther = (): void => {};
  const other = new Promise<void>((closed) => (closeOther = closed));
  await new Promise<void>((counts) => {
    void navigator.locks.request('zovira_trackTravel', () => {
      counts();
      return other;
    });
  });
  vi.useFakeTimers();
  const sent = hear();
  let at: PositionCallback = () => {};
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((moved) => {
    at = moved;
    return 1;
  });
  const go = (latitude: number): void => at({ coords: { latitude, longitude: 0 } } as GeolocationPosition);
  _statTrackInit();
  _statTrackInit();
  _statTravelToggle(true);
  const mile = 1 / _statHaversineMiles(0, 0, 1, 0);
  // While another window counts the way, this one doesn't.
  for (const miles of [0, 5, 0]) go(miles * mile);
  closeOther();
  await vi.waitFor(async () => expect((await navigator.locks.query()).pending).toEqual([]));
  // 0.004 of a mile is noise, 60 a jump, and each moves the last point on.
  for (const miles of [0, 0.004, 2.004, 62.004]) go(miles * mile);
  document.body.click();
  for (let ticks = 0; ticks < 5; ticks += 1) {
    dispatchEvent(new Event('mousemove'));
    vi.advanceTimersByTime(10_000);
  }
  _statFlush(false);
  expect(sent.map(({ body }) => body)).toEqual([{ clicks: 1, minutes: 0, miles: 2 }]);
  _statFlush(false);
  dispatchEvent(new Event('keydown'));
  vi.advanceTimersByTime(10_000);
  _statFlush(false);
  expect(sent.slice(1)).toEqual([{ path: '/api/stats/bump', body: { clicks: 0, minutes: 1, miles: 0 } }]);
  // Switched off in another window, it ends here too.
  const ended = vi.spyOn(navigator.geolocation, 'clearWatch').mockReturnValue();
  localStorage.setItem('zovira_trackTravel', '0');
  dispatchEvent(new StorageEvent('storage', { key: 'zovira_trackTravel' }));
  expect(ended).toHaveBeenCalledWith(1);
});

test('a step of the start that throws is reported by name, and the next one runs', () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const sent = hear();
  for (let steps = 0; steps < 10; steps += 1)
    _bootStep(`step ${steps}`, () => {
      throw steps ? new Error('x'.repeat(300)) : 'no such panel';
    });
  expect(_bootStep('fine', () => 7)).toBe(7);
  expect(_zvBootErrors).toHaveLength(10);
  _usageHeartbeatStart();
  _usageHeartbeatStart();
  vi.advanceTimersByTime(1_800_000);
  const beats = sent.filter(({ path }) => path === '/api/usage/heartbeat');
  expect(beats).toHaveLength(3);
  expect(beats[0]?.body['bootErrors']).toHaveLength(8);
  expect(beats[0]?.body['bootErrors']).toMatchObject([
    { step: 'step 0', error: 'no such panel' },
    { error: 'x'.repeat(200) },
    {},
    {},
    {},
    {},
    {},
    {},
  ]);
});

test('while the cloud is slow, a heartbeat holds no connection, and its answer is read once it is there', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const asked: string[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (path, init) => {
    asked.push(String(path));
    if (asked.length > 1) return Response.json({ ok: true, partial: true, error: 'no table' });
    const isPatient = new Headers(init?.headers).has(lateHeader);
    return isPatient ? Response.json({}, { status: 202, headers: { [lateHeader]: 't1' } }) : new Promise(() => {});
  });
  _usageHeartbeatStart();
  await expect.poll(() => warned.mock.calls).toEqual([['[usage] heartbeat sent a PARTIAL report — no table']]);
  expect(asked).toEqual(['/api/usage/heartbeat', '/api/late/t1']);
});

test('the summary names every field that is sent, and escapes what it does not know', () => {
  const row = (label: string, value: unknown): Html => html`${label}=${value};`;
  const report = {
    installId: 'i',
    appVersion: '1',
    lastActive: '',
    zonesProspect: 0,
    zonesTeam: 0,
    zonesHome: 2,
    '<b>': 0,
    zoneActivity: { views: 0 },
  };
  expect(_zvUsageKindRows(report, row).text).toBe('– Prospect zones=0;– Work Zones=0;– Rudi Zadus=2;');
  expect(_zvUsageMoreRows({ ...report, packs: { loaded: {}, reads: {} } }, row).text).toMatch(
    /Views=0;[^]*Packs on this install=none;[^]*Other[^]*&lt;b&gt;=0;/,
  );
  expect(_zvUsageMoreRows(undefined, row).text).toBe('');
});

test('a user with a first and a last name is told how many requests were theirs', () => {
  document.body.insertAdjacentHTML('beforeend', '<span id="usage-Dana Castell"></span>');
  renderApiUsage({ lines: ['Dana Castell  1,594 requests ← you', 'Today: 3 requests'] });
  expect(document.getElementById('usage-Dana Castell')?.textContent).toBe('1,594 req');
});
