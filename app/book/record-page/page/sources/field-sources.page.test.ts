import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';
import { loadFieldSources, markFieldSources } from './field-sources.ts';

const { answers, asked } = serve({
  '/api/field-source': {
    ok: true,
    types: { boat: { hullNumber: { label: 'Pipeline CRM', at: '2020-03-01T10:00' }, crew: { label: 'A list' } } },
  },
});

test('labels of fields that came from elsewhere say so', async () => {
  await Promise.all([loadFieldSources(), loadFieldSources()]);
  await loadFieldSources();
  expect(asked).toHaveLength(1);
  const page = document.createElement('div');
  page.innerHTML = `
    <p data-fk="crew"><i><i><b data-flabel="1">Three up</b></i></i></p>
    <p data-fk="crew"><i><i><i><b data-flabel="1">Four up</b></i></i></i></p>
    <b data-flabel="1"> Hull   NUMBER </b>
    <b data-flabel="1" data-fk="name">Crew</b>`;
  markFieldSources(page, 'boat');
  markFieldSources(page, 'boat');
  expect(
    [...page.querySelectorAll('[data-flabel]')].map((label) =>
      [...label.querySelectorAll('[title]')].map((mark) => mark.getAttribute('title')),
    ),
  ).toEqual([['From A list'], [], ['From Pipeline CRM, since Mar 1, 2020'], []]);
});

test('what can’t be read leaves what is known, and is not asked for again at once', async () => {
  answers['/api/field-source'] = { ok: false, error: 'busy' };
  asked.length = 0;
  await loadFieldSources(true);
  await loadFieldSources();
  expect(asked).toHaveLength(1);
  const page = document.createElement('div');
  page.innerHTML = '<b data-flabel="1" data-fk="crew">Crew</b>';
  markFieldSources(page, 'boat');
  expect(page.querySelector('[title]')).not.toBeNull();
});
