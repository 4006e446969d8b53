// How a zone's sections are named, and on which tab each stands. The builder and the zone's page follow the same rules.
import { isUnwritten, type Block } from './blocks.ts';

export const kindLabels: Readonly<Record<string, string>> = {
  overview: 'Overview',
  section: 'Section',
  notes: 'Call notes',
  tasks: 'Mutual action plan',
  pricing: 'Pricing',
  links: 'Links',
  docs: 'Documents',
  video: 'Video',
  qa: 'Q&A',
  updates: 'Updates',
  schedule: 'Schedule',
  cases: 'Customer examples',
  form: 'Ask them',
  emails: 'Emails',
  component: 'From your account',
  calllog: 'Call log',
  about: 'About us',
  embed: 'Page',
  contacts: 'People',
  bz_listings: 'Listings',
  bz_fits: 'Perfect fits',
  bz_history: 'Showings',
  bz_steps: 'Buying process',
  bz_inspections: 'Inspections',
  bz_agent: 'Your agent',
};

export function titleOf({ title, kind }: Pick<Block, 'title' | 'kind'>): string {
  return title?.trim() || (Object.hasOwn(kindLabels, kind) && kindLabels[kind]) || kind;
}

/** Questions that still bear the builder's name for them would tell the reader to ask somebody. */
export function formTitleForReaders(title: string = ''): string {
  const written = title.trim();
  return written && written !== kindLabels['form'] ? written : 'Our questions';
}

/** They have their fixed places on the page. */
const notTabs = new Set(['contacts', 'tasks', 'updates']);
const sharedTab = new Set(['links', 'video', 'docs']);
export const questionsTab = 'Q&A';
export const agendaTab = 'Demo agenda';

/** The tab that a section stands on, by its name; nothing for one that is on none. */
export function tabOf(block: Pick<Block, 'title' | 'kind' | 'tab'>): string | undefined {
  const { kind, title, tab } = block;
  if (notTabs.has(kind)) return undefined;
  if (kind === 'qa') return title?.trim() || questionsTab;
  return tab?.trim() || (sharedTab.has(kind) ? 'Links & video' : titleOf(block));
}

/** The sections of a page by their tabs, from its top to its bottom; questions come after them. */
export function tabsOf(blocks: readonly Block[]): Map<string, Block[]> {
  const tabs = new Map<string, Block[]>();
  for (const block of blocks.filter((one) => one.kind !== 'qa' && one.col !== 'side' && !isUnwritten(one))) {
    const label = tabOf(block);
    if (label) tabs.set(label, [...(tabs.get(label) ?? []), block]);
  }
  return tabs;
}

/** Every tab of a page with these sections, each name once whatever its capitals. */
export function tabLabels(blocks: readonly Block[]): string[] {
  const labels = new Map<string, string>();
  for (const label of [...blocks.filter(({ hidden }) => !hidden).map(tabOf), questionsTab])
    if (label && !labels.has(label.toLowerCase())) labels.set(label.toLowerCase(), label);
  return [...labels.values()];
}
