import type { Website } from '#packs/websites/shared/website.ts';
import type { Row } from './book.ts';
import type { Calendar } from './calendar.ts';
import { own } from './words.ts';

/** The firm's own website, not online yet. */
export function makeWebsite(calendar: Calendar): Row {
  const site: Omit<Website, 'id'> & { id: string } = {
    id: 'site-0001',
    name: own.name,
    tagline: 'Every cold room watched, day and night',
    theme: { accent: '#0f766e', font: 'modern' },
    contact: { email: `hello@${own.domain}`, phone: '(206) 555-0114', address: '12 Pier Road, Seattle' },
    social: {},
    domain: '',
    pages: [
      {
        id: 'pg-home',
        slug: '',
        title: 'Home',
        nav: true,
        description: '',
        blocks: [
          { id: 'b-top1', kind: 'hero', button: 'Talk to us', buttonLink: '/contact/' },
          {
            id: 'b-text1',
            kind: 'text',
            heading: 'What we make',
            body: 'Loggers that ring before the goods are lost, and keep the log that the inspector asks for.',
          },
          { id: 'b-news1', kind: 'news', heading: 'News', style: 'soft' },
        ],
      },
      {
        id: 'pg-contact',
        slug: 'contact',
        title: 'Contact',
        nav: true,
        description: '',
        blocks: [{ id: 'b-form1', kind: 'contact_form', heading: 'Write to us' }],
      },
    ],
    posts: [
      {
        id: 'post-0001',
        slug: 'new-alarm',
        title: 'An alarm that finds whoever is on duty',
        date: calendar.day(-9),
        image: '',
        summary: 'The new loggers ring the phone of the night shift.',
        body: 'They read the duty roster, and ring the next one when nobody answers.',
        published: true,
      },
    ],
    publish: {},
  };
  return { table: 'website', record: site };
}
