import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test, vi } from 'vitest';
import { route } from '#core/shared/route.ts';
import { ask } from '../ask.ts';
import { html, type Html } from '../html.ts';
import { openFrame, serve } from '../testing.ts';
import { button } from './button.ts';
import { onPressBeside, openDialog } from './dialog.ts';
import { field, textArea } from './field.ts';

beforeEach(openFrame);

const name = field({ label: 'Name' });

test.each<[string, Html, boolean]>([
  ['one line', name, true],
  ['two lines', html`${name}${field({ label: 'City' })}`, true],
  ['a search', field({ label: 'Search', type: 'search' }), false],
  ['a line beside a longer text', html`${name}${textArea({ label: 'Text' })}`, false],
])('Enter in %s never closes a dialog, and presses its filled button where that is all it asks', async (_, body, presses) => {
  const save = vi.fn();
  const dialog = openDialog({ title: 'New', body, actions: button({ label: 'Save', kind: 'primary' }) });
  dialog.querySelector('footer .btn')!.addEventListener('click', save);
  dialog.querySelector('input')!.focus();
  await userEvent.keyboard('Ada{Enter}');
  await new Promise((soon) => setTimeout(soon, 20));
  expect([dialog.open, save.mock.calls.length]).toEqual([true, presses ? 1 : 0]);
  dialog.close();
});

test('whoever leaves a dialog by Escape is back at its button, also where the page behind is drawn anew', async () => {
  const page = document.getElementById('pages')!.appendChild(document.createElement('section'));
  page.className = 'panel active';
  const draw = (): void => void (page.innerHTML = '<button>Add</button><button aria-label="Customize"></button>');
  draw();
  page.querySelector<HTMLElement>('[aria-label]')!.focus();
  openDialog({ title: 'Customize', body: name, closed: () => setTimeout(draw, 50) });
  const before = page.lastElementChild;
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => before?.isConnected).toBe(false);
  await expect.poll(() => document.activeElement).toBe(page.lastElementChild);
  page.remove();
});

test('a dialog that a double click opens twice is there once', () => {
  const closed = vi.fn();
  const [first, second] = [closed, undefined].map((heard) =>
    openDialog({ title: 'Export', body: field({ label: 'Name' }), ...(heard && { closed: heard }) }),
  );
  expect([first!.open, second!.open]).toEqual([false, true]);
  const over = openDialog({ title: 'Delete?', body: name });
  expect([second!.open, over.open]).toEqual([true, true]);
  over.close();
  second!.close();
});

test('what is typed before the second half of a double click has opened its dialog goes on there', async () => {
  const open = (): HTMLDialogElement =>
    openDialog({ title: 'New deal', body: [field({ label: 'Name', more: { autofocus: true } }), field({ label: 'City' })] });
  const [name, city] = open().querySelectorAll('input');
  name!.value = 'Cranes';
  city!.value = 'Ber';
  city!.focus();
  const second = open();
  await userEvent.keyboard('gen');
  expect([...second.querySelectorAll('input')].map((line) => line.value)).toEqual(['Cranes', 'Bergen']);
  second.close();
  expect(open().querySelector('input')!.value).toBe('');
  document.querySelector('dialog')?.close();
});

test('the second half of a double click that opens a dialog presses nothing in it, and leaves the focus where typing begins', async () => {
  const pressed = vi.fn();
  const opener = document.createElement('button');
  opener.style.cssText = 'position:fixed;inset:0;width:100%';
  document.body.append(opener);
  opener.addEventListener('click', () => {
    const all = button({ label: 'Unlink', more: { style: 'position:fixed;inset:0;width:100%;height:100%' } });
    const line = field({ label: 'Name', more: { autofocus: true } });
    openDialog({ id: 'wide', title: 'Owner', body: line, actions: all }).querySelector('footer .btn')!.addEventListener('click', pressed);
  });
  await userEvent.dblClick(opener);
  await userEvent.keyboard('Ada');
  const dialog = document.querySelector<HTMLDialogElement>('#wide')!;
  expect([pressed.mock.calls.length, dialog.querySelector('input')!.value]).toEqual([0, 'Ada']);
  await userEvent.click(dialog.querySelector('footer .btn')!);
  expect(pressed).toHaveBeenCalledOnce();
  dialog.close();
  opener.remove();
});

test('a press beside a dialog leaves the focus where somebody types', async () => {
  const dialog = openDialog({ title: 'New deal', body: field({ label: 'Name', more: { autofocus: true } }) });
  await userEvent.click(dialog, { position: { x: 10, y: -100 }, force: true });
  await userEvent.keyboard('Cranes');
  expect(dialog.querySelector('input')!.value).toBe('Cranes');
  dialog.close();
});

test('the second half of a double click that closes a dialog presses nothing behind it', async () => {
  const pressed = vi.fn();
  const behind = document.createElement('button');
  behind.style.cssText = 'position:fixed;inset:0;width:100%';
  behind.addEventListener('click', pressed);
  document.body.append(behind);
  const dialog = openDialog({ title: 'Share?', body: name, actions: button({ label: 'Share', more: { type: 'submit' } }) });
  await userEvent.dblClick(dialog.querySelector('footer .btn')!);
  expect([dialog.open, pressed.mock.calls.length]).toEqual([false, 0]);
  await userEvent.click(behind);
  expect(pressed).toHaveBeenCalledOnce();
  behind.remove();
});

