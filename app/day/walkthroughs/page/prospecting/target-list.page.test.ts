import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { PeopleGroup } from '../../shared/target-list.ts';

const company = (name: string): object => ({ name, domain: `${name}.example`, existingId: '', existingName: '' });
const people = { waits: Promise.withResolvers<void>(), titles: [] as string[][] };
const companies = Promise.withResolvers<object>();
openFrame();
serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/start/target-list': {
    ok: true,
    provider: { ok: true, label: 'Finder' },
    ai: false,
    icp: { targetCustomer: '', industry: 'Dairy', contacts: '', valueProp: '' },
    last: null,
    sequences: [],
    limits: { own: false },
  },
  '/api/start/target-list/companies': () => companies.promise,
  '/api/start/target-list/people': async ({ titles }: { titles: string[] }) => {
    people.titles.push(titles);
    await people.waits.promise;
    const found = { name: `Ida, ${titles[0]}`, title: '', inCrm: false };
    const groups = [{ company: 'polar', domain: 'polar.example', existingId: '', error: '', people: [found] }] as unknown as PeopleGroup[];
    return { ok: true, groups };
  },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const stage = (): string => document.getElementById('zvStartStage')?.innerText ?? '';

test('a search goes on while the user is elsewhere, and finds for what they ask when they are back', async () => {
  await on._zvsWizOpen('target_list');
  on._zvsTl('titles', 'owner');
  void on._zvsTlStep(2);
  expect(stage()).toContain('Searching for companies…');
  const context = on._zvsWizCtx();
  const left = context.ST.cur!;
  context.done({ view: 'home' });
  companies.resolve({ ok: true, companies: [company('polar')], error: '' });
  await vi.waitFor(() => expect(left).toHaveProperty('o.coBusy', false));
  context.done(left);
  expect(stage()).toContain('polar');

  void on._zvsTlStep(3);
  await vi.waitFor(() => expect(people.titles).toHaveLength(1));
  void on._zvsTlStep(1);
  on._zvsTl('titles', 'buyer');
  void on._zvsTlStep(3);
  people.waits.resolve();
  await vi.waitFor(() => expect(stage()).toContain('Ida, buyer'));
  expect(people.titles).toEqual([['owner'], ['buyer']]);
});
