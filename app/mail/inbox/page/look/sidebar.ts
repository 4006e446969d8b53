/** The inbox with a sidebar of its places, and the open message's account along its foot: a look that the user switches on. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { icon, iconButton, type IconKey } from '#core/page/kit.ts';
import { flaggedFolder, unmatchedKey } from '../../shared/bucket.ts';
import { chosenTab, chooseFlat, type Tab } from '../lists/flat-head.ts';
import { unreadIn } from '../lists/buckets.ts';
import { byId } from '../lists/frame.ts';
import { inbox } from '../state.ts';
import { setToFile } from '../to-file/page.ts';

const lookKey = 'zovira_inbox_look';
const root = document.documentElement;

export function _zvInbLookOn(): boolean {
  return root.dataset['zvInboxLook'] === 'a';
}

function show(isOn: boolean): void {
  if (isOn) root.dataset['zvInboxLook'] = 'a';
  else delete root.dataset['zvInboxLook'];
}
show(kept(lookKey) === 'a');

export function _zvInbLookToggle(): void {
  show(!_zvInbLookOn());
  keep(lookKey, _zvInbLookOn() ? 'a' : '');
  // Only the sidebar leads to the replies, and away from them.
  if (!_zvInbLookOn() && inbox._inboxBox === 'replies') return void on._inboxSetBox('inbox');
  on._inboxRender();
  if (inbox._inboxCurKey) on._inboxWorkColFill(inbox._inboxCurKey);
  if (inbox._inboxOpenMsgObj) void on._inboxBubbleRepaint();
}

type Flat = 'inbox' | 'flagged' | 'drafts' | 'sent';
type View = 'files' | 'companies' | 'contacts' | 'folders';
const flatPlaces: Record<Flat, { tab: Tab; folder: string }> = {
  inbox: { tab: 'received', folder: '' },
  flagged: { tab: 'all', folder: flaggedFolder },
  drafts: { tab: 'drafts', folder: '' },
  sent: { tab: 'sent', folder: '' },
};
const views: Record<View, string> = { files: 'files', companies: 'business', contacts: 'people', folders: 'folders' };

/** The place on screen, as the sidebar names it; a group's is its view. Empty for any other. */
export function currentPlace(): string {
  const { _inboxBox: view, _inboxSel: bucket } = inbox;
  if (view === 'inbox') {
    if (on._inboxFolderSel() === flaggedFolder) return 'flagged';
    return chosenTab() === 'drafts' || chosenTab() === 'sent' ? chosenTab() : 'inbox';
  }
  if (view === 'business') return bucket === unmatchedKey ? 'tofile' : 'companies';
  if (view.startsWith('grp:') || view === 'replies') return view;
  return Object.keys(views).find((key) => views[key as View] === view) ?? '';
}

/** Goes to a place of the sidebar. */
export async function _zvInbAGo(place: Flat | View): Promise<void> {
  if (place in views) return on._inboxSetBox(views[place as View]);
  chooseFlat(flatPlaces[place as Flat]);
  // A search shows in the same list, and ends here.
  if (inbox._inboxBox !== 'inbox' || inbox._inboxSearchQ || !byId('inboxFlat')) return on._inboxSetBox('inbox');
  await on._inboxLoadInbox();
  paintSide();
}

/** Opens an account's mail; `__unmatched__` opens what waits to be filed. */
export async function _zvInbAAcct(key: string): Promise<void> {
  setToFile(key === unmatchedKey);
  await on._inboxShowView('business', key);
}

function row(key: string, glyph: IconKey, label: string, count: number | null, press: Call, more = ''): Html {
  const isOn = key === currentPlace();
  const own = {
    class: ['zvA-row nav', more, isOn && 'on'].filter(Boolean).join(' '),
    title: more ? 'Replies waiting on you' : label,
    // Where only the icon shows, the count alone would name it.
    'aria-label': count ? `${label}, ${count}` : label,
    'aria-current': isOn ? 'page' : undefined,
    onclick: press,
  };
  return html`<button type="button"${attributes(own)}><span class="zvA-ic">${icon(glyph)}</span><span class="zvA-lbl cut">${label}</span>${Boolean(count) && html`<span class="zvA-n num">${count}</span>`}</button>`;
}

const section = (rows: unknown): Html => html`<div class="zvA-sec">${rows}</div>`;

function sidebarHtml(): Html {
  const { _inboxGroups: groups, _inboxDraftsN: drafts } = inbox;
  return html`${section([
    row('inbox', 'inbox', 'Inbox', unreadIn('inbox'), call('_zvInbAGo', 'inbox')),
    row('replies', 'reply', 'Replies', on._zvRL.state.total, call('_zvRepliesOpen'), 'zvRL-row'),
    row('flagged', 'flag', 'Flagged', 0, call('_zvInbAGo', 'flagged')),
    row('drafts', 'pencil', 'Drafts', drafts, call('_zvInbAGo', 'drafts')),
    row('sent', 'send', 'Sent', 0, call('_zvInbAGo', 'sent')),
  ])}
  ${section([
    row('tofile', 'archive', 'To file', inbox._inboxToFileN, call('_zvInbAAcct', unmatchedKey)),
    row('companies', 'building', 'Companies', 0, call('_zvInbAGo', 'companies')),
    row('contacts', 'users', 'Contacts', 0, call('_zvInbAGo', 'contacts')),
    row('folders', 'folder', 'Folders', unreadIn('folders'), call('_zvInbAGo', 'folders')),
    row('files', 'paperclip', 'Files', 0, call('_zvInbAGo', 'files')),
  ])}
  ${section([
    groups.map(({ id, name }) => row(`grp:${id}`, 'layers', name, unreadIn(`grp:${id}`), call('_inboxSetBox', `grp:${id}`))),
    iconButton({ label: 'New group', icon: 'plus', small: true, press: call('_inboxGroupNew', event) }),
  ])}`;
}

export function paintSide(): void {
  const side = byId('zvInbSide');
  if (!side) return;
  side.hidden = !_zvInbLookOn();
  if (side.hidden) return;
  const isNarrow = inbox._inboxBox !== 'inbox';
  side.classList.toggle('zvA-compact', isNarrow);
  byId('inboxMount')?.classList.toggle('zvA-narrow', isNarrow);
  rewriteInto('zvInbSide', sidebarHtml());
  on._zvRLFollow();
}
