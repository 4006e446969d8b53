import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { daysOf } from '#day/calendar/shared/event-clock.ts';
import { _evFieldKeysOf } from '#day/calendar/shared/event-time.ts';
import { hoursOn } from '#day/calendar/shared/hours-on.ts';
import { isCalledOff } from '#packs/events/shared/event.ts';
import { dayKey } from '#packs/registry/shared/fields.ts';
import type { Field, Post } from '../../shared/website.ts';
import { hourText, html, type Markup } from '../text.ts';
import {
  commonFields,
  dots,
  form,
  formFields,
  itemsOf,
  kind,
  nothing,
  section,
  standardFields,
  textOf,
  within,
  type BlockKind,
  type Render,
} from './kind.ts';

/** A photo that opens large when it is pressed. */
export const photoButton = (R: Render, src: unknown, caption: string, className = 'photo'): Markup | undefined => {
  const address = R.img(src);
  return address
    ? html`<button type="button" class="${className}" data-full="${address}" data-cap="${caption}"><img src="${address}" alt="${caption}" loading="lazy"></button>`
    : undefined;
};

/** The month, the day and the weekday, one above the other. */
export function dateBadge(date: unknown, { fmtDate }: Render): Markup {
  if (!fmtDate(date)) return html`<span class="date">—</span>`;
  return html`<span class="date"><span>${fmtDate(date, { month: 'short' })}</span><b>${fmtDate(date, { day: 'numeric' })}</b><span>${fmtDate(date, { weekday: 'short' })}</span></span>`;
}

/** The posts that the site shows, the newest first. */
export const shownPosts = (posts: readonly Post[]): Post[] =>
  posts.filter(({ published, title }) => published && title).toSorted((a, b) => b.date.localeCompare(a.date));

const postDate: Intl.DateTimeFormatOptions = { month: 'long', day: 'numeric', year: 'numeric' };
export function postCard({ slug, title, date, image, summary }: Post, R: Render): Markup {
  const photo = R.img(image);
  return html`<a class="card" href="${R.href(`/news/${slug}/`)}">${photo && html`<img src="${photo}" alt="" loading="lazy">`}<span class="card-text"><small>${R.fmtDate(date, postDate)}</small><b>${title}</b>${summary && html`<span>${summary}</span>`}</span></a>`;
}

interface Event {
  date: string;
  last: string;
  name: string;
  when: string;
  place: string;
  address: string;
}
export const dayRow = (R: Render, date: string, title: Markup | string, detail: string, more?: Markup | false, isOff = false): Markup =>
  html`<li class="${isOff ? 'day off' : 'day'}">${dateBadge(date, R)}<span class="day-text"><b>${title}</b><span>${detail}</span></span>${more}</li>`;

export const countField = (usual: number): Field => ({
  key: 'count',
  label: `How many (${usual} when empty)`,
  type: 'number',
  min: 1,
  max: 60,
});

