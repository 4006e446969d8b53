/** The list of buckets: one row for each company, person or folder that has mail. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import {
  avatar,
  button,
  chip,
  empty,
  icon,
  iconButton,
  type IconKey,
  logoTile,
  openList,
  type Rows,
  type RowsView,
} from '#core/page/kit.ts';
import { grouped } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { type InboxBucket, isAccountKey, unmatchedKey } from '../../shared/bucket.ts';
import type { UnreadBucket } from '../../shared/routes.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxFavs, _inboxStarredNames } from '../actions/favourites.ts';
import { _inboxHasAccount, hiddenMailbox } from '../mailboxes/sides.ts';
import { inbox } from '../state.ts';
import { setToFile } from '../to-file/page.ts';
import { byId } from './frame.ts';
import { _inboxFmtDT } from './loaded.ts';

export type BucketTab = 'received' | 'sent' | 'all';
const tabKey = 'zovira_inbox_buckettab';
const fitsTab: Record<BucketTab, (bucket: InboxBucket) => boolean> = {
  received: ({ inCount }) => inCount > 0,
  sent: ({ inCount, outCount }) => !inCount && outCount > 0,
  all: () => true,
};

function chosenTab(): BucketTab {
  const tab = kept(tabKey);
  return tab === 'sent' || tab === 'all' ? tab : 'received';
}

export function _inboxSetBucketTab(tab: BucketTab): void {
  keep(tabKey, tab);
  drawBuckets();
}

export function _inboxBucketTabsHtml(buckets: readonly InboxBucket[], tab: string): Html {
  const one = (key: BucketTab, label: string): Html =>
    chip({ label: `${label} (${grouped(buckets.filter(fitsTab[key]).length)})`, on: key === tab, press: call('_inboxSetBucketTab', key) });
  return html`${one('received', '↓ Received')}${one('sent', '↑ Sent')}${one('all', 'All')}`;
}

const isFolder = ({ key }: InboxBucket): boolean => key.startsWith('folder:');
const groupInView = (): string => (inbox._inboxBox.startsWith('grp:') ? inbox._inboxBox.slice('grp:'.length) : '');

/** A company of a group stands in that group's view instead of among the companies. */
function bucketsOfView(): InboxBucket[] {
  const { _inboxBox: view, _inboxBuckets: all } = inbox;
  if (view === 'folders') return all.filter(isFolder);
  const groups = new Set(view === 'people' ? [] : inbox._inboxGroups.map(({ id }) => id));
  const wanted = groupInView();
  return all.filter((bucket) => !isFolder(bucket) && (groups.has(bucket.group ?? '') ? bucket.group : '') === wanted);
}

/** The unread mail of the Inbox view, of all folders, or of a group. */
export function unreadIn(view: string): number {
  const belongs = ({ key, group }: UnreadBucket): boolean =>
    view.startsWith('grp:') ? view === `grp:${group}` : key.startsWith('folder:') === (view === 'folders');
  return (inbox._inboxUnread ?? inbox._inboxBuckets).filter(belongs).reduce((sum, { unread }) => sum + unread, 0);
}

export function chosenBucket(): InboxBucket | undefined {
  return inbox._inboxBuckets.find(({ key }) => key === inbox._inboxSel);
}

/** The mail domain of an account's bucket: one that was seen on its mail, else its site's. */
export function domainOfBucket(key: string): string {
  const seen = Object.keys(inbox._inboxDomainCompanyId).find((domain) => inbox._inboxDomainCompanyId[domain] === key);
  return seen ?? ownDomain(inbox._inboxBuckets.find((bucket) => bucket.key === key)?.url);
}

function nameOf({ key, name }: InboxBucket): string {
  const labels = Object.entries(inbox._zvCfgCache?.domainLabels ?? {});
  return labels.find(([domain]) => inbox._inboxDomainCompanyId[domain] === key)?.[1] ?? name;
}

const specialIcons: Record<string, IconKey> = { __unmatched__: 'help', __bulk__: 'newspaper', __leads__: 'leads' };

