/** The top bar: a tab for each view, the search, and what can be done with mail in general. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { icon, iconButton, type IconKey } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { _zvCfgEnsure } from '../config.ts';
import { sayTrouble } from '../mailboxes/new-mail.ts';
import { _inboxAcctPicker } from '../mailboxes/sides.ts';
import { _zvInbLookOn } from '../look/sidebar.ts';
import { inbox } from '../state.ts';
import { unreadIn } from './buckets.ts';
import { _inboxFitHeight, byId, layoutOfView } from './frame.ts';
import { eventsTip, inviteTip, refreshTip, syncTip } from './tips.ts';

const iconsOnlyKey = 'zovira_inbox_iconsonly';
const viewIcons: Record<string, IconKey> = { inbox: 'inbox', business: 'building', people: 'users', folders: 'folder', files: 'paperclip' };

export function _inboxTabsIconsOnly(): boolean {
  return kept(iconsOnlyKey) === '1';
}

export function _inboxTabsIconsToggle(): void {
  keep(iconsOnlyKey, _inboxTabsIconsOnly() ? '' : '1');
  drawTopBar();
}

function markOf(view: string, label: string): Html {
  const name = label.trim().toLowerCase();
  const key = viewIcons[view] ?? (/^partners?$/.test(name) ? 'handshake' : /^customers?$/.test(name) ? 'tag' : undefined);
  return key ? icon(key) : html`<b>${([...name][0] ?? '?').toUpperCase()}</b>`;
}

/** Both forms stand in the page; the bar's `data-compact` decides which shows. */
export function _inboxTabBtn(view: string, label: string, count?: number | ''): Html {
  const chosen = inbox._inboxBox === view;
  const counted = count === undefined || count === '' ? '' : ` (${count})`;
  const own = {
    id: `inboxTab${capital(view).replace(/[^\p{L}\p{N}]/gu, '')}`,
    class: chosen ? 'view zvTabBtn on' : 'view zvTabBtn',
    title: label + counted,
    'aria-label': label + counted,
    'aria-selected': String(chosen),
    tabindex: chosen ? 0 : -1,
    onclick: call('_inboxSetBox', view),
  };
  return html`<button type="button" role="tab"${attributes(own)}><span class="zvTabFull">${viewIcons[view] && markOf(view, label)}<span>${label}<span data-tabcount="1">${counted}</span></span></span><span class="zvTabIcon">${markOf(view, label)}<span data-tabcount="2">${counted.trim()}</span></span></button>`;
}

function tabsHtml(): Html {
  const groups = inbox._inboxGroups;
  return html`<div class="tabs" role="tablist" aria-label="Views of the inbox">
      ${_inboxTabBtn('inbox', 'Inbox', unreadIn('inbox') || '')}${_inboxTabBtn('business', 'Companies')}
      ${_inboxTabBtn('people', 'People')}${_inboxTabBtn('folders', 'Folders', unreadIn('folders') || '')}
      ${_inboxTabBtn('files', 'Files')}${groups.length > 0 && html`<span class="vr"></span>`}
      ${groups.map(({ id, name }) => _inboxTabBtn(`grp:${id}`, name, unreadIn(`grp:${id}`) || ''))}
    </div>
    ${iconButton({ label: 'New group', icon: 'plus', small: true, press: call('_inboxGroupNew', event) })}`;
}

function action(label: string, key: IconKey, press: Call | undefined, title: string, kind = 'btn-ghost'): Html {
  const own = { class: `btn btn-sm zvAbBtn ${kind}`, title, 'aria-label': label, onclick: press };
  return html`${press && html`<button type="button"${attributes(own)}>${icon(key, 's')}<span class="zvAbLbl">${label}</span></button>`}`;
}

export function _inboxPopOutBtn(): Html {
  if (on._zvInboxFrame) return html``;
  const title = 'Open the inbox in its own window — accounts and deals you click from there open back in the main window';
  return action('Pop out', 'external', call('_zvInboxWinOpen', element), title);
}

/** Beside an account's mail, these stand in the bar over the conversation. */
const generalHtml = (): Html =>
  html`${action('Refresh', 'refresh', call('loadInboxPage'), refreshTip)}${action('Sync', 'download', call('_inboxSync'), syncTip)}
    ${action('Invite', 'calendarday', call('_zvInviteNew'), inviteTip)}${on._zvUiMode() !== 'life' && action('Events', 'calendar', call('_evtListToggle', event), eventsTip)}`;

function actionsHtml(): Html {
  const look = {
    label: 'Sidebar and account strip',
    icon: 'panelleft',
    small: true,
    on: _zvInbLookOn(),
    press: call('_zvInbLookToggle'),
  } as const;
  const iconsOnly = {
    label: 'Icons only',
    icon: 'grid',
    small: true,
    on: _inboxTabsIconsOnly(),
    press: call('_inboxTabsIconsToggle'),
  } as const;
  return html`${_inboxAcctPicker()}${_inboxPopOutBtn()}
    ${action('Compose', 'mail', call('_inboxComposeNew'), 'New blank email, in its own window', 'btn-primary')}
    ${layoutOfView() !== 'buckets' && generalHtml()}${iconButton(look)}${!_zvInbLookOn() && iconButton(iconsOnly)}`;
}

export function drawTopBar(): void {
  const bar = byId('inbTopBar');
  // The search box is made once: the user may be typing in it.
  if (bar && !bar.childElementCount) {
    const box = { value: inbox._inboxSearchQ, oninput: call('_inboxSearchTyped'), placeholder: 'Search mail', 'aria-label': 'Search mail' };
    bar.innerHTML = html`<div id="inbTabs" class="row"></div>
      <div class="row inb-search">
        <span id="inboxSyncMsg" class="cut sm" role="status"></span>
        <label data-stays>${icon('search', 's')}<input id="inbSearchQ" type="search" autocomplete="off"${attributes(box)} /></label>
      </div>
      <div id="inbActions" class="row"></div>`.text;
    void _zvCfgEnsure().then(sayTrouble);
  }
  const hadFocus = document.activeElement?.matches('.zvTabBtn');
  rewriteInto('inbTabs', tabsHtml());
  if (hadFocus) bar?.querySelector<HTMLElement>('.zvTabBtn.on')?.focus();
  rewriteInto('inbActions', actionsHtml());
  _inboxBarAutoCompact();
}

let typing: ReturnType<typeof setTimeout> | undefined;

export function _inboxSearchTyped(): void {
  clearTimeout(typing);
  typing = setTimeout(() => void on._inboxRunSearch(), 200);
}

/** Tries the full form, then the actions without their words, and only then icons throughout. */
export function _inboxBarAutoCompact(): void {
  const bar = byId('inbTopBar');
  if (!bar) return;
  const wraps = (): boolean => {
    const [first = 0, ...others] = [...bar.children]
      .filter((child) => child.checkVisibility())
      .map((child) => child.getBoundingClientRect().top);
    return others.some((top) => top > first + 6);
  };
  delete bar.dataset['compact'];
  delete bar.dataset['tight'];
  if (wraps()) bar.dataset['tight'] = '1';
  if (_inboxTabsIconsOnly() || wraps()) bar.dataset['compact'] = '1';
}

addEventListener('resize', () => {
  _inboxBarAutoCompact();
  _inboxFitHeight();
});
