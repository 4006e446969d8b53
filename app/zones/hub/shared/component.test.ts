import { expect, test } from 'vitest';
import { publishedComponent, type PublishedComponent } from './component.ts';

const published = (kind: PublishedComponent['kind'], data: PublishedComponent['data']): PublishedComponent['data'] =>
  publishedComponent({ id: 'c', kind, title: '', provider: '', generatedAt: '', summary: '', data }).data;

test('a link typed without its beginning leads to its page, and a picture is only shown from a secure address', () => {
  const links = ['quay4.example/rent', 'www.quay4.example', 'https://quay4.example', 'http://quay4.example', 'ask Ann', ''];
  const items = links.map((url) => ({ title: 'Quay 4', subtitle: '', image: url && `${url}/a.jpg`, url, meta: [] }));
  expect(published('listing', { items }).items?.map(({ url, image }) => [url, image])).toEqual([
    ['https://quay4.example/rent', 'https://quay4.example/rent/a.jpg'],
    ['https://www.quay4.example', 'https://www.quay4.example/a.jpg'],
    ['https://quay4.example', 'https://quay4.example/a.jpg'],
    ['', ''],
    ['', ''],
    ['', ''],
  ]);
});

test('figures beyond the sixth go on in a group of the same name', () => {
  const metrics = Array.from({ length: 9 }, (_, at) => ({ label: `Site ${at + 1}`, value: '1' }));
  const { groups = [] } = published('scorecard', {
    groups: [
      { label: 'Sites', metrics },
      { label: '', metrics },
      { label: 'Empty', metrics: [] },
    ],
  });
  expect(groups.map(({ label, metrics: shown }) => [label, shown.length])).toEqual([
    ['Sites', 6],
    ['Sites', 3],
  ]);
});
