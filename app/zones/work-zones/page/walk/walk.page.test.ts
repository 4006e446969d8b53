import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';
import type { Candidate } from '../../shared/routes.ts';

const mia: Candidate = {
  email: 'mia@quill.example',
  name: 'Mia Berg',
  title: 'Field engineer',
  accounts: [{ id: 'a', name: 'Marsvik' }],
  zoneId: 'Work-1',
  live: true,
  onPage: ['a', 'b', 'c'].map((id) => ({ id, name: id, source: id === 'a' ? 'team' : 'added' })),
};
const people = [mia];
const { asked } = serve({
  '/api/work-zone/people': { ok: true, people },
  '/api/work-zone/setup': { ok: true, id: 'Work-1', url: '', title: '', email: '', accounts: 1, roomId: '' },
});
await import('../second-half.ts');
await import('../screens.ts');
const { on } = await import('#core/page/handlers.ts');
Object.assign(on, { zvProgress: { open: () => ({ done: () => {}, fail: () => {} }), stages: () => {} } });

const box = (label: string): HTMLInputElement =>
  [...document.querySelectorAll<HTMLInputElement>('#wzWalk input')].find((one) => one.labels?.[0]?.textContent?.includes(label))!;
function type(label: string, text: string): void {
  box(label).value = text;
  box(label).dispatchEvent(new InputEvent('input'));
}
const sent = (): unknown => asked.findLast(({ path }) => path.endsWith('/setup'))?.body;

test('an account that is left out goes off the page; whoever was picked last has the page, by the name typed last', async () => {
  await on._wzWizard();
  type('Name', 'Ola');
  type('Email', 'ola@quill.example');
  // A press on the name is meant for the person too.
  document.querySelector<HTMLElement>('#wzwPeople b')!.click();
  expect(box('Email').value).toBe('');
  await on._wzwGo(1);
  on._wzwAccount('b');
  for (const _ of [1, 2, 3]) await on._wzwGo(1);
  expect(sent()).toMatchObject({ person: { email: mia.email }, accounts: [{ cid: 'c' }], excluded: ['b'] });

  // Nor does anybody get a page whose place a name without an address took.
  await on._wzWizard();
  document.querySelector<HTMLElement>('#wzwPeople b')!.click();
  type('Name', 'Ola');
  expect(document.querySelector('#wzwPeople :checked')).toBeNull();
  await on._wzwGo(1);
  expect(document.querySelector('#wzWalk [role=alert]')?.textContent).toBe('Type their email address too.');

  // The people come while somebody is typed in already: nothing is drawn anew under their hands.
  const opened = on._wzWizard();
  await expect.poll(() => box('Name')).toBeTruthy();
  const line = box('Name');
  await opened;
  expect(line.isConnected).toBe(true);
  type('Name', 'Ola Vk');
  type('Email', 'ola@quill.example');
  await on._wzwGo(1);
  await on._wzwGo(-1);
  type('Name', 'Ola Vik');
  await on._wzwGo(1);
  on._wzwPut('c', 'c');
  for (const _ of [1, 2, 3]) await on._wzwGo(1);
  expect(sent()).toMatchObject({ person: { name: 'Ola Vik' }, accounts: [{ cid: 'c' }] });
});

test('a page is in the name that stands beside a copied address, also for somebody whose teams list an address alone', async () => {
  people.push({ email: 'per@quill.example', name: '', title: '', accounts: [{ id: 'a', name: 'Marsvik' }] });
  await on._wzWizard();
  type('Email', 'Lund, Per <Per@quill.example>');
  for (const _ of [1, 2, 3, 4]) await on._wzwGo(1);
  expect(sent()).toMatchObject({ person: { name: 'Per Lund', email: 'per@quill.example' } });
});
