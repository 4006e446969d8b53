import { expect, test } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { Roster } from '../shared/roster.ts';
import { ownSide } from './door.ts';

test('a person who is named with an account is told from the user’s own people, and why', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ann Lee', userEmail: 'ann@quill.example', gmailEmail: 'ann@gmail.com', companyName: 'Quill' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Jo', lastName: 'Smithson', email: 'jo@quill.example' });
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Max', lastName: 'Free', email: 'max@gmail.com' });
  await app.store.put('contact', { id: 'Cont-3', name: 'Dr. Eva König, MBA', email: 'eva@quill.example' });
  const side = app.use(ownSide);
  const config: Config = app.loadConfig();
  const company = { accountTeam: [{ name: 'Prof. Cy Roth', email: 'cy@agency.example' }] };
  const { names, reason } = side._zvInternalMatcher(company, config, await side._zvOwnRoster(config));
  expect(names).toEqual(['Prof. Cy Roth']);
  const asked: [first: string, last: string, email: string, why: string][] = [
    ['Cyrus', 'R', 'CY@agency.example', 'on your account team'],
    ['Somebody', 'New', 'x@quill.example', 'at your own organization'],
    ['cy', 'róth', '', 'on your account team'],
    ['Jo', 'Smithson', '', 'on your own team'],
    ['Dana', 'Quill', '', 'from your own organization (named as "Dana Quill")'],
    ['Jo', 'Smith', '', 'a colleague, by a surname cut short'],
    ['Eva', 'König', '', 'on your own team'],
    // An address at another company says more than a surname.
    ['Dana', 'Quill', 'dana@harbor.example', ''],
    ['Jo', 'Smith', 'jo@harbor.example', ''],
    ['Jo', 'S', '', ''],
    ['Jo', '', '', ''],
    // Customers write from free addresses as well.
    ['Max', 'Free', 'max@gmail.com', ''],
  ];
  for (const [first, last, email, why] of asked) expect(reason(first, last, email), `${first} ${last}`).toBe(why);
  await app.close();
});

test('a shared copy never takes the place of the user’s own row, and tells that the person has the app', () => {
  const roster = new Roster();
  roster.offer('mate_1', { name: 'Ben Lund', email: 'ben@quill.example', role: 'Support' }, { source: 'local' });
  roster.offer('mate_2', { name: 'Ben Lund', email: 'ben.lund@other.example' }, { source: 'local' });
  roster.offer('inst_0123456789abcdef', { name: 'ben  lund', email: 'b.lund@quill.example' }, { source: 'org', hasInstance: true });
  expect(roster.people.map(({ key, installId, hasInstance }) => [key, installId, hasInstance])).toEqual([
    ['mate_1', 'inst_0123456789abcdef', true],
    ['mate_2', '', false],
  ]);
  expect(roster.offered.map(({ suppressedBy }) => suppressedBy)).toEqual(['', '', 'name']);
});

test('somebody who was noted by name alone and then joined stands there once; another member of that name beside them', () => {
  const roster = new Roster();
  const member = { source: 'member', hasInstance: true };
  roster.offer('mate_1', { name: 'Ben Lund', role: 'Support' }, { source: 'local' });
  roster.offer('inst_a', { name: 'Ben Lund', email: 'ben@quill.example' }, member);
  roster.offer('inst_b', { name: 'Ben Lund', email: 'ben@quill.example' }, member);
  roster.offer('inst_c', { name: 'Ben Lund', email: 'b.lund@quill.example' }, member);
  expect(roster.people.map(({ installId, email, role }) => [installId, email, role])).toEqual([
    ['inst_a', 'ben@quill.example', 'Support'],
    ['inst_c', 'b.lund@quill.example', ''],
  ]);
});