export const general: { [kind: string]: BlockKind } = {
  hero: {
    label: 'Page top',
    desc: 'The site’s name or a headline, a photo and a button',
    group: 'Basics',
    fields: [
      ...commonFields,
      { key: 'image', label: 'Photo', type: 'image' },
      { key: 'button', label: 'Button', type: 'text', max: 40 },
      { key: 'buttonLink', label: 'The button leads to', type: 'link' },
    ],
    render(block, _, R) {
      const { name, tagline } = R.site;
      const [photo, target, label] = [R.img(block['image']), R.link(block['buttonLink']), textOf(block, 'button')];
      const titled = { ...block, heading: textOf(block, 'heading') || name, intro: textOf(block, 'intro') || tagline };
      const button = target && label && html`<p><a class="button" href="${target}">${label}</a></p>`;
      return section(titled, [button, photo && html`<img class="wide" src="${photo}" alt="">`], true);
    },
  },
  text: {
    label: 'Text',
    desc: 'A heading and paragraphs',
    group: 'Basics',
    hint: 'Two stars make **bold**, lines that begin with a dash make a list after an empty line, [words](address) a link.',
    fields: [...commonFields, { key: 'body', label: 'Text', type: 'longtext' }],
    render(block, _, R) {
      const body = textOf(block, 'body');
      if (!body && !textOf(block, 'heading') && !textOf(block, 'intro')) return nothing(block, R, 'Write a heading or a text.');
      return section(block, body && html`<div class="prose">${R.md(body)}</div>`);
    },
  },
  about: {
    label: 'About',
    desc: 'A text beside a photo',
    group: 'Basics',
    fields: [...commonFields, { key: 'body', label: 'Text', type: 'longtext' }, { key: 'image', label: 'Photo', type: 'image' }],
    defaults: { heading: 'About us' },
    render(block, _, R) {
      const [body, photo] = [textOf(block, 'body'), R.img(block['image'])];
      if (!body && !photo) return nothing(block, R, 'Tell in a few sentences who you are.');
      const image = photo && html`<img src="${photo}" alt="" loading="lazy">`;
      return section(block, html`<div class="beside"><div class="prose">${R.md(body)}</div>${image}</div>`);
    },
  },
  gallery: {
    label: 'Photo gallery',
    desc: 'Photos that open large when they are pressed',
    group: 'Basics',
    fields: [
      ...commonFields,
      {
        key: 'photos',
        label: 'Photos',
        type: 'items',
        max: 60,
        item: [
          { key: 'image', label: 'Photo', type: 'image' },
          { key: 'caption', label: 'Caption', type: 'text', max: 200 },
        ],
      },
    ],
    render(block, _, R) {
      const photos = itemsOf(block, 'photos').flatMap(({ image, caption }) => photoButton(R, image, String(caption ?? '')) ?? []);
      return photos.length ? section(block, html`<div class="photos">${photos}</div>`) : nothing(block, R, 'Add photos to this block.');
    },
  },
  questions: {
    label: 'Questions',
    desc: 'Questions that open to their answers',
    group: 'Basics',
    fields: [
      ...commonFields,
      {
        key: 'items',
        label: 'Questions',
        type: 'items',
        item: [
          { key: 'q', label: 'Question', type: 'text' },
          { key: 'a', label: 'Answer', type: 'longtext', max: 4000 },
        ],
      },
    ],
    defaults: { heading: 'Questions' },
    render(block, _, R) {
      const items = itemsOf(block, 'items').filter(({ q }) => q);
      if (!items.length) return nothing(block, R, 'Add questions to this block.');
      R.structured({
        '@context': 'https://schema.org',
        '@type': 'FAQPage',
        mainEntity: items.map(({ q, a = '' }) => ({ '@type': 'Question', name: q, acceptedAnswer: { '@type': 'Answer', text: a } })),
      });
      return section(
        block,
        items.map(({ q, a }) => html`<details><summary>${String(q)}</summary><div class="prose">${R.md(a)}</div></details>`),
      );
    },
  },
  people: {
    label: 'People',
    desc: 'The team, with photos',
    group: 'Basics',
    fields: [
      ...commonFields,
      {
        key: 'people',
        label: 'People',
        type: 'items',
        item: [
          { key: 'name', label: 'Name', type: 'text', max: 120 },
          { key: 'role', label: 'Role', type: 'text', max: 120 },
          { key: 'bio', label: 'About', type: 'longtext', max: 1200 },
          { key: 'image', label: 'Photo', type: 'image' },
        ],
      },
    ],
    render(block, _, R) {
      const people = itemsOf(block, 'people').map((person) => {
        const [name, role, bio] = [textOf(person, 'name'), textOf(person, 'role'), textOf(person, 'bio')];
        const photo = R.img(person['image']);
        return html`<div class="person">${photo && html`<img src="${photo}" alt="${name}" loading="lazy">`}<b>${name}</b>${role && html`<span class="muted">${role}</span>`}${bio && html`<p>${bio}</p>`}</div>`;
      });
      return people.length ? section(block, html`<div class="people">${people}</div>`) : nothing(block, R, 'Add people to this block.');
    },
  },
  news: kind<boolean>({
    label: 'News',
    desc: 'The latest posts of the News tab',
    group: 'Basics',
    fields: [...commonFields, { key: 'count', label: 'How many', type: 'number', min: 1, max: 24 }],
    defaults: { heading: 'News', count: 3 },
    // A page at the address of all news is the list that the others lead to.
    load: async ({ page }) => page.slug === 'news',
    render(block, isList, R) {
      const posts = shownPosts(R.site.posts).slice(0, isList ? undefined : within(block['count'], 1, 24, 3));
      if (!posts.length) return nothing(block, R, 'No news yet. Write a post in the News tab.');
      const cards = html`<div class="cards">${posts.map((post) => postCard(post, R))}</div>`;
      return section(block, [cards, !isList && html`<p><a href="${R.href('/news/')}">All news →</a></p>`]);
    },
  }),
  events: kind<Event[]>({
    label: 'Events',
    desc: 'Your next events, as they stand in zovira',
    hint: 'An event that only you see, such as one made in Life, shows here once it has a page for guests.',
    group: 'Basics',
    fields: [...commonFields, countField(6)],
    defaults: { heading: 'Events', count: 6 },
    async load({ store, today }, block) {
      const tables = await Promise.all(['event', 'marketing_event'].map((type) => store.find(tableName(type))));
      // A page that was taken down keeps its address.
      const pageOf = (event: AnyRecord): string => (event['unpublishedAt'] ? '' : firstText(event, 'registrationUrl'));
      // What was kept from a mail that came is somebody else's event.
      const isOwn = (event: AnyRecord): boolean => !firstText(event, 'sourceEmailId') || firstText(event, 'eventUrl') !== '';
      // A party at home is nobody's business.
      const isTold = (event: AnyRecord): boolean => !event['teamSyncOff'] || pageOf(event) !== '';
      return tables
        .flat()
        .filter((event) => !isCalledOff(event) && !/draft/i.test(firstText(event, 'status')) && isOwn(event) && isTold(event))
        .map((event) => ({ event, days: daysOf(event) }))
        .map(({ event, days }) => ({ event, days, date: days?.first ?? dayKey(firstText(event, 'startsAt', 'eventDate')) }))
        .map(({ event, days, date }) => ({
          date,
          last: days?.last ?? date,
          name: firstText(event, 'name', 'title'),
          when: hoursOn(date, hourText(firstText(event, _evFieldKeysOf(event).time))),
          place: firstText(event, 'location', 'venue'),
          address: pageOf(event),
        }))
        .filter(({ last, name }) => name && last >= today)
        .toSorted((a, b) => a.date.localeCompare(b.date))
        .slice(0, within(block['count'], 1, 60, 6));
    },
    render(block, events, R) {
      if (!events.length) return nothing(block, R, 'No coming events. Make one in zovira to show it here.');
      const rows = events.map(({ date, last, name, when, place, address }) => {
        const target = R.link(address);
        const end = last > date && `until ${R.fmtDate(last, { weekday: 'short', month: 'short', day: 'numeric' })}`;
        return dayRow(R, date, name, dots(end, when, place), target !== '' && html`<a href="${target}">Sign up</a>`);
      });
      return section(block, html`<ul class="days">${rows}</ul>`);
    },
  }),
  contact: {
    label: 'Contact details',
    desc: 'Email, phone, address and hours',
    group: 'Contact',
    fields: [
      ...commonFields,
      { key: 'hours', label: 'Hours', type: 'longtext', max: 1200 },
      { key: 'mapLink', label: 'Link to a map', type: 'link' },
    ],
    defaults: { heading: 'Contact' },
    render(block, _, R) {
      const { email, phone, address } = R.site.contact;
      const [hours, map] = [textOf(block, 'hours'), R.link(block['mapLink'])];
      const isEmpty = !email && !phone && !address;
      if (isEmpty && R.preview) return nothing(block, R, 'Fill in the contact details under Look → Contact.');
      if (isEmpty && !hours && !textOf(block, 'intro')) return undefined;
      const box = (title: string, content: Markup): Markup => html`<div class="box"><b>${title}</b>${content}</div>`;
      return section(
        block,
        html`<div class="boxes">${[
          email && box('Email', html`<a href="mailto:${email}">${email}</a>`),
          phone && box('Phone', html`<a href="${telOf(phone)}">${phone}</a>`),
          address && box('Where', html`<span>${address}${map && html`<br><a href="${map}">Map ↗</a>`}</span>`),
          hours && box('Hours', R.md(hours)),
        ]}</div>`,
      );
    },
  },
  contact_form: {
    label: 'Contact form',
    desc: 'What people write comes back as a lead',
    group: 'Contact',
    form: 'contact',
    fields: [...commonFields, ...formFields],
    defaults: { heading: 'Write to us' },
    render(block, _, R) {
      const drawn = form(R, block, 'contact', standardFields);
      return drawn && section(block, drawn);
    },
  },
};
