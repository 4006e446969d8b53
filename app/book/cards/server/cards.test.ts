import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { customCards, latestRun, noteCards, saveCardText } from '../shared/custom-card.ts';

test('a card’s text lies on its record, beside those of other cards, and its definition outlives a layout', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const at = { entityType: tableName('company'), entityId: 'Comp-1' };
  await app.api(saveCardText, { ...at, cardId: 'cc_a', text: 'One' });
  await app.api(saveCardText, { ...at, cardId: 'cc_b', text: 'Two' });
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Marsvik', _cc: { cc_a: 'One', cc_b: 'Two' } });
  expect(await app.api(saveCardText, { ...at, cardId: 'cc_b', text: 'Mine', before: 'Older' })).toMatchObject({ ok: false, now: 'Two' });
  expect(await app.api(saveCardText, { ...at, cardId: 'cc_b', text: 'Mine', before: 'Two' })).toMatchObject({ ok: true });
  expect(await app.api(saveCardText, { ...at, entityId: 'gone', cardId: 'cc_a', text: '' })).toMatchObject({ ok: false });

  await app.api(noteCards, { cards: [{ id: 'cc_a', title: 'Old' }, { id: 'cc_b' }] });
  await app.api(noteCards, { cards: [{ id: 'cc_a', title: 'New' }] });
  expect(await app.api(customCards, {})).toMatchObject({ cards: { cc_a: { title: 'New' }, cc_b: {} } });

  for (const [at2, text] of ['2026-01-01', '2026-01-02'].entries())
    await app.store.put('note', {
      id: `Note-${at2}`,
      entityType: 'company',
      entityId: 'Comp-1',
      promptName: 'Risks',
      text,
      createdAt: text,
    });
  const run = { type: 'company', id: 'Comp-1' };
  expect(await app.api(latestRun, { ...run, prompt: 'Risks' })).toMatchObject({ run: { text: '2026-01-02' } });
  expect(await app.api(latestRun, { ...run, prompt: 'Other' })).toMatchObject({ run: null });
  await app.close();
});
