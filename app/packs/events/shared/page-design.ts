// The public registration page as an event keeps it, and as the page draws it.

import { spelled } from '#core/shared/spelled.ts';

export interface AgendaRow {
  time: string;
  item: string;
  who: string;
}
export interface Speaker {
  name: string;
  title: string;
  company: string;
  linkedin: string;
  /** An address, or the picture itself as a data address. */
  photo: string;
  blurb: string;
}

/** What each kind of block holds of its own. Those without anything are filled from the event. */
export interface BlockContents {
  when: object;
  countdown: object;
  text: { text: string; useDescription: boolean };
  agenda: { rows: AgendaRow[] };
  speakers: { people: Speaker[] };
  partners: object;
  hosts: object;
  faq: { items: { q: string; a: string }[] };
  gallery: { images: string[] };
  video: { url: string };
  map: object;
  button: { label: string; url: string };
  closing: { text: string };
}
/** So many pictures a gallery holds. */
export const mostPictures = 12;
/** So many partners an event's page names. */
export const mostPartners = 6;

/** So many letters of each text go out with a page; the builder takes no more. */
export const longest = {
  title: 120,
  text: 6000,
  closing: 600,
  time: 40,
  item: 200,
  who: 120,
  name: 120,
  company: 120,
  blurb: 600,
  q: 300,
  a: 2000,
  label: 60,
  question: 80,
} as const;

export type BlockKind = keyof BlockContents;
/** One that is off stays in the design and is not drawn. */
export type PageBlock<Kind extends BlockKind = BlockKind> = {
  [One in Kind]: { id: string; kind: One; on: boolean; title?: string } & BlockContents[One];
}[Kind];

export const blockKinds: readonly BlockKind[] = [
  'when',
  'countdown',
  'text',
  'agenda',
  'speakers',
  'partners',
  'hosts',
  'faq',
  'gallery',
  'video',
  'map',
  'button',
  'closing',
];

export const fieldTypes = ['text', 'email', 'tel', 'number', 'date', 'select', 'checkbox', 'textarea'] as const;
/** A question beside name, address and company, which every guest is asked. */
export interface FormField {
  key: string;
  label: string;
  type: (typeof fieldTypes)[number];
  required: boolean;
  /** The choices of a `select`. */
  options?: string[];
}

/** The keys of what every guest is asked, whatever the form holds. */
export const alwaysAsked: readonly string[] = ['name', 'full_name', 'email', 'email_address', 'company'];

/** Holds, among a guest's answers, whom else they signed up with their address. */
export const alsoThere = 'also_with_this_address';

/** The rule by which a question's label becomes its key. */
export function fieldKey(label: string): string {
  return spelled(label)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '');
}

/** The key under which a question goes out, and its answers come back: a long one is cut. */
export const sentKey = (key: string): string => fieldKey(key).slice(0, 40).replace(/_+$/, '');

/** The key of a new question. Two long ones may begin alike: the later one is numbered, for else only the first would go out. */
export function questionKey(label: string, before: readonly Pick<FormField, 'key'>[]): string {
  const key = fieldKey(label);
  const taken = new Set(before.map((one) => sentKey(one.key)));
  if (key.length <= 40 || !taken.has(sentKey(key))) return key;
  const numbered = before.map((_, at) => sentKey(`${key.slice(0, 36)} ${at + 2}`));
  return numbered.find((one) => !taken.has(one)) ?? key;
}

export interface Virtual {
  online: boolean;
  format: 'online' | 'hybrid' | 'in_person';
  joinUrl: string;
  /** The meeting service's name; empty without a link. */
  platform: string;
  label: string;
}

export interface PartnerLogo {
  name: string;
  logo: string;
  url: string;
}
/** The hosts of one side; `org` is the user's own organization. */
export interface HostGroup extends PartnerLogo {
  side: string;
  people: { name: string; title: string }[];
}

export interface EventBrand {
  /** `#` and six hexadecimal digits, as the accent. */
  primary: string;
  accent: string;
  font: string;
  logo: string;
  footer: string;
  kitId?: string;
  kitName?: string;
  page?: {
    /** Null for an event in person. */
    virtual: Omit<Virtual, 'online'> | null;
    orgLogo: string;
    orgName: string;
    partners: PartnerLogo[];
    /** Logos by the name of a host's company. */
    hostLogos: { [company: string]: string };
    hostGroups: HostGroup[];
  };
}

/** The event as its page shows it. */
export interface PageView {
  title: string;
  /** The day, then ` · ` and the time where there is one. */
  when: string;
  location: string;
  locationUrl: string;
  address: string;
  description: string;
  hosts: { name: string; title?: string; company?: string }[];
  contactEmail: string;
  /** In milliseconds; 0 where it is not known, and in previews. */
  startsAt: number;
  brand: EventBrand;
  /** Nobody registers: people come by, and sign in at the door. */
  walkIn?: boolean;
}

/** The page of a new event. What is off is offered in the builder, and not drawn. */
export function defaultBlocks(): PageBlock[] {
  return [
    { id: 'when', kind: 'when', on: true },
    { id: 'countdown', kind: 'countdown', on: false },
    { id: 'about', kind: 'text', on: true, title: '', text: '', useDescription: true },
    { id: 'agenda', kind: 'agenda', on: false, title: 'Agenda', rows: [] },
    { id: 'speakers', kind: 'speakers', on: false, title: 'Speakers', people: [] },
    { id: 'video', kind: 'video', on: false, title: '', url: '' },
    { id: 'gallery', kind: 'gallery', on: false, title: '', images: [] },
    { id: 'map', kind: 'map', on: true },
    { id: 'hosts', kind: 'hosts', on: true, title: 'Hosted by' },
    { id: 'faq', kind: 'faq', on: false, title: 'Good to know', items: [] },
    { id: 'button', kind: 'button', on: false, label: '', url: '' },
    { id: 'closing', kind: 'closing', on: true, title: 'You’re registered', text: 'We’ll be in touch with the details.' },
  ];
}

/** Unlike any other on its page, and short enough to be published. */
export function blockId(): string {
  return `b${crypto.randomUUID().replaceAll('-', '').slice(0, 11)}`;
}

/** These stand on every page, if only switched off. */
export const fixedBlocks: readonly BlockKind[] = ['when', 'map', 'hosts', 'closing'];

/** A design as it was stored, with an id for each block and the fixed ones in their place. */
export function normalizeBlocks(given: unknown): PageBlock[] {
  const blocks: PageBlock[] = [];
  for (const entry of Array.isArray(given) ? (given as (Partial<PageBlock> | null)[]) : []) {
    if (!entry || !blockKinds.includes(entry.kind as BlockKind)) continue;
    const isFree = entry.id && !blocks.some(({ id }) => id === entry.id);
    blocks.push({ ...entry, id: isFree ? entry.id : blockId(), on: entry.on !== false } as PageBlock);
  }
  const missing = defaultBlocks().filter(({ kind }) => fixedBlocks.includes(kind) && !blocks.some((block) => block.kind === kind));
  return [...blocks, ...missing];
}
