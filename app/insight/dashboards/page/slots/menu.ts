import { on } from '#core/page/handlers.ts';
import { isIcon, openMenu, type MenuEntry } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { slotPlaces, slotStats, type SlotWidget } from '../../shared/slots.ts';
import { absent, fillSlot, noteSeeded } from './map.ts';

/** Something that the home page can show; features add theirs through `_dashCatalogExtra`. */
export interface CatalogEntry {
  label: string;
  sub?: string;
  icon?: string;
  /** `pages` for what only opens a page. */
  group?: string;
  /** How it lands in a slot; without one it isn't offered there. */
  slot?: { kind: string; type?: string; query?: string; panel?: string; lbl?: string; icon?: string; center?: boolean };
  /** How it lands in a side panel. */
  panel?: { kind: string; nav?: string; label?: string; icon?: string };
}

const widget = (label: string, sub: string, icon: string, type: string, kind = 'type'): CatalogEntry => ({
  label,
  sub,
  icon,
  slot: { kind, type },
});

const widgets: readonly CatalogEntry[] = [
  widget('Morning brief', 'What today holds, in counts', 'sun', 'brief'),
  widget('Replies to answer', 'How many wait, and what they want', 'reply', 'reply_triage'),
  widget('Waiting to be read', 'Where your new mail lies', 'inbox', 'inbox_unread'),
  widget('Latest mail', 'Who wrote last', 'mail', 'latest_emails'),
  widget('Mail today', 'In and out since midnight', 'send', 'inboxed_today'),
  widget('People to write to', 'From the brief', 'users', 'suggestions'),
  widget('Forecast', 'Open deals, weighted by their stage', 'dollar', 'forecast'),
  widget('Recently viewed', 'Back to where you were', 'clock', 'recently_viewed'),
  widget('Bills', 'What is due this week', 'dollar', 'bills'),
  widget('Site visits', 'Who comes to your website', 'globe', 'site_visits'),
  widget('Mortgage rates', 'National averages, each week', 'home', 'mortgage_rates'),
  widget('Clock', 'Time and day', 'clock', 'clock'),
  widget('Quote', 'A new one each day', 'quote', 'daily_quote'),
  widget('Note', 'A few lines of your own', 'note', 'note', 'edit'),
  widget('Figure from the web', 'One value of a JSON address', 'hash', 'url_metric', 'edit'),
  { label: 'Feed', sub: 'Headlines of a site', icon: 'news', slot: { kind: 'feed' } },
  { label: 'Pasted HTML', sub: 'Runs in a locked sandbox', icon: 'code', slot: { kind: 'html' } },
  { label: 'Web page', sub: 'Shown in a frame', icon: 'globe', slot: { kind: 'iframe' } },
];
const figures = Object.entries(slotStats).map(([query, lbl]): CatalogEntry => ({
  label: lbl,
  icon: 'hash',
  slot: { kind: 'stat', query, lbl },
}));
const pages = ['inbox', 'activities', 'companies', 'allcontacts', 'pipeline', 'sequences', 'documents', 'summary-pages', 'geomap'];

/** What the home page can show: the app's own entries, then those of its features. */
export function _zvWidgetCatalog(): CatalogEntry[] {
  const links = on._navAvailableTargets().flatMap(({ id, label, icon }): CatalogEntry[] =>
    pages.includes(id)
      ? [
          {
            label,
            sub: 'Opens the page',
            icon,
            group: 'pages',
            slot: { kind: 'link', panel: id, center: true },
            panel: { kind: 'navbtn', nav: id, label, icon },
          },
        ]
      : [],
  );
  const extra = (window as { _dashCatalogExtra?(): CatalogEntry[] })._dashCatalogExtra?.() ?? [];
  return [...widgets.filter(({ slot }) => !absent.includes(slot?.type ?? '')), ...figures, ...links, ...extra];
}

const menuId = '_dashSlotPicker';

export function _dashSlotPickerClose(): void {
  const open = document.getElementById(menuId);
  if (open?.matches(':popover-open')) open.hidePopover();
}

/** Offers what a slot can hold. */
export function _dashSlotClick(index: number, control?: Element): void {
  _dashSlotPickerClose();
  const place = control ?? document.getElementById(`dashSlot${index}`) ?? { clientX: 120, clientY: 120 };
  const entries: MenuEntry[] = [];
  let group = '';
  const isPage = (entry: CatalogEntry): number => Number(entry.group === 'pages');
  for (const entry of _zvWidgetCatalog().toSorted((a, b) => isPage(a) - isPage(b))) {
    if (!entry.slot) continue;
    const heading = entry.group === 'pages' ? 'Pages' : 'Widgets';
    if (heading !== group) entries.push({ heading });
    group = heading;
    const { label, sub, icon = '' } = entry;
    const run = (): unknown => _zvWidgetAddToSlot(index, entry);
    entries.push({ label, ...(sub && { detail: sub }), icon: isIcon(icon) ? icon : 'grid', run });
  }
  entries.push({ label: 'Ask AI to fill…', detail: 'Describe any widget', icon: 'message', run: () => _dashSlotAskAI(index) });
  const menu = openMenu(place, entries, 'Fill this slot');
  menu.id = menuId;
}

async function asked(question: string, rows?: number): Promise<string | null> {
  const typed = await _zvAskP(question, '', rows ? { textarea: true, rows } : {});
  return rows || typed === null ? typed : typed.trim() || null;
}

/** The widget that an entry of the catalogue makes; nothing when the user changed their mind. */
async function widgetOf({ label, icon, slot }: CatalogEntry): Promise<SlotWidget | undefined> {
  const { kind, type = '', query, panel, lbl, center } = slot ?? { kind: '' };
  if (kind === 'stat') return { type: 'stat_tile', query, label: lbl ?? label };
  if (kind === 'type' || kind === 'edit') return { type };
  if (kind === 'link') {
    const look = center && { textAlign: 'center', verticalAlign: 'middle' };
    return { type: 'link', label: lbl || label, clickPanel: panel ?? null, icon: slot?.icon || icon || '', ...look };
  }
  if (kind === 'feed') {
    const feedUrl = await asked('Feed URL (https://…/feed.rss)');
    return feedUrl ? { type: 'feed', feedUrl, label: 'Feed' } : undefined;
  }
  if (kind === 'html') {
    const htmlContent = await asked('Paste HTML to embed (runs in a locked sandbox)', 7);
    return htmlContent === null ? undefined : { type: 'html', htmlContent };
  }
  const iframeUrl = kind === 'iframe' && (await asked('https:// URL to embed'));
  return iframeUrl ? { type: 'iframe', iframeUrl } : undefined;
}

/** Puts an entry of the catalogue into a slot, in place of what it held. */
export async function _zvWidgetAddToSlot(index: number, entry: CatalogEntry): Promise<void> {
  _dashSlotPickerClose();
  const made = await widgetOf(entry);
  if (!made) return;
  if (made.type === 'brief') noteSeeded();
  if ((await fillSlot(index, made)) && entry.slot?.kind === 'edit') on._dashSlotEdit(index);
}

/** Begins a request to the chat that names the slot; the user says what it should hold. */
export function _dashSlotAskAI(index: number): void {
  _dashSlotPickerClose();
  on._zvDockShow('chat');
  const input = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (!input) return;
  input.value = `Fill slot ${index} (${slotPlaces[index] ?? `slot ${index}`}) with `;
  input.dispatchEvent(new Event('input', { bubbles: true }));
  input.focus();
  input.setSelectionRange(input.value.length, input.value.length);
}
