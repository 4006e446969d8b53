import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test, vi } from 'vitest';
import { html, type Html } from '../html.ts';
import { openFrame } from '../testing.ts';
import { button } from './button.ts';
import { openDialog } from './dialog.ts';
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
