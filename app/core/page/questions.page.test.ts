import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test } from 'vitest';
import { route } from '#core/shared/route.ts';
import { ask } from './ask.ts';
import { on } from './handlers.ts';
import { html } from './html.ts';
import { button, field, openDialog } from './kit.ts';
import { keepsTyped } from './questions.ts';
import { openFrame, serve } from './testing.ts';

beforeEach(openFrame);

const shown = (id: string): string | undefined => {
  const element = document.getElementById(id);
  return element?.checkVisibility() ? element.textContent : undefined;
};

test('a confirm shows its lines as text; Enter says yes, Escape no, and a second question answers the first with no', async () => {
  const first = on.showConfirm('Delete?', ['<b>one</b>', null, 'three', 'four'], 'Delete');
  expect(['confirmTitle', 'confirmMsg1', 'confirmMsg2', 'confirmMsg3', 'confirmOkBtn'].map(shown)).toEqual([
    'Delete?',
    '<b>one</b>',
    undefined,
    'three',
    'Delete',
  ]);
  const second = on.showConfirm('Really?');
  expect(await first).toBe(false);
  expect(shown('confirmTitle')).toBe('Really?');
  await userEvent.keyboard('{Enter}');
  expect(await second).toBe(true);
  const third = on.showConfirm('Again?');
  await userEvent.keyboard('{Escape}');
  expect(await third).toBe(false);
  expect(document.querySelector('dialog')).toBeNull();
});

test('a question over a window whose form is never sent takes its answer', async () => {
  const window = openDialog({ title: 'Edit task', body: field({ label: 'Subject' }) });
  window.addEventListener('submit', (sent) => sent.preventDefault());
  const answer = on.showConfirm('Delete this task?', [], 'Delete');
  document.getElementById('confirmOkBtn')!.click();
  expect([await answer, window.open]).toEqual([true, true]);
  window.close();
});

test('the cross of a dialog asks before it throws away what is typed', async () => {
  const dialog = openDialog({ title: 'Data', body: field({ label: 'Title' }) });
  keepsTyped(dialog);
  const cross = dialog.querySelector<HTMLElement>('header button')!;
  dialog.querySelector('input')!.value = 'Speed';
  cross.click();
  expect([dialog.open, shown('confirmTitle')]).toEqual([true, 'Discard what you typed?']);
  document.getElementById('confirmOkBtn')!.click();
  await expect.poll(() => dialog.open).toBe(false);
});

test('Enter in the only line of a dialog without a submit button leaves it open, with what was typed', async () => {
  const opened = openDialog({
    title: 'Save as a list',
    body: field({ label: 'Name', more: { autofocus: true } }),
    actions: button({ label: 'Save' }),
  });
  await userEvent.keyboard('Harbors{Enter}');
  expect([opened.open, opened.querySelector('input')?.value]).toEqual([true, 'Harbors']);
  opened.close();
});

test('a prompt gives what was typed, an empty text included, and null when it is left', async () => {
  const name = on._zvAskP('Name\nof the list', 'Old', { hint: 'Shown to all' });
  await userEvent.keyboard('New{Enter}');
  expect(await name).toBe('New');
  const nothing = on._zvAskP('Days', null, { type: 'number' });
  await userEvent.keyboard('{Enter}');
  expect(await nothing).toBe('');
  const left = on._zvAskP('Days');
  await userEvent.keyboard('{Escape}');
  expect(await left).toBeNull();
  const form = on._zvAskFormP('Server', [
    { key: 'host', label: 'Host' },
    { key: 'port', label: 'Port', value: '993' },
  ]);
  await userEvent.keyboard('imap.example.com{Enter}');
  expect(await form).toEqual({ host: 'imap.example.com', port: '993' });
});

test('Escape asks before it throws a typed line away, and only then', async () => {
  const open = (): HTMLDialogElement => {
    const dialog = openDialog({
      title: 'Share',
      body: html`${field({ label: 'Note', more: { autofocus: true } })}<input type="checkbox" />`,
    });
    keepsTyped(dialog);
    return dialog;
  };
  const untouched = open();
  await userEvent.keyboard('{Escape}');
  expect(untouched.isConnected).toBe(false);
  const typed = open();
  await userEvent.keyboard('Hi');
  // As when the control that was used last is drawn anew.
  (document.activeElement as HTMLElement).blur();
  await userEvent.keyboard('{Escape}');
  expect(document.querySelector('#confirmTitle')?.textContent).toBe('Discard what you typed?');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => typed.isConnected).toBe(false);
});

test('Escape right after Save waits until it is saved, and leaves what was refused', async () => {
  const { answers } = serve({});
  for (const isRefused of [false, true]) {
    const { promise, resolve } = Promise.withResolvers<object>();
    answers['/api/names'] = promise;
    const save = button({ label: 'Save', kind: 'primary', more: { type: 'button' } });
    const dialog = openDialog({ title: 'Rename', body: field({ label: 'Name', more: { autofocus: true } }), actions: save });
    keepsTyped(dialog);
    dialog.querySelector('footer button')!.addEventListener('click', async () => {
      const answer = await ask(route<object, { ok: true }>('POST', '/api/names'), {});
      if (answer.ok) dialog.close();
    });
    await userEvent.keyboard('Marsvik');
    dialog.querySelector<HTMLElement>('footer button')!.click();
    await userEvent.keyboard('{Escape}');
    expect([dialog.open, shown('confirmTitle')]).toEqual([true, undefined]);
    resolve({ ok: !isRefused });
    await expect.poll(() => dialog.open).toBe(isRefused);
    await userEvent.keyboard('{Escape}');
    expect(shown('confirmTitle')).toBe(isRefused ? 'Discard what you typed?' : undefined);
  }
});

test('a question with several lines asks before Escape throws them away, and goes on with them', async () => {
  const form = on._zvAskFormP('New product', [
    { key: 'name', label: 'Name' },
    { key: 'price', label: 'Price' },
  ]);
  await userEvent.keyboard('Probe{Tab}1.234,50{Escape}');
  expect(document.querySelector('#confirmTitle')?.textContent).toBe('Discard what you typed?');
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => document.querySelectorAll('dialog').length).toBe(1);
  await userEvent.keyboard('{Enter}');
  expect(await form).toEqual({ name: 'Probe', price: '1.234,50' });
});

test.each([
  ['Delete 2', true],
  ['Take down and delete', true],
  ['Send', false],
])('the button %s is red: %s', (label, isRed) => {
  void on.showConfirm('Sure?', [], label);
  expect(document.getElementById('confirmOkBtn')!.matches('.danger')).toBe(isRed);
  document.querySelector('dialog')!.close();
});
