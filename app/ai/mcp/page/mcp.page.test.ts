import { afterEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { state } from '../shared/allow.ts';

const server = { id: 'cal', name: '<b>Calendar</b>', enabled: true, from: 'manual', running: true, tools: 8, lastUsed: '', lastError: '' };
const served = serve({
  'GET /api/mcp/servers': { ok: true, servers: [server], catalog: [], claudeDesktopConfig: '' },
  '/api/mcp/claude-desktop': { ok: true, installed: true, port: 3131, thisPort: 4000 },
  'GET /api/mcp/allow': { ok: true, groups: state({}) },
});
await import('./second-half.ts');
const { openConnections } = await import('./connections.ts');

const find = <Found extends HTMLElement>(selector: string): Found => document.querySelector<Found>(selector)!;
const posted = () => served.asked.flatMap(({ body }) => body ?? []);
const toast = () => [...document.querySelectorAll('.toast-msg')].map((one) => one.textContent).join('|');
async function open(): Promise<void> {
  openFrame();
  served.asked.length = 0;
  await openConnections(document.body.appendChild(document.createElement('div')));
}
afterEach(() => void vi.useRealTimers());

test('deleting is switched on only after a yes, and a switch that was not saved goes back', async () => {
  await open();
  expect(find('#connCdRow').textContent).toContain('Connected — pointing at port 3131 (this instance is on 4000)');
  const [remove, automations] = document.querySelectorAll<HTMLInputElement>('#connCdAllow input');
  remove!.click();
  find<HTMLDialogElement>('#confirmModal').close();
  await vi.waitFor(() => expect(remove!.checked).toBe(false));
  expect(posted()).toEqual([]);

  served.answers['POST /api/mcp/allow'] = { ok: false, error: 'The disk is full.' };
  automations!.click();
  await vi.waitFor(() => expect([automations!.checked, automations!.disabled, toast()]).toEqual([false, false, 'The disk is full.']));
});

test('a test names six tools, and a server that is typed in is offered again when its save is refused', async () => {
  await open();
  expect(find('#connMount .li').textContent).toContain('<b>Calendar</b>');
  served.answers['POST /api/mcp/servers'] = { ok: true, name: 'Calendar', tools: 'abcdefgh'.split('').map((name) => ({ name })) };
  await on._connOp('test', 'cal');
  expect(toast()).toBe('8 tools: a, b, c, d, e, f…');

  served.answers['POST /api/mcp/servers'] = { ok: false, error: 'The disk is full.' };
  const adding = on._connAdd();
  const first = find('dialog[open]');
  const typed = { name: 'Wiki', command: 'npx -y', args: ' wiki "/Users/me/My notes"', env: 'KEY = a=b\n9=no\n_B=' };
  for (const [name, value] of Object.entries(typed)) find<HTMLInputElement>(`dialog [name=${name}]`).value = value;
  find('dialog [value=ok]').click();
  await vi.waitFor(() => expect([first.isConnected, find<HTMLInputElement>('dialog[open] [name=env]').value]).toEqual([false, typed.env]));
  expect(posted().at(-1)).toEqual({
    op: 'save',
    server: { name: 'Wiki', command: 'npx', args: ['-y', 'wiki', '/Users/me/My notes'], env: { KEY: 'a=b', _B: '' } },
  });
  find<HTMLDialogElement>('dialog[open]').close();
  await adding;
});

test('a marker in a reply becomes a button, but not within a tag', () => {
  const place = document.createElement('div');
  place.innerHTML = on._connMarker(html`<a title="[[connect:browser]]">Not yet.</a> [[connect:browser]] [[connect:constructor]]`).text;
  expect([...place.querySelectorAll('button')].map((one) => one.textContent)).toEqual(['Connect a web browser', 'Connect']);
});

test('the wait counts down, asks every fourth second, and calls back once when the piece is written', async () => {
  openFrame();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  served.answers['/api/ai/claude-job'] = { ok: true, status: 'fellback' };
  const [earlier, done] = [vi.fn(), vi.fn()];
  const dueAt = new Date(Date.now() + 62_000).toISOString();
  // Somebody pressed twice, as the page was drawn anew between.
  for (const called of [earlier, done])
    on._zvClaudeWait({ ok: true, waiting: true, jobId: 'j1', kind: 'deal_report', dueAt, waitMin: 5 }, null, called);
  const shownAfter = (ms: number) => (vi.advanceTimersByTime(ms), find('#zvClaudeWait_j1 [role=timer]').textContent);
  expect([shownAfter(1000), shownAfter(2000)]).toEqual(['1 min 01 s', '59 s']);
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(find('#zvClaudeWait_j1').textContent).toBe('Your Claude did not pick it up, so zovira’s AI wrote it.'));
  expect([earlier, done].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
});
