import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { ai } from '#ai/models/server/door.ts';
import { companyPages } from '#book/companies/server/door.ts';
import { features } from '#features.server.ts';
import { workZoneHelpers, type WorkZoneHelpers } from '#zones/hub/server/door.ts';
import { clearOverview, companyOverview, saveOverview, writeDemoPlan, writeOverview } from '../../shared/written.ts';
import { overviews } from './overview.ts';

test('an overview is written once from the company’s website, and stays as its owner typed it', async () => {
  const said = 'Marsvik freezes cod and haddock at the quay in Bergen for shops in the north.';
  let answer: Promise<string> = Promise.resolve(said);
  let isReady = true;
  const prompts: string[] = [];
  const pages: { [address: string]: string } = {
    'https://marsvik.example': 'Title: Marsvik\nWe freeze fish at the quay in Bergen.',
    'https://app.example': 'Title: Loading…\n',
    'https://www.facebook.com': 'Title: Facebook\nLog in to see what your friends do.',
  };
  const helpers: Partial<WorkZoneHelpers> = {
    search: async () => ({ ok: true, text: `As found: ${said}`, error: '' }),
    facts: async () => ({ company: null, brief: null, calls: [], about: '', draft: null }),
  };
  const app = await startTestApp([
    ...features,
    {
      services: [
        provide(companyPages, () => ({ grab: async (address) => pages[address] ?? '' })),
        provide(workZoneHelpers, () => helpers as WorkZoneHelpers),
        provide(ai, () => ({
          _aiReady: () => isReady,
          async _aiGen({ prompt = '' }) {
            prompts.push(prompt);
            return { ok: true, text: await answer } as never;
          },
        })),
      ],
    },
  ]);
  const texts = app.use(overviews);
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik', companyUrl: 'marsvik.example/about' });
  await app.store.put('company', { id: 'c2', companyName: 'Inside', companyUrl: 'http://192.168.1.4' });
  const companyId = 'c1';

  isReady = false;
  expect([await texts.forPage(companyId), await app.api(writeOverview, { companyId })]).toMatchObject(['', { ok: false }]);
  isReady = true;
  expect(await texts.forPage(companyId)).toBe(said);
  expect(prompts).toEqual([expect.stringContaining('We freeze fish')]);
  await app.store.put('company', { id: 'c3', companyName: 'Drawn by scripts', companyUrl: 'app.example' });
  expect(await app.api(writeOverview, { companyId: 'c3' })).toMatchObject({ text: `As found: ${said}` });
  await app.store.put('company', { id: 'c4', companyName: 'Harlow', companyUrl: 'https://www.facebook.com/harlow' });
  for (const without of ['c2', 'c4'])
    expect(await app.api(writeOverview, { companyId: without })).toMatchObject({
      ok: false,
      error: expect.stringContaining('no website'),
    });

  // Typed while the AI was still writing: that stays, and two presses write once.
  const writing = Promise.withResolvers<string>();
  answer = writing.promise;
  const [first, second] = [app.api(writeOverview, { companyId }), app.api(writeOverview, { companyId })];
  expect(await Promise.race([first, second])).toMatchObject({ ok: false, error: expect.stringContaining('already') });
  await app.api(saveOverview, { companyId, text: ' They are\nfriends. ' });
  writing.resolve('Something else that is long enough to count as an overview.');
  await Promise.all([first, second]);
  expect(await app.api(companyOverview, { companyId })).toMatchObject({
    text: 'They are friends.',
    source: 'edited',
    site: 'marsvik.example',
  });

  expect(await app.api(clearOverview, { companyId })).toMatchObject({ text: '', source: '', at: '' });
  answer = Promise.resolve('Sorry, there is nothing that I could find about them.');
  expect([await texts.forPage(companyId), await texts.forPage(companyId), prompts.length]).toEqual(['', '', 3]);
  expect(await app.api(writeDemoPlan, { companyId })).toMatchObject({ ok: false, error: expect.stringContaining('nothing to write from') });
  await app.close();
});