function portraitOf(bucket: InboxBucket): Html {
  const { key, name, companyId, hasLogo } = bucket;
  const special = isFolder(bucket) ? 'folder' : specialIcons[key];
  if (special) return html`<span class="logo" style="--z:28" aria-hidden="true">${icon(special)}</span>`;
  if (inbox._inboxBox === 'people' || bucket.leadId) return avatar({ name });
  return logoTile({ name, picture: hasLogo ? request(companyLogo, { id: companyId }).path : undefined });
}

function actionsOf(bucket: InboxBucket, isFavourite: boolean): Html {
  const { key, name, companyId } = bucket;
  const one = (label: string, key: IconKey, press: ReturnType<typeof call>): Html =>
    iconButton({ label, icon: key, small: true, press, more: { tabindex: -1 } });
  if (isFolder(bucket)) {
    const id = key.slice('folder:'.length);
    return html`${one('Rename folder', 'pencil', call('_inboxFolderRename', event, id, name))}${one('Delete folder', 'trash', call('_inboxFolderDelete', id))}`;
  }
  const isCompany = inbox._inboxBox !== 'people' && isAccountKey(companyId);
  // A label for everybody at a free provider would name none of them.
  const hasName = isCompany || (inbox._inboxBox === 'people' && !(key.startsWith('em:') && isFreeMail(domainOf(key))));
  return html`${hasName && one('Rename', 'pencil', call('_inboxRenameBucket', key, nameOf(bucket)))}
    ${isCompany && one('Group', 'folder', call('_inboxGroupPick', event, companyId))}
    ${one(isFavourite ? 'Remove from favorites' : 'Add to favorites', 'star', call('_inboxToggleFav', key, event, isCompany ? name : ''))}`;
}

let isFavourite: (bucket: InboxBucket) => boolean = () => false;

const fileMe = (): Html =>
  html`<button type="button" class="text-link" title="File this mail, a company at a time" onclick="${call('_zvInbAAcct', unmatchedKey)}">file me</button>`;

function bucketRow(bucket: InboxBucket): Html {
  const { key, unread, lastAt, preview, total } = bucket;
  const starred = isFavourite(bucket);
  const classes = ['li bk', unread > 0 && 'new', key === inbox._inboxSel && 'on'].filter(Boolean).join(' ');
  return html`<div${attributes({ class: classes, 'data-bucket': key, title: nameOf(bucket) })}>
    ${portraitOf(bucket)}
    <span class="two">
      <span><span class="cut">${nameOf(bucket)}</span><span class="num">${_inboxFmtDT(lastAt)}</span></span>
      <span><span class="cut grow">${preview || (total ? '' : 'Empty')}</span>${key === unmatchedKey && inbox._inboxToFileN > 0 && fileMe()}${unread > 0 && html`<b class="num inb-unread" title="${unread} unread">${unread}<span class="unseen"> unread</span></b>`}${starred && html`<span class="inb-star" title="Favourite">${icon('star', 'xs')}</span>`}</span>
    </span>
    <span class="inb-acts">${actionsOf(bucket, starred)}</span>
  </div>`;
}

const slimHead = (): Html => iconButton({ label: 'Show the names', icon: 'panelright', press: call('_zvBucketSlimToggle') });

function headHtml(buckets: readonly InboxBucket[]): Html {
  if (inbox._inboxBox === 'folders') {
    return html`<b class="grow strong">Folders</b>${button({ label: 'New folder', icon: 'plus', small: true, press: call('_inboxFolderNew', event) })}`;
  }
  const group = groupInView();
  const shrink = { label: 'Shrink to logos', icon: 'panelleft', press: call('_zvBucketSlimToggle') } as const;
  return html`${_inboxBucketTabsHtml(buckets, chosenTab())}<span class="grow"></span>
    ${group && iconButton({ label: 'Rename group', icon: 'pencil', small: true, press: call('_inboxGroupRename', event, group) })}
    ${group && iconButton({ label: 'Delete group', icon: 'trash', small: true, press: call('_inboxGroupDelete', group) })}
    ${chosenBucket() && iconButton(shrink)}`;
}

