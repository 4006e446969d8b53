import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import type { PageView } from '../../shared/page-design.ts';
import { zvEventBlocks } from './blocks.ts';
import { registrationForm } from './form.ts';
import { pageMain } from './page.ts';
import { logoStrip, richText } from './render.ts';

const { defaults, normalize, render, tick, videoEmbed } = zvEventBlocks;
const brand = { primary: '', accent: '#9333ea', font: '', logo: '', footer: '' };
const view: PageView = {
  title: 'Gala',
  when: '2026-11-20 · 7:00 PM ET',
  location: 'Pier 3',
  locationUrl: '',
  address: '',
  description: 'Come <b>all</b>',
  hosts: [{ name: 'Ann Quill', title: 'Founder' }],
  contactEmail: '',
  startsAt: 0,
  brand,
};
const drawn = (blocks: unknown, over: Partial<PageView> = {}): HTMLElement => {
  const place = document.createElement('div');
  place.innerHTML = render(normalize(blocks), { ...view, ...over }).text;
  return place;
};

test('a design gets its fixed blocks back, and an id for each of its blocks', () => {
  expect(normalize([]).map(({ kind, on, title }) => [kind, on, title])).toEqual([
    ['when', true, undefined],
    ['map', true, undefined],
    ['hosts', true, 'Hosted by'],
    ['closing', true, 'You’re registered'],
  ]);
  const [first, second, third] = normalize([
    { id: 'a', kind: 'faq' },
    { id: 'a', kind: 'video', on: false },
    null,
    { kind: 'gone' },
    { kind: 'text' },
  ]);
  expect([first?.id, first?.on, second?.on, third?.kind]).toEqual(['a', true, false, 'text']);
  expect(new Set(['a', second?.id, third?.id]).size).toBe(3);
});

test('the page of a new event shows day, description, place and hosts, each as it was written', () => {
  const place = drawn(defaults());
  expect([...place.querySelectorAll('section')].map((one) => one.dataset['kind'])).toEqual(['when', 'text', 'map', 'hosts']);
  expect(place.textContent?.replace(/\s+/g, ' ')).toMatch(/Friday, November 20, 2026 · 7:00 PM ET.*Come <b>all<\/b>.*Pier 3.*Ann Quill/);
  expect(drawn([], { when: 'next Tuesday' }).querySelector('.when')?.textContent).toBe('next Tuesday');
  const virtual = { format: 'online' as const, joinUrl: '', platform: 'Zoom', label: '' };
  const page = { virtual, orgLogo: '', orgName: '', partners: [], hostLogos: {}, hostGroups: [] };
  const online = drawn([], { location: '', brand: { ...brand, page } });
  expect(online.querySelector('[data-kind=map]')?.textContent?.trim()).toBe('Online · Zoom');
});

test('a speaker without a photo has the first letters of their name, not of their title', () => {
  const people = ['Prof. Dr. Ruth Özdemir-Weiß', 'Ann Quill', 'Bo'].map((name) => ({ name }));
  const faces = drawn([{ kind: 'speakers', people }]).querySelectorAll('[data-kind=speakers] .face');
  expect([...faces].map(({ textContent }) => textContent)).toEqual(['RÖ', 'AQ', 'B']);
});

test('a sponsor without a logo stands on the page by name, beside whose event it is', () => {
  const partners = [{ name: 'Frost & Co', logo: '', url: '' }];
  const page = { virtual: null, orgLogo: '', orgName: 'Quill', partners, hostLogos: {}, hostGroups: [] };
  const place = drawn([{ kind: 'partners' }], { brand: { ...brand, page } });
  expect(place.querySelector('[data-kind=partners]')?.textContent?.trim()).toBe('Frost & Co');
  place.innerHTML = String(logoStrip({ page }));
  expect(place.textContent?.trim().split(/\s{2,}/)).toEqual(['Quill', 'with', 'Frost & Co']);
  // Those who have a place of their own don't stand above the title too.
  const named = [{ kind: 'partners' }, { kind: 'partners', on: false }].map((block) => {
    const shown = { ...view, brand: { ...brand, page }, blocks: normalize([block]), headerImage: '' };
    return pageMain(shown, html``).text.split('Frost &amp; Co').length - 1;
  });
  expect(named).toEqual([1, 1]);
});

test('a form that lists the company too asks for it once, and may require it', () => {
  const place = document.createElement('div');
  const asked = (key: string, required: boolean) => ({ key, label: key, type: 'text' as const, required });
  place.innerHTML = registrationForm({ form: [asked('company', true), asked('title', false)], contactEmail: '' }).text;
  const inputs = [...place.querySelectorAll('input')].map(({ name, required }) => [name, required]);
  expect(inputs).toEqual([
    ['name', true],
    ['email', true],
    ['company', true],
    ['answer.title', false],
  ]);
});

test.each([
  ['- a\n* b\n1. c', '<ul><li>a</li><li>b</li></ul><ol><li>c</li></ol>'],
  ['a\nb\n\n***c*** <i>', '<p>a<br />b</p><p><strong><em>c</em></strong> &lt;i&gt;</p>'],
  ['1. a\nb\n2. c', '<ol><li>a</li></ol><p>b</p><ol><li value="2">c</li></ol>'],
  ['12. März: a\n13. März: b\n2. April: c', '<ol><li value="12">März: a</li><li>März: b</li><li value="2">April: c</li></ol>'],
  ['a 5* hotel with 4* rooms', '<p>a 5* hotel with 4* rooms</p>'],
])('%j is written as %s', (written, shown) => expect(richText(written).text).toBe(shown));

test.each([
  ['https://www.youtube.com/watch?v=abc_DEF-123&t=4', 'https://www.youtube-nocookie.com/embed/abc_DEF-123'],
  [' https://youtu.be/abcdef ', 'https://www.youtube-nocookie.com/embed/abcdef'],
  ['https://www.youtube.com/live/abc_DEF-123?si=x', 'https://www.youtube-nocookie.com/embed/abc_DEF-123'],
  ['https://m.youtube.com/watch?app=desktop&v=abcdef', 'https://www.youtube-nocookie.com/embed/abcdef'],
  ['https://vimeo.com/channels/staffpicks/123', 'https://player.vimeo.com/video/123'],
  ['https://vimeo.com/video/123', 'https://player.vimeo.com/video/123'],
  ['https://films.example/?u=https://youtu.be/abcdef', ''],
])('%s plays at %j', (url, player) => expect(videoEmbed(url)).toBe(player));

test('a countdown tells what is left, and never less than nothing', () => {
  const left = (ms: number): string[] => {
    const place = drawn([{ kind: 'countdown' }], { startsAt: Date.now() + ms });
    tick(place);
    return [...place.querySelectorAll('.cd b')].map(({ textContent }) => textContent ?? '');
  };
  expect([left(((26 * 60 + 5) * 60 + 30) * 1000), left(-5000)]).toEqual([
    ['1', '2', '5'],
    ['0', '0', '0'],
  ]);
});
