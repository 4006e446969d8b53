import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { draftType } from '../shared/draft-type.ts';
import { type Asked, assistant, type Said } from './door.ts';

test('an AI’s proposal of a record type is put in order before anybody sees it', async () => {
  const asked: Asked[] = [];
  let text =
    'Here it is:\n```json\n{"label": "Job Sites", "fields": ["Name", "name", "crew"], "capabilities": ["notes", "magic"], "relatedCards": [{"label": "People", "targetType": "contact"}, {"label": "Ghosts", "targetType": "ghost"}, null]}\n```';
  const answers = {
    services: [provide(assistant, () => ({ answer: (question: Asked): Said => (asked.push(question), { ok: true, text }) }))],
  };
  const app = await startTestApp([...features, answers]);
  const draft = (): Promise<unknown> => app.api(draftType, { description: 'Sites where we build' });
  const def = {
    type: 'job_sites',
    label: 'Job Sites',
    fields: ['Name', 'crew'],
    capabilities: ['notes'],
    relatedCards: [{ label: 'People', targetType: 'contact' }],
  };
  expect(await draft()).toMatchObject({ ok: true, def });
  expect(asked[0]?.text).toContain('Sites where we build');
  text = 'I would rather not.';
  expect(await draft()).toMatchObject({ ok: false });
  await app.close();
});
