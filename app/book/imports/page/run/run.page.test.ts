import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';

let served: Served;
const text = (id: string): string => document.getElementById(id)?.textContent.trim() ?? '';
const modes = (): unknown[] => served.asked.filter(({ path }) => path === '/api/run').map(({ body }) => body);

beforeEach(async () => {
  served = serve({ '/api/run': { ok: true }, '/api/stop': { ok: true }, '/api/reports': { ok: true, reports: [] } });
  openFrame();
  await import('../second-half.ts');
  await showPanel('run');
});

test('a run starts once, shows its time and counts, and ends as the server says', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval', 'setTimeout'] });
  on.selectMode('main');
  await on.startRun();
  expect(text('metricDomains')).toBe('—');
  on.onEvent({ type: 'run', state: 'started', mode: 'all' });
  await on.startRun();
  expect(modes()).toEqual([{ mode: 'all' }]);
  vi.advanceTimersByTime(12_340);
  expect(text('metricDuration')).toBe('12.0s');
  on.onEvent({ type: 'run', state: 'going', domains: 3, emails: 0, errors: 1 });
  on.onEvent({ type: 'run', state: 'ended', error: 'It broke.' });
  expect([text('metricDomains'), text('metricDuration'), text('runStatus'), on.isRunning]).toEqual(['3', '12.3s', 'It broke.', false]);
  vi.useRealTimers();

  served.answers['/api/run'] = { ok: false, error: 'The worker is already running.' };
  await on.startRun();
  expect(text('runStatus')).toBe('The worker is already running.');
});

test('a window that is opened during a run can stop it', async () => {
  served.answers['/api/reports'] = { ok: true, reports: [], runningSince: Date.now() - 60_000 };
  await showPanel('run');
  expect([on.isRunning, document.getElementById('stopBtn')?.hidden]).toEqual([true, false]);
  on.onEvent({ type: 'run', state: 'ended', isStopped: true });
  expect([on.isRunning, parseFloat(text('metricDuration')) >= 60, text('runStatus')]).toEqual([false, true, 'Stopped']);
});

test('what stands in the place of the log goes when a log comes, and not with a run of another screen', () => {
  const isShown = (): boolean => document.getElementById('runStart')!.checkVisibility();
  on.onEvent({ type: 'run', state: 'started', mode: 'followups' });
  expect(isShown()).toBe(true);
  on.appendLog('Two mails are due');
  expect(isShown()).toBe(false);
});

test('lines go to the log of the screen that started the run, and move its bar', () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<b id="uploadCounter"></b><i id="uploadProgressBar"></i><b id="uploadProgressLabel"></b><div id="uploadLog"></div><p id="lhStatus"></p>',
  );
  on.logTarget = 'uploadLog';
  for (let line = 0; line < 120; line += 1) on.appendLog(`STATUS: read ${line}`, 'ok');
  expect([text('uploadCounter'), document.getElementById('uploadProgressBar')!.style.width, text('uploadProgressLabel')]).toEqual([
    '120',
    '95%',
    'read 119',
  ]);
  on.logTarget = 'gone';
  on.appendLog('STATUS: elsewhere');
  expect([text('logBox'), text('uploadCounter')]).toEqual(['STATUS: elsewhere', '120']);

  on._lhRunning = true;
  for (const line of ['running in mode followups', 'running in mode audit', 'Auditing https://a.example', 'a.eml saved'])
    on.appendLog(line);
  expect(text('logBox')).not.toContain('followups');
  expect([text('lhStatus'), on._lhAuditCount, on._lhEmlCount]).toEqual(['Writing emails... (1 .eml files)', 1, 1]);
});

test('stopping frees every screen that shows a run', async () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<button id="lhRunBtn" disabled></button><button id="lhStopBtn"></button><p id="lhStatus"></p>',
  );
  on._lhRunning = true;
  on.setRunning(true);
  await on.stopRun();
  expect([on._lhRunning, on.isRunning, text('lhStatus')]).toEqual([false, false, 'Stopped']);
  expect(document.querySelector<HTMLButtonElement>('#lhRunBtn')!.disabled).toBe(false);
  expect(document.getElementById('lhStopBtn')!.hidden).toBe(true);
});
