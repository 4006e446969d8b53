import { expect, test } from 'vitest';
import { html } from './html.ts';
import { field } from './kit.ts';
import { rewrite, wasTouched } from './rewrite.ts';

test('what stands already is left alone with what was typed in it; what took its place meanwhile is not', () => {
  const place = document.createElement('div');
  const form = (title: string): boolean => rewrite(place, html`<h2>${title}</h2>${field({ label: 'Name' })}`);
  const line = (): string | undefined => place.querySelector('input')?.value;
  expect(form('People')).toBe(true);
  place.querySelector('input')!.value = 'Ann';
  expect([form('People'), line()]).toEqual([false, 'Ann']);
  expect([form('Places'), line()]).toEqual([true, '']);
  place.innerHTML = '<p>It could not be read.</p>';
  expect([form('Places'), line()]).toEqual([true, '']);
  place.querySelector('input')!.value = 'Ann';
  wasTouched(place);
  expect([form('Places'), line()]).toEqual([true, '']);
});
