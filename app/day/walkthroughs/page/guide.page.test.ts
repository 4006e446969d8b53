import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { panel, showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const own = window as unknown as Record<string, unknown>;
const { answers, asked } = serve({ 'GET /api/config': {}, 'POST /api/config': { ok: true } });
const sent: string[] = [];
/** How many steps the answer in the chat calls done. */
let toldInChat = 0;
Object.assign(own, {
  _zvsWizard: () => {},
  _zvChatHomeShowing: () => false,
  _zvChatOpen: () => {},
  _dashQuick: (question: string) => sent.push(question),
  _dashFollowSetup: ({ done }: { done: number }) => void (toldInChat = done),
});
await import('./second-half.ts');
const written = (): unknown[] => asked.filter(({ body }) => body).map(({ body }) => body);

test('the guide starts once for an install, and never from a window beside the main one', async () => {
  for (const frame of ['_zvWinFrame', '_zvInboxFrame', '_zvSplitFrame']) {
    own[frame] = true;
    await on._maybeStartTour();
    own[frame] = false;
  }
  expect(asked).toEqual([]);
  await on._maybeStartTour();
  await vi.waitFor(() => expect(sent).toEqual(['I just installed zovira. Walk me through setting it up.']));
  answers['GET /api/config'] = { tourSeen: true };
  await on._maybeStartTour();
  expect(written()).toEqual([{ tourSeen: true }]);
});

test('the bar shows what comes next until all is done, and a failed read leaves it', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="zvGuideSlot"></div>');
  const slot = document.getElementById('zvGuideSlot')!;
  const path = '/api/onboarding/state';
  const steps = [{ title: 'Connect your mailbox', done: false }];
  answers[path] = { ok: true, steps, done: 3, total: 10, next: { title: '<b>Mailbox</b>', why: '', ask: '' } };
  await on._zvGuidePaint();
  expect(slot.textContent.replaceAll(/\s+/g, ' ').trim()).toContain('3/10 Next: <b>Mailbox</b> Continue');
  // What was done on another page shows at once, and not a minute later.
  panel({ key: 'elsewhere', label: 'Elsewhere', icon: 'settings', early: true, open: () => {} });
  answers[path] = { ok: true, steps, done: 4, total: 10, next: { title: 'Backup', why: '', ask: '' } };
  await on._zvGuidePaint();
  expect(slot.textContent).toContain('3/10');
  await showPanel('elsewhere');
  await on._zvGuidePaint();
  expect([slot.textContent, toldInChat]).toEqual([expect.stringContaining('4/10'), 4]);
  answers[path] = { ok: false, error: 'away' };
  expect(await on._zvGuideFetch(true)).toBeUndefined();
  await on._zvGuidePaint();
  expect(slot.childElementCount).toBe(1);
  answers[path] = { ok: true, steps, done: 10, total: 10, complete: true };
  await on._zvGuideFetch(true);
  await on._zvGuidePaint();
  expect(slot.childElementCount).toBe(0);
});

test('the bar goes on with the step itself while no AI is there to talk it through', async () => {
  const [path, opened] = ['/api/onboarding/state', [] as unknown[]];
  Object.assign(own, { _zvsWizOpen: (key: string) => opened.push(key), _handleCmdNavigation: (at: object) => opened.push(at) });
  const next = { title: '', why: '', ask: '' };
  answers[path] = { ok: true, next: { ...next, open: 'backup' } };
  await on._zvGuideGo();
  answers[path] = { ok: true, next: { ...next, at: { page: 'companies' } } };
  await on._zvGuideGo();
  sent.length = 0;
  answers[path] = { ok: true, talks: true, next: { ...next, open: 'backup' } };
  await on._zvGuideGo();
  expect([opened, sent]).toEqual([['backup', { page: 'companies' }], ['What should I set up next?']]);
});