test('Enter presses the filled button, and not the "Delete" or "Cancel" that stands before it', async () => {
  const closed = vi.fn();
  const answer = (label: string, kind?: 'primary'): Html =>
    button({ label, ...(kind && { kind }), more: { type: 'submit', value: label } });
  const dialog = openDialog({
    title: 'Edit',
    body: name,
    actions: [answer('Delete'), answer('Cancel'), answer('Save', 'primary')],
    closed,
  });
  dialog.querySelector('input')!.focus();
  await userEvent.keyboard('Ada{Enter}');
  await expect.poll(() => closed.mock.calls).toEqual([['Save']]);
});

test.each<[string, Html]>([
  ['at the end of its line', field({ label: 'Add a rep', end: button({ label: 'Add' }) })],
  ['of its part', html`<div data-enter>${name}${field({ label: 'Role', end: button({ label: 'Add' }) })}</div>`],
])('Enter presses the button %s, and not the one that leaves the dialog', async (_, body) => {
  const pressed: string[] = [];
  const dialog = openDialog({ title: 'Team', body, actions: button({ label: 'Done', kind: 'primary' }) });
  dialog.addEventListener('click', ({ target }) => pressed.push((target as Element).textContent));
  dialog.querySelector('input')!.focus();
  await userEvent.keyboard('Ada{Enter}');
  await expect.poll(() => pressed).toEqual(['Add']);
  dialog.close();
});

test('what is typed beside "Add" is added before the filled button does its work; where it can’t be, nothing is done', async () => {
  const done: string[] = [];
  const dialog = openDialog({
    title: 'Share',
    body: field({ label: 'Somebody else', end: button({ label: 'Add' }) }),
    actions: button({ label: 'Share', kind: 'primary' }),
  });
  const line = dialog.querySelector('input')!;
  dialog.querySelector('.field .btn')!.addEventListener('click', () => {
    done.push(`add ${line.value}`);
    if (line.value.includes('@')) line.value = '';
  });
  const share = dialog.querySelector<HTMLElement>('footer .btn')!;
  share.addEventListener('click', () => done.push('share'));
  line.value = 'ada@quill.example';
  share.click();
  await expect.poll(() => done).toEqual(['add ada@quill.example', 'share']);
  line.value = 'Ada';
  share.click();
  await expect.poll(() => done.length).toBe(3);
  await new Promise((soon) => setTimeout(soon, 100));
  expect(done.slice(2)).toEqual(['add Ada']);
  dialog.close();
});

test('the filled button waits for what is added beside it, also when the server takes its time', async () => {
  serve({ '/api/people': () => new Promise((done) => setTimeout(() => done({ ok: true }), 2500)) });
  const dialog = openDialog({
    title: 'Share',
    body: field({ label: 'Somebody else', end: button({ label: 'Add' }) }),
    actions: button({ label: 'Share', kind: 'primary' }),
  });
  const line = dialog.querySelector('input')!;
  dialog.querySelector('.field .btn')!.addEventListener('click', async () => {
    const answer = await ask(route<object, { ok: true }>('POST', '/api/people'), { name: line.value });
    if (answer.ok) line.value = '';
  });
  const share = dialog.querySelector<HTMLElement>('footer .btn')!;
  const shared = vi.fn();
  share.addEventListener('click', shared);
  line.value = 'ada@quill.example';
  share.click();
  await expect.poll(() => shared.mock.calls.length).toBe(1);
  dialog.close();
});

test('a press beside a dialog leaves it; one in its margin does not, nor a selection that ends beside it', () => {
  document.body.style.zoom = '1.2';
  const leave = vi.fn();
  const dialog = openDialog({ title: 'New', body: name });
  onPressBeside(dialog, leave);
  const { right, bottom } = dialog.getBoundingClientRect();
  const [margin, beside] = [-6, 6].map((by) => ({ clientX: right + by, clientY: bottom - 20, bubbles: true }));
  const press = (from: object, to: object, began: Element = dialog): number => {
    began.dispatchEvent(new PointerEvent('pointerdown', from));
    dialog.dispatchEvent(new MouseEvent('click', to));
    return leave.mock.calls.length;
  };
  expect([press(margin!, margin!), press(margin!, beside!, dialog.querySelector('input')!), press(beside!, beside!)]).toEqual([0, 0, 1]);
  dialog.close();
  document.body.style.zoom = '';
});

test('a text under its label has room for as many lines as it was given', () => {
  const dialog = openDialog({ title: 'Draft', body: html`${[3, 12].map((rows) => textArea({ label: 'Text', over: true, rows }))}` });
  const heights = [...dialog.querySelectorAll('textarea')].map(({ clientHeight }) => clientHeight);
  expect(heights[1]! - heights[0]!).toBe(9 * 18);
  const cells = [...dialog.querySelectorAll('.cell')].map((cell) => cell.getBoundingClientRect());
  expect(cells[1]!.bottom).toBeGreaterThan(dialog.querySelectorAll('textarea')[1]!.getBoundingClientRect().bottom - 1);
  dialog.close();
});
