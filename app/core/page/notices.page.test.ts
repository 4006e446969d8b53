import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { call, on } from './handlers.ts';
import { openFrame } from './testing.ts';
import { offerWayOut, tellWhile } from './toast.ts';
import './undo-key.ts';
import { offerUndo } from './way-back.ts';

const line = (): string => document.getElementById('footerStatus')?.textContent ?? '';
const colour = (): string => document.getElementById('footerStatus')?.style.color ?? '';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  openFrame();
});
afterEach(() => {
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
});

test('what was undone stands no longer in the status line', () => {
  on.showToast({ title: 'The note was removed', actionLabel: 'Undo', onclickJs: call('dismissToast', 'another'), duration: 9000 });
  expect(line()).toBe('The note was removed');
  document.querySelector<HTMLElement>('.toast .acts button')!.click();
  expect(line()).toBe('ready');
});

test.each(['done', 'refused'])('what is under way is said until it is %s, and not beside that', async (end) => {
  const work = Promise.withResolvers<void>();
  const told = tellWhile({ title: 'Writing the reply…' }, work.promise).catch(() => {});
  const shown = (): string[] => Array.from(document.querySelectorAll('.toast:not(.out) .toast-title'), ({ textContent }) => textContent);
  expect(shown()).toEqual(['Writing the reply…']);
  if (end === 'done') work.resolve();
  else work.reject(new Error('offline'));
  await told;
  expect(shown()).toEqual([]);
});

test('a toast goes by itself, is echoed for a while, and the next echo takes over', () => {
  on.showToast({ title: '<b>Saved</b>', kind: 'success', message: 'Two rows.' });
  expect(document.querySelector('.toast-title')?.textContent).toBe('<b>Saved</b>');
  expect(document.querySelector('.toast-msg')?.textContent).toBe('Two rows.');
  vi.advanceTimersByTime(1000);
  on.showToast('x'.repeat(120), 'error');
  expect([line(), colour()]).toEqual(['x'.repeat(90), 'var(--red)']);
  vi.advanceTimersByTime(3400);
  expect(line()).not.toBe('ready');
  vi.advanceTimersByTime(200);
  expect([line(), colour()]).toEqual(['ready', '']);
  vi.advanceTimersByTime(1000);
  expect(document.querySelectorAll('.toast')).toHaveLength(0);
});

test('a toast that takes the place of another stays for its own time', () => {
  on.showToast({ id: 'undo', title: 'Deleted the first', duration: 8000 });
  vi.advanceTimersByTime(7000);
  on.showToast({ id: 'undo', title: 'Deleted the second', duration: 8000 });
  vi.advanceTimersByTime(7000);
  expect(document.querySelector('.toast-title')?.textContent).toBe('Deleted the second');
  expect(document.querySelector('.toast.out')).toBeNull();
});

test('what is said again stands once, and each offer to undo stays', () => {
  for (const title of ['Copied', 'Saved', 'Copied']) on.showToast({ title });
  for (const what of ['first', 'second']) on.showToast({ title: 'Deleted', actionLabel: 'Undo', onclickJs: call('dismissToast', what) });
  const said = [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
  expect(said).toEqual(['Saved', 'Copied', 'Deleted', 'Deleted']);
});

test('only the user’s own press says no, and only once', () => {
  const onDismiss = vi.fn();
  const offer = { id: 'offer', title: 'Import it?', persistent: true, onDismiss };
  on.showToast(offer);
  on.dismissToast('offer');
  vi.advanceTimersByTime(200);
  expect(onDismiss).not.toHaveBeenCalled();
  on.showToast(offer);
  on.showToast(offer);
  const close = document.querySelector<HTMLElement>('.toast [aria-label=Close]');
  close?.click();
  close?.click();
  expect(onDismiss).toHaveBeenCalledOnce();
  on.dismissToast('nobody');
});

test('an operation speaks in a line it found idle, and settles', () => {
  const first = on._procStatus();
  const second = on._procStatus('Not heard');
  expect(line()).toBe('quorvel. — Working…');
  on.showToast('Nor is this');
  first.step('Page 2');
  second.error();
  expect(line()).toBe('quorvel. — Page 2');
  first.done('Audit complete');
  vi.advanceTimersByTime(3499);
  expect(line()).toBe('quorvel. — Audit complete');
  vi.advanceTimersByTime(1);
  expect(line()).toBe('ready');
  on._procStatus().error();
  expect([line(), colour()]).toEqual(['quorvel. — Error', 'var(--red)']);
  on._procStatus().done();
  vi.advanceTimersByTime(6000);
  expect([line(), colour()]).toEqual(['ready', '']);
});

test('busy jobs nest, a named one takes the line, a pin keeps it', () => {
  on._busyBegin('Reading');
  on._busyBegin('Writing');
  expect(line()).toBe('quorvel. — Writing');
  on._busyEnd();
  expect(line()).toBe('quorvel. — Reading');
  on._busyEnd();
  expect(line()).toBe('ready');
  on._zvFooterPin('Account briefs: updating 4 accounts…');
  on.showToast('Hello');
  on._busyBegin();
  expect(line()).toContain('Account briefs');
  on._busyOverride = 'Find risks · 2 of 5';
  on._busyApply();
  expect(line()).toBe('quorvel. — Find risks · 2 of 5');
  on._busyOverride = undefined;
  on._busyEnd();
  expect(line()).toBe('ready');
});

test('work that began while a toast was repeated gets the line after it', () => {
  on.showToast('Started');
  on._busyBegin('Reading');
  vi.advanceTimersByTime(3500);
  expect([line(), document.getElementById('footerPulse')?.className]).toEqual(['quorvel. — Reading', 'pulse running']);
  on._busyEnd();
  expect(line()).toBe('ready');
});

test('a toast’s buttons run their calls, also from within a dialog', async () => {
  const asked = on.showConfirm('Sure?');
  on.showToast({ title: 'Deleted', actions: [{ label: 'Undo', js: call('_zvFooterPin', 'It\'s "back" <now> & \\here') }] });
  const undo = document.querySelector<HTMLElement>('.toast .acts button');
  expect(undo?.closest('dialog')).not.toBeNull();
  undo?.click();
  expect(line()).toBe('It\'s "back" <now> & \\here');
  document.getElementById('confirmOkBtn')?.click();
  expect(await asked).toBe(true);
  expect(document.querySelector('body > #toasts .toast')).not.toBeNull();
});

test('a notice that is closed with the mouse leaves the caret where somebody writes', () => {
  on.showToast({ title: 'Mail came', persistent: true });
  const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true });
  document.querySelector('.toast [aria-label=Close]')?.dispatchEvent(press);
  expect(press.defaultPrevented).toBe(true);
});

