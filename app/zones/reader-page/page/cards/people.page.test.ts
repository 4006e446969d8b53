import { expect, test } from 'vitest';
import { wzReachHtml } from '../work/tools.ts';
import { _conRow } from './people.ts';

test.each([
  ['(503) 555-0148', '5035550148'],
  ['+49 (0)30 555 01 48', '+49305550148'],
  ['030/5550148', '0305550148'],
  ['+47 555 01 234', '+4755501234'],
  ['1234', undefined],
])('whoever reads a page calls and texts %s', (phone, dialled) => {
  const addresses = ({ text }: { text: string }): string[] => [...text.matchAll(/(?:tel|sms):([+\d]*)/g)].map(([, digits = '']) => digits);
  expect(addresses(_conRow({ name: 'Ann Quill', phone }))).toEqual(dialled ? [dialled] : []);
  if (dialled) expect(addresses(wzReachHtml({ name: 'Ann Quill', phone }) as { text: string })).toEqual([dialled]);
});
