import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { make, openCmd, revealCmd } from './os-open.ts';

test.each([
  ['darwin', ['open', '/a b/c.pdf'], ['open', '-R', '/a b/c.pdf']],
  ['win32', ['explorer.exe', '\\a b\\c.pdf'], ['explorer.exe', '/select,"\\a b\\c.pdf"']],
  ['linux', ['xdg-open', '/a b/c.pdf'], ['xdg-open', '/a b']],
])('%s opens a file and shows it in its folder', (platform, opened, revealed) => {
  const words = (command = openCmd('', platform)): string[] => (command ? [command.program, ...command.args] : []);
  expect(words(openCmd('/a b/c.pdf', platform))).toEqual(opened);
  expect(words(revealCmd('/a b/c.pdf', platform))).toEqual(revealed);
});

test('nothing to open, or a program that will not start, is told and does no harm', () => {
  const started: string[] = [];
  const child = Object.assign(new EventEmitter(), { unref: () => {} });
  const system = make(((program: string) => (started.push(program), child)) as never);
  expect([system.open(''), system.reveal('')]).toEqual([false, false]);
  expect(system.open('/tmp')).toBe(true);
  child.emit('error', new Error('no such program'));
  expect(started).toHaveLength(1);
  expect(
    make(() => {
      throw new Error('not allowed');
    }).open('/tmp'),
  ).toBe(false);
});
