import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { orgShelf } from '#book/documents/shared/document.ts';
import { features } from '#features.server.ts';
import { hidePrompts, saveDefaults } from '../shared/zone-defaults.ts';
import { zoneDefaults } from './door.ts';

const log = [{ items: [{ t: 'Risks' }, { t: 'Next steps' }] }, { items: [{ t: 'Risks' }] }];
const block = {
  kind: 'section',
  title: 'ai  summaries',
  log,
  body: '- **Risks** Price\n  and time\n- **Next steps** Call\n- **Risks** Old',
};

test('what is saved reaches each kind of zone by its rules', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const filename of ['Sheet 10.pdf', 'Sheet 9.pdf', 'Note.eml'])
    await app.store.put('document', { id: filename, filename, ...orgShelf });
  const calls = { ...block, log: [{ items: [{ k: 'call', t: 'Kickoff' }] }] };
  await app.store.put('prospect_room', { id: 'z1', roomToken: 't', content: { blocks: [block, calls] } });
  const show = Array.from({ length: 30 }, (_, n) => `d${n}`);
  expect(
    await app.api(saveDefaults, { show, partners: ['d1', 'd29'], promptsOff: ['Margin'], promptsTeam: ['margin', 'risks'] }),
  ).toMatchObject({
    defaults: { show: show.slice(0, 24), partners: ['d1'], promptsTeam: ['risks'] },
    resources: [{ name: 'Sheet 9.pdf' }, { name: 'Sheet 10.pdf' }],
    prompts: ['Margin', 'Next steps', 'risks'],
    live: true,
  });
  const defaults = app.use(zoneDefaults);
  expect(defaults.forZone({ partnerId: 'p1' }, 'show')).toEqual(['d1']);
  expect(hidePrompts(block, defaults.hiddenPrompts({}))).toBe(block);
  expect(hidePrompts(block, defaults.hiddenPrompts({ lens: 'partner' }))).toMatchObject({
    log: [{ items: [{ t: 'Next steps' }] }],
    body: '- **Next steps** Call',
  });
  expect(hidePrompts(block, ['risks', 'next steps'])).toBeUndefined();
  const activity = { ...block, title: 'Activity' };
  expect(hidePrompts(activity, ['risks'])).toBe(activity);
});
