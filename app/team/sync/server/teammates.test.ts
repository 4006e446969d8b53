import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { teammates } from './door.ts';
import { teamSync } from './index.ts';
import { makeTeammates } from './teammates.ts';

test('a colleague is named by the organization, else by a company they made', async () => {
  const asked: unknown[] = [];
  const service = createServer(async (req, res) => {
    asked.push(await json(req));
    res.end(JSON.stringify({ ok: true, org: { members: { 'install-ann': { name: ' Ann Lee ' }, 'install-ben': { name: '' } } } }));
  }).listen(0, '127.0.0.1');
  await new Promise((listening) => service.once('listening', listening));
  onTestFinished(() => void service.close());
  const app = await startTestApp([teamSync]);
  const nameOf = app.use(teammates)._fcNameOf;
  await app.saveConfig({
    claimedOrgId: 'org-1',
    userEmail: 'Me@Harlow.example',
    installId: 'install-me',
    organizationUrl: `http://127.0.0.1:${(service.address() as AddressInfo).port}`,
  });
  await app.store.put('company', { id: 'Comp-1', createdByInstallId: 'install-ben', createdBy: 'Ben' }, { actor: 'sync' });

  expect(await Promise.all(['install-ben', 'install-ann', 'install-cat', ''].map(nameOf))).toEqual(['Ben', 'Ann Lee', '', '']);
  expect(await nameOf('install-ann')).toBe('Ann Lee');
  expect(asked).toEqual([expect.objectContaining({ op: 'get', orgId: 'org-1', email: 'me@harlow.example', installId: 'install-me' })]);

  // The next start may be without a network.
  service.close().closeAllConnections();
  const offline = makeTeammates(app);
  expect([offline.colleague('ann lee'), await offline._fcNameOf('install-ann')]).toEqual(['install-ann', 'Ann Lee']);
  await app.saveConfig({ claimedOrgId: 'org-2' });
  expect(makeTeammates(app).colleague('ann lee')).toBeUndefined();
  await app.close();
});

test('a client is a colleague’s while that one, or whoever took their place, is in the organization', async () => {
  const app = await startTestApp([teamSync]);
  onTestFinished(() => app.close());
  await app.saveConfig({ claimedOrgId: 'org-1', userEmail: 'me@harlow.example', installId: 'desk' });
  const member = (name: string, more: object = {}): object => ({ name, email: `${name}@harlow.example`, status: 'active', ...more });
  const members = {
    desk: member('me'),
    laptop: member('me'),
    ben: member('ben'),
    lost: member('ben', { status: 'inactive', replacedBy: 'ben' }),
    off: member('cat', { status: 'inactive' }),
    // The user left once, and Ben carries on with what they had on this one.
    handedOn: member('me', { status: 'inactive', replacedBy: 'ben' }),
    before: member('me', { status: 'inactive', replacedBy: 'desk' }),
  };
  await app.store.put('sync_state', { id: 'org_members', key: 'org-1', members } as never);
  const { isColleagues, ownInstalls } = makeTeammates(app);
  expect([...ownInstalls()]).toEqual(['desk', 'laptop', 'before']);
  expect(['ben', 'lost', 'handedOn'].filter((syncedFromInstall) => !isColleagues({ syncedFromInstall }))).toEqual([]);
  expect([undefined, 'desk', 'laptop', 'off', 'left'].filter((syncedFromInstall) => isColleagues({ syncedFromInstall }))).toEqual([]);
  expect([isColleagues({ owner: 'Ben', syncedFromInstall: 'off' }), isColleagues({ owner: 'Me', syncedFromInstall: 'ben' })]).toEqual([
    true,
    false,
  ]);
});
