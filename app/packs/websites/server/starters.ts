import type { Block, Starter, StarterKind, Value, Website } from '../shared/website.ts';
import { cleanSite, newId } from './site-model.ts';

type Preset = [kind: string, values?: { readonly [field: string]: Value }];
interface StarterPage {
  title: string;
  /** A `buttonLink` names a page of the site by its title. */
  blocks: Preset[];
}
interface Making extends Starter {
  /** The record type that says that this install does such work. */
  needs?: string;
  accent: string;
  pages: StarterPage[];
}

const contactPage: StarterPage = { title: 'Contact', blocks: [['contact'], ['contact_form', { style: 'soft' }]] };
const starters: readonly Making[] = [
  {
    needs: 'club_member',
    kind: 'club',
    label: 'Club or team',
    desc: 'Schedule, races, dues, photos, questions and a join form',
    accent: '#15803d',
    pages: [
      {
        title: 'Home',
        blocks: [
          ['hero', { button: 'Join the team', buttonLink: 'Join' }],
          ['club_schedule', { weeks: 2 }],
          ['news', { style: 'soft' }],
          ['gallery', { heading: 'Photos' }],
        ],
      },
      {
        title: 'Schedule',
        blocks: [
          ['club_schedule', { weeks: 6 }],
          ['club_races', { style: 'soft' }],
        ],
      },
      {
        title: 'Join',
        blocks: [
          ['club_join'],
          ['club_dues', { style: 'soft' }],
          [
            'questions',
            {
              items: [
                { q: 'Can we try a practice first?', a: 'Yes. Write to us and come along to the next one.' },
                { q: 'What does my child need?', a: 'A bike that fits, a helmet, water and closed shoes.' },
              ],
            },
          ],
        ],
      },
      { title: 'Contact', blocks: [['contact'], ['people', { heading: 'Who we are' }], ['contact_form', { style: 'soft' }]] },
    ],
  },
  {
    needs: 'on_market',
    kind: 'real_estate',
    label: 'Real estate agent',
    desc: 'Listings with their own pages, open houses, sold, home value form, contact',
    accent: '#1e3a5f',
    pages: [
      {
        title: 'Home',
        blocks: [
          ['hero', { button: 'See the homes', buttonLink: 'Homes' }],
          ['listings', { count: 6 }],
          ['open_houses', { style: 'soft' }],
          ['about', { heading: 'About me' }],
        ],
      },
      {
        title: 'Homes',
        blocks: [
          ['listings', { which: 'all', count: 60 }],
          ['sold_homes', { style: 'soft' }],
        ],
      },
      { title: 'Home value', blocks: [['home_value']] },
      contactPage,
    ],
  },
  {
    needs: 'content_piece',
    kind: 'creator',
    label: 'Creator',
    desc: 'Latest content, your audience and a brand inquiry form',
    accent: '#be185d',
    pages: [
      {
        title: 'Home',
        blocks: [
          ['hero', { button: 'Work with me', buttonLink: 'Brands' }],
          ['latest_content'],
          ['about', { heading: 'About me', style: 'soft' }],
        ],
      },
      { title: 'Brands', blocks: [['audience'], ['brand_inquiry', { style: 'soft' }]] },
    ],
  },
  {
    kind: 'simple',
    label: 'Simple site',
    desc: 'Home, about, events and a contact form',
    accent: '#2563eb',
    pages: [
      { title: 'Home', blocks: [['hero', { button: 'Write to us', buttonLink: 'Contact' }], ['events'], ['news', { style: 'soft' }]] },
      { title: 'About', blocks: [['about']] },
      { title: 'Events', blocks: [['events', { count: 20 }]] },
      contactPage,
    ],
  },
];

/** The starter sites that fit the install, by the record types that it has. */
export const starterKinds = (types: readonly string[]): Starter[] =>
  starters.filter(({ needs }) => !needs || types.includes(needs)).map(({ kind, label, desc }) => ({ kind, label, desc }));

/** A new site, ready to store; the simple one for a kind that isn't there. */
export function starterSite(kind: StarterKind, name: string): Website {
  const { accent, pages } = starters.find((starter) => starter.kind === kind) ?? starters.at(-1)!;
  const ids = new Map(pages.map(({ title }) => [title, newId('p')]));
  const block = ([kind, { buttonLink, ...values } = {}]: Preset): Block => {
    return { ...values, ...(buttonLink && { buttonLink: `page:${ids.get(String(buttonLink))}` }), id: newId('b'), kind };
  };
  return cleanSite({
    name,
    theme: { accent },
    pages: pages.map(({ title, blocks }) => ({ id: ids.get(title), title, nav: true, blocks: blocks.map(block) })),
  });
}