/** Says where the mail of the connected mailbox shows, while this side has none of it. Beside a few imported mails it would seem that nothing new comes. */
export function drawElsewhere(): void {
  const hidden = hiddenMailbox();
  const [kind, mode] = on._zvUiMode() === 'life' ? ['work', 'Work'] : ['personal', 'Life'];
  const notice =
    hidden &&
    empty({
      text: `The mail of ${hidden} counts as ${kind} and shows under ${mode}.`,
      action: button({ label: 'Show it here too', kind: 'primary', small: true, press: call('_modeAcctSet', hidden, 'both') }),
    });
  rewriteInto('inbElsewhere', html`${notice}`);
}

/** An inbox without a mailbox leads to where one is connected. */
export function noMail(text: string): Html {
  if (_inboxHasAccount() || inbox._inboxBuckets.some(({ total }) => total)) return empty({ text });
  const press = call('_handleCmdNavigation', { page: 'config', tab: 'integrations' });
  return empty({ text: 'No mailbox is connected yet.', action: button({ label: 'Connect one', kind: 'primary', small: true, press }) });
}

function nothingHtml(): Html {
  if (inbox._inboxBox === 'folders') return empty({ text: 'No folder yet.' });
  return noMail(groupInView() ? 'Assign companies with the folder button on any company row.' : 'No mail here.');
}

const slimKey = 'zovira_inb_bucket_slim';

/** While an account's mail is open the others shrink to their logos, unless the user wants their names. */
const plan = (openKey: string, stored: string | null): boolean => openKey !== '' && stored !== '0';
/** Folders have no logos to be told by. An account that was merged, deleted or left on the other side is not open. */
const isSlim = (): boolean => plan(inbox._inboxBox === 'folders' ? '' : (chosenBucket()?.key ?? ''), kept(slimKey));

export function _zvBucketSlimToggle(): void {
  keep(slimKey, isSlim() ? '0' : '1');
  drawBuckets();
}

/** Draws the list for the account that is open. */
function dress(): void {
  byId('inbBucketCol')?.closest('.inb-list')?.classList.toggle('by-logos', isSlim());
}
export const _zvBucketSlim: { plan: typeof plan; dress: typeof dress } = { plan, dress };

let shown: { place: HTMLElement; view: RowsView<InboxBucket>; rows: InboxBucket[]; of: string } | undefined;

export function drawBuckets(): void {
  const place = byId('inbBucketCol');
  if (!place) return;
  place.inert = false;
  const [keys, names] = [new Set(_inboxFavs()), _inboxStarredNames()];
  isFavourite = ({ key, name }) => keys.has(key) || Object.hasOwn(names, name.toLowerCase());
  const ofView = bucketsOfView();
  const fitting = inbox._inboxBox === 'folders' ? ofView : ofView.filter((one) => fitsTab[chosenTab()](one) || one.key === inbox._inboxSel);
  const all = [...fitting.filter(isFavourite), ...fitting.filter((bucket) => !isFavourite(bucket))];
  const rows: Rows<InboxBucket> = { count: all.length, at: (index) => all[index], key: ({ key }) => key };
  rewriteInto('inbBucketHead', isSlim() ? slimHead() : headHtml(ofView));
  dress();
  const of = inbox._inboxBox;
  if (shown?.place === place) {
    if (shown.of !== of) place.scrollTop = 0;
    Object.assign(shown, { rows: all, of }).view.show(rows);
  } else {
    const open = ({ key }: InboxBucket): unknown => _inboxOpen(key);
    const view = openList(place, { label: 'Buckets', rows, write: bucketRow, open, empty: html`<div id="inbBucketNone"></div>` });
    shown = { place, view, rows: all, of };
  }
  rewriteInto('inbBucketNone', all.length ? html`` : nothingHtml());
}

export function _inboxOpen(key: string): void {
  setToFile(false);
  inbox._inboxSel = key;
  on._inboxRender();
}

export function revealBucket(key: string): void {
  const at = shown?.rows.findIndex((bucket) => bucket.key === key) ?? -1;
  if (at >= 0) shown?.view.goTo(at);
}

/** Shows a bucket's unread count on its row; none shows as no badge. */
export function _inboxRailBadge(key: string, count: number): void {
  const bucket = inbox._inboxBuckets.find((one) => one.key === key);
  if (bucket) bucket.unread = count;
  shown?.view.redraw();
}
