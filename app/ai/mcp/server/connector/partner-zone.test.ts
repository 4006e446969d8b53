import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { partnerStatus, setUpPartner } from '#zones/partner-zones/shared/partner-zone.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import type { Io } from './io.ts';
import { TOOLS } from './zone-tools.ts';

test('an assistant sets up a partner’s first page for all its people, and later keeps what the user chose', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const [pia, olu] = ['pia@corvane.example', 'olu@corvane.example'];
  await app.store.put('partner', { id: 'Part-1', name: 'Corvane' });
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Pia', email: pia, partnerId: 'Part-1' });
  for (const [id, companyName] of [['Comp-1', 'Marsvik Seafood'] as const, ['Comp-2', 'Isfjord'] as const])
    await app.store.put('company', { id, companyName });
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', stage: 'Proposal', companyId: 'Comp-1', partnerId: 'Part-1' });

  const io = { api: (route, sent) => app.api(route, sent) } as Io;
  const setUp = (): Promise<string> =>
    TOOLS.find(({ name }) => name === 'set_up_zone')!.run({ audience: 'partner', partner_id: 'Part-1' }, io);
  expect(await setUp()).toMatch(/^- Pia: live at http\S+$/);

  const choices = { partnerId: 'Part-1', excluded: [], tell: 'Ours', notify: 'off', share: {}, show: {} } as const;
  await app.api(setUpPartner, { ...choices, people: [{ email: pia }], excluded: [], extra: ['Comp-2'] });
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Olu', email: olu, partnerId: 'Part-1' });
  expect(await setUp()).toMatch(/^- Pia: live at http\S+$/);
  expect(await app.api(partnerStatus, { partnerId: 'Part-1' })).toMatchObject({ added: [{ name: 'Isfjord' }], tell: 'Ours' });
});
