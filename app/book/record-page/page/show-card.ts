import { on } from '#core/page/handlers.ts';
import { _roomSwitchTab } from './draw/group-card.ts';
import { _edShowPage } from './draw/pages.ts';
import { titleOf } from './layout/labels.ts';

/** Brings a card of the open record into view: on its page, in its tab of a combined card, and unfolded. */
export function showCard(type: string): HTMLElement | undefined {
  const root = on._entityDetailState?.mountEl ?? document;
  const name = CSS.escape(type);
  const tab = root.querySelector<HTMLElement>(`.card [role=tabpanel][data-tab="${name}"]`);
  const card = root.querySelector<HTMLElement>(`.card[data-edkey="${name}"]`) ?? tab?.closest<HTMLElement>('.card');
  if (!card) return undefined;
  const page = card.closest<HTMLElement>('.ed-page');
  if (page?.hidden) _edShowPage(page.dataset['page'] ?? '');
  if (tab && card.contains(tab)) _roomSwitchTab(card, tab.dataset['group'] ?? '', type);
  if (card.dataset['folded'] === '1') card.querySelector<HTMLElement>('.fold')?.click();
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
  // Its head, since a long card would be taller than the window.
  (card.querySelector('header') ?? card).scrollIntoView({ block: 'center', behavior: still ? 'auto' : 'smooth' });
  return card;
}

const cards = {
  notes: 'notes',
  history: 'email_history',
  opp: 'opportunities',
  opps: 'opportunities',
  email: 'outreach',
  enroll: 'outreach',
  docs: 'documents',
} as const;

function showOrTell(type: string): void {
  if (showCard(type)) return;
  const label = titleOf({ type });
  on.showToast({ kind: 'info', title: `Add the ${label} card`, msg: `Customize layout, then switch on ${label}.` });
}

/** Shows what the open company has of one kind; `oneoff` writes to its people, `room` is its zone. */
export function switchCompanyTab(tab: 'notes' | 'history' | 'opps' | 'enroll' | 'oneoff' | 'docs' | 'room'): void {
  if (tab === 'oneoff') return on._companyContactsEngage('email');
  if (tab !== 'room') return showOrTell(cards[tab]);
  const zone = on._entityDetailState?.mountEl?.querySelector<HTMLElement>('.ed-page-tab[data-page^=__zone_]');
  if (zone) _edShowPage(zone.dataset['page'] ?? '');
  else on.showToast({ kind: 'info', title: 'This company has no zone yet' });
}

/** Shows what the open contact has of one kind; `email` enrols them, `oneoff` writes to them. */
export function switchDetailPanel(tab: 'notes' | 'history' | 'email' | 'oneoff' | 'opp' | 'docs'): void {
  const email = String(on._entityDetailState?.record['email'] ?? '');
  if (tab === 'oneoff') on._openEntityEngageModal('email', email ? [email] : []);
  else showOrTell(cards[tab]);
}
