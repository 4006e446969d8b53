/** Leads to one card of the open record, whichever of its pages it stands on. */
import { partOf } from '#core/page/card-refresh.ts';
import { gliding } from '#core/page/gliding.ts';
import { on } from '#core/page/handlers.ts';
import { titleOf } from '../layout/labels.ts';
import { openRecord } from '../page-state.ts';

/** Brings the card of a section into view, unfolded, and gives it; where the page has none, says how to get it, and what for. */
export function showSection(section: string, why = ''): HTMLElement | undefined {
  const { mountEl } = openRecord() ?? {};
  const part = partOf(mountEl ?? document, section);
  const card = part?.closest<HTMLElement>('.card');
  if (!part || !card) {
    const title = titleOf({ type: section });
    const msg = `${['Customize layout, then switch on', title, why].filter(Boolean).join(' ')}.`;
    on.showToast({ kind: 'info', title: `Add the ${title} card`, msg });
    return undefined;
  }
  const page = card.closest<HTMLElement>('.ed-page');
  if (page?.hidden) on._edShowPage(page.dataset['page'] ?? '');
  if (part !== card) on._roomSwitchTab(card, part.dataset['group'] ?? '', section);
  const fold = card.querySelector<HTMLElement>('.fold[aria-expanded=false]');
  if (fold) on._cdcFoldToggle(fold);
  // Its head, since a long card is taller than the window.
  const behavior = gliding();
  card.querySelector('header')?.scrollIntoView({ block: 'center', behavior });
  return card;
}

/** The account's zone, or the way to launch one. */
function showZone(): void {
  const { id, mountEl } = on._entityDetailState ?? {};
  const tab = mountEl?.querySelector<HTMLElement>('.ed-page-tab[data-page^="__zone_"]');
  if (tab) tab.click();
  else void on._zvZoneLaunch(id);
}

const ofCompany = { notes: 'notes', history: 'email_history', opps: 'opportunities', enroll: 'outreach', docs: 'documents' } as const;
const ofContact = { notes: 'notes', history: 'email_history', opp: 'opportunities', email: 'outreach', docs: 'documents' } as const;

/** Shows one side of the open account. Its one-off mails are written in a dialog, for those who are ticked or for everybody. */
export function switchCompanyTab(tab: keyof typeof ofCompany | 'oneoff' | 'room'): void {
  if (tab === 'oneoff') void on._oneoffOpen();
  else if (tab === 'room') showZone();
  else showSection(ofCompany[tab]);
}

/** The same for the open person. */
export function switchDetailPanel(tab: keyof typeof ofContact | 'oneoff'): void {
  if (tab === 'oneoff') void on._oneoffOpen();
  else showSection(ofContact[tab]);
}

/** The notes of the open deal, or what was done on it. */
export function switchOppTab(tab: 'notes' | 'activity'): void {
  showSection(tab === 'notes' ? 'notes' : 'opp_activity');
}
