/** What the installed lines of work mean for the start page: its words, its lists and its walkthroughs. */
import type { App } from '#core/server/app.ts';
import { customTypes } from '#book/records/server/door.ts';
import { packs as registry } from '#packs/registry/server/door.ts';
import type { Pack } from '#packs/registry/shared/pack.ts';
import type { BasicsTile, HowTo, PackStart, StartPack } from '../shared/home.ts';
import { homesForSale } from './door.ts';

export const PACK_ORDER: readonly string[] = [
  'real_estate',
  'property_management',
  'sales',
  'recruiting',
  'insurance',
  'lending',
  'agency',
  'contracting',
  'marketing',
  'content_creators',
  'club',
];

/** The packs all of whose record types are here, in the order of this page. */
export function installedPacks(reg: Iterable<string>, packs: ReadonlyMap<string, Pick<Pack, 'types'>>): string[] {
  const known = new Set(reg);
  return PACK_ORDER.filter((id) => {
    const types = packs.get(id)?.types ?? [];
    return types.length > 0 && types.every(({ type }) => known.has(type));
  });
}

const [day, find, company, update]: BasicsTile[] = [
  { k: 'today', icon: 'calendar', title: 'Your day', sub: 'Meetings, tasks and emails going out', ask: 'what’s my day look like' },
  { k: 'find', icon: 'search', title: 'Find someone', sub: 'A contact and their summary', focus: 'bring up ' },
  { k: 'company', icon: 'building', title: 'Open an account', sub: 'Who is there and where it stands', focus: 'bring up company ' },
  { k: 'update', icon: 'pencil', title: 'Update a record', sub: 'Change a stage, an amount, a phone number', focus: 'update ' },
] as const satisfies BasicsTile[];
const deals = { icon: 'dollar', title: 'Open deals', sub: 'Every open deal and what it adds up to', ask: 'open deals' };

const howTo = (id: string, icon: string, title: string, sub: string): HowTo => ({ id, icon, title, sub });
const forAll: readonly HowTo[] = [
  howTo('connect_mail', 'mail', 'Connect your mail', 'Read, file and send from here'),
  howTo('rules', 'zap', 'Engagement rules that fit you', 'What happens when somebody opens, clicks or answers'),
  howTo('targets', 'target', 'Set your targets', 'Your quota, and what you earn on it'),
  howTo('backup', 'archive', 'Back up your data', 'A copy on a schedule, and one now'),
  howTo('automations', 'sparkle', 'Set up an automation', 'Something that is done without you'),
  howTo('make_list', 'addlist', 'Create a list', 'People or companies that belong together'),
  howTo('meeting_prep', 'calendarday', 'Meeting prep', 'What to know before you go in'),
  howTo('after_meeting', 'send', 'After the meeting', 'Thank-you with next steps, tasks, the deal'),
  howTo('close_week', 'check', 'Close the week', 'What was done, what moves and what goes'),
];
const forSellers: readonly HowTo[] = [
  howTo('find_execs', 'useradd', 'Find new executives', 'Who else decides at your accounts'),
  howTo('target_list', 'building', 'Build a target list', 'New companies that fit you, with their people'),
  howTo('competitors', 'swords', 'Build your competitive info', 'Whom you meet in deals, and how you win'),
  howTo('prospect_zone', 'link', 'New prospect zone', 'One page for the deal: plan, people, pricing, docs'),
  howTo('sequence', 'steps', 'Start a sequence', 'Follow-up that goes out on its own'),
];
const forEvents: readonly HowTo[] = [
  howTo('event', 'calendar', 'Set up an event', 'The page, the questions, the team and the invitations'),
  howTo('after_event', 'reply', 'After the event', 'Those who came, those who didn’t, and what follows'),
];

/** The last one waits for a name. */
const baseSamples = ['My day', 'open deals over 50k', 'bring up '];
const mostLists = 4;

interface Given {
  reg: ReadonlySet<string>;
  /** The pack that was picked at the first start. */
  chosen: string;
  listings: boolean;
  packs: ReadonlyMap<string, Pack>;
}

/** The pack picked at the first start leads; the others add their lists, nouns and walkthroughs to it. */
export function startPack({ reg, chosen, listings, packs }: Given): StartPack {
  const installed = installedPacks(reg, packs).toSorted((a, b) => Number(b === chosen) - Number(a === chosen));
  const all = installed.map((id): PackStart => packs.get(id)?.start ?? {});
  const [lead = {}] = all;
  const asked = new Map((all.length ? all : [lead]).flatMap(({ lists = [deals] }) => lists.map((one) => [one.ask, one])));
  const lists = [...asked.values()].slice(0, mostLists);
  const events = reg.has('marketing_event') || reg.has('event');
  const own = new Map((all.length ? all : [lead]).flatMap(({ howto = forSellers }) => howto.map((one) => [one.id, one])));
  return {
    basics: [
      day!,
      { ...find!, ...lead.find },
      { ...company!, ...lead.company },
      update!,
      ...lists.map((one, at) => ({ ...one, k: at ? `list${at + 1}` : 'list' })),
    ],
    howto: [...forAll, ...own.values(), ...(events ? forEvents : [])],
    subtitle: lead.subtitle ?? 'A name, an account, or what you want done.',
    samples: lead.samples ?? baseSamples,
    chips: [
      { key: 'today', label: 'My day' },
      { key: 'tomorrow', label: 'Tomorrow' },
      { key: 'find', label: find!.title },
      ...(listings
        ? [
            { key: 'listings', label: 'Listings' },
            { key: 'matches', label: 'Matches' },
          ]
        : []),
    ],
    hints: Object.assign({}, ...all.map(({ hints }) => hints).reverse()),
    re: listings || installed.includes('real_estate'),
    events,
  };
}

/** Whether this install has homes that somebody sells. */
export function hasListings(app: App): boolean {
  return app.use(homesForSale).types().length > 0;
}

export function packOf(app: App): StartPack {
  const known = app.use(registry);
  // One renewed from the website may say nothing of this page.
  const packs = new Map(
    [...known.VERTICAL_PACKS].map(([id, pack]) => [id, { ...pack, ...known.getPack(id), start: known.getPack(id)?.start ?? pack.start! }]),
  );
  return startPack({
    reg: new Set(app.use(customTypes).all().keys()),
    chosen: app.loadConfig().setupPackChosen ?? '',
    listings: hasListings(app),
    packs,
  });
}