test('a notice that stays waits behind a dialog that is opened after it, and comes over one that was open', async () => {
  const shown = (): string[] =>
    [...document.querySelectorAll<HTMLElement>('.toast[data-stays]')].filter((toast) => toast.checkVisibility()).map(({ id }) => id);
  on.showToast({ id: 'offer', title: '5 closed accounts are active again', persistent: true });
  const first = on.showConfirm('Send?');
  expect(shown()).toEqual([]);
  on.showToast({ id: 'starts', title: 'Your meeting starts', persistent: true });
  expect(shown()).toEqual(['starts']);
  document.getElementById('confirmOkBtn')?.click();
  await first;
  await expect.poll(shown).toEqual(['offer', 'starts']);
});

test('the key for Undo presses the latest one that is offered, but not in a text', () => {
  const undone: string[] = [];
  Object.assign(window, { _undo: (what: string) => undone.push(what) });
  for (const what of ['first', 'second'])
    on.showToast({ title: `Deleted the ${what}`, actionLabel: 'Undo', onclickJs: call('_undo' as never, what as never) });
  on.showToast('Saved');
  const press = (target: Element): unknown =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, metaKey: true, bubbles: true, cancelable: true }));
  const field = document.body.appendChild(document.createElement('input'));
  press(field);
  expect(undone).toEqual([]);
  for (let time = 0; time < 3; time++) press(document.body);
  expect(undone).toEqual(['second', 'first']);
});

test('what was done again and again is taken back one by one, also from the box that was ticked last', () => {
  const undone: string[] = [];
  for (const what of ['first', 'second']) offerUndo({ title: `Did the ${what}` }, () => undone.push(what), 'deeds');
  const box = Object.assign(document.body.appendChild(document.createElement('input')), { type: 'checkbox' });
  const press = (): unknown => box.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, metaKey: true, bubbles: true }));
  press();
  expect([undone, document.querySelector('#deeds .toast-title')?.textContent]).toEqual([['second'], 'Did the first']);
  for (let time = 0; time < 2; time++) press();
  expect([undone, line()]).toEqual([['second', 'first'], 'ready']);
});

test('a screen reader hears what the status line says by itself, once for a whole count', () => {
  const heard = (): unknown => document.getElementById('footerStatus')?.ariaLive;
  on.showToast('Saved');
  expect(heard()).toBe('off');
  vi.runAllTimers();
  const audit = on._procStatus('Site 1 of 9…');
  expect(heard()).toBe('polite');
  audit.step('Site 2 of 9…');
  expect(heard()).toBe('off');
  audit.done('All are read');
  expect(heard()).toBe('polite');
});

test('a notice of something that is not set up leads to where it is, once however often it is said', () => {
  offerWayOut('No map key', () => ({ label: 'Enter one', js: call('dismissToast', 'another') }));
  const say = (title: string, msg: string): unknown => on.showToast({ kind: 'error', title, msg });
  say('No map', '2 failed: No map key');
  say('No route', 'No map key');
  expect(Array.from(document.querySelectorAll('.toast-title'), ({ textContent }) => textContent)).toEqual(['No route']);
  expect(document.querySelector('.toast .acts')?.textContent).toBe('Enter one');
  say('Not saved', 'The disk is full');
  expect(document.querySelectorAll('.toast .acts')).toHaveLength(1);
});
