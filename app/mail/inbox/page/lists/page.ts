/** The Inbox panel: what it loads, how it is drawn from that, and the ways into it. */
import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { listBuckets, readMessage } from '../../shared/routes.ts';
import { heardOnlyMarks } from '../actions/read.ts';
import { _zvCfgEnsure } from '../config.ts';
import { clearNewMail } from '../mailboxes/new-mail.ts';
import { _modeAcctCsv } from '../mailboxes/sides.ts';
import { _inboxThreadData, messagesOf, openAccount } from '../conversation/context.ts';
import { _inboxPeopleFromMsgs, _zvEnrichPeople } from '../conversation/people.ts';
import { paintSide } from '../look/sidebar.ts';
import { ensureStrip } from '../look/strip.ts';
import { inbox } from '../state.ts';
import { drawToFile, loadToFile, setToFile, toFileShows } from '../to-file/page.ts';
import { chosenBucket, drawBuckets, drawElsewhere, revealBucket } from './buckets.ts';
import { closeBucket } from './bucket-mail.ts';
import { drawFlatHead, flatList } from './flat.ts';
import { _inboxFitHeight, byId, layoutOfView, showLayout } from './frame.ts';
import { takeIdentities } from './loaded.ts';
import { drawTopBar } from './top-bar.ts';

let loads = 0;
let lastLoad: Promise<void> | undefined;
/** Why the buckets could not be read, the last time. */
let failure = '';
/** Whether the buckets in hand are people's, not companies'. */
let ofPeople = false;
/** The list that the last draw set loading. */
let listLoading: unknown;

/** What showing the panel runs. */
export async function _inboxOpenPanel(): Promise<void> {
  clearNewMail();
  await on.loadInboxPage();
}

async function load(turn: number): Promise<void> {
  await _zvCfgEnsure();
  const wantsPeople = inbox._inboxBox === 'people';
  const asked = ask(listBuckets, { acct: _modeAcctCsv(), by: wantsPeople ? 'people' : undefined });
  // The flat list needs no buckets, so it doesn't wait for them.
  const flat = layoutOfView() === 'flat' ? redraw() : undefined;
  const answer = await asked;
  if (turn !== loads) return;
  failure = answer.ok ? '' : answer.error;
  // Companies must not stand among people, where they would open as empty.
  if (!answer.ok && wantsPeople !== ofPeople) inbox._inboxBuckets = [];
  ofPeople = wantsPeople;
  if (answer.ok) {
    takeIdentities(answer);
    inbox._inboxBuckets = [...answer.buckets, ...answer.folderBuckets];
    inbox._inboxUnread = answer.unreadBuckets ?? null;
    inbox._inboxToFileN = answer.toFile;
    inbox._inboxGroups = answer.groups;
    inbox._inboxFolders = answer.folders;
    // Its group or folder was deleted in another window.
    if (inbox._inboxBox.startsWith('grp:') && !answer.groups.some(({ id }) => inbox._inboxBox === `grp:${id}`))
      inbox._inboxBox = 'business';
    if (inbox._inboxSel.startsWith('folder:') && !chosenBucket()) inbox._inboxSel = '';
  }
  if (flat) on._inboxRender();
  await (flat ?? redraw());
}

/** Somebody was put on file, here or in another window: the open conversation's people are looked up again. */
function askWhoIsWho(): void {
  inbox._zvPeopleInfoAt = {};
  void _zvEnrichPeople(Object.keys(_inboxPeopleFromMsgs(messagesOf(inbox._inboxCurThreadHash))));
}

/** Reads the buckets, groups and folders again, draws them, and reloads the list that is open. Pulls no mail. `written` are the tables of a notice. */
export async function loadInboxPage(written?: ReadonlySet<string>): Promise<void> {
  if (shownPanel() !== 'inbox' || (written && heardOnlyMarks())) return;
  inbox._zvInboxStale = false;
  if (written?.has('contact') || written?.has('lead')) askWhoIsWho();
  lastLoad = load(++loads);
  // One that a later load overtook draws nothing, and its caller waits for that one.
  for (let awaited; awaited !== lastLoad;) await (awaited = lastLoad);
}

/** Draws the inbox and loads its list, once. */
async function redraw(): Promise<void> {
  listLoading = undefined;
  on._inboxRender();
  await (listLoading ?? loadList());
}

function loadList(): unknown {
  const layout = layoutOfView();
  if (layout === 'flat') return on._inboxLoadInbox();
  if (layout === 'files') return on._inboxLoadFiles();
  if (layout === 'replies') return on._zvRLShow();
  if (toFileShows()) {
    closeBucket();
    return loadToFile();
  }
  return chosenBucket() ? on._inboxLoadThread(inbox._inboxSel) : closeBucket();
}

/** Draws the inbox from the state in hand. A list that is not on screen yet is loaded; one that is stays as it stands. */
export function _inboxRender(): void {
  const panel = byId('panel-inbox');
  if (!panel) return;
  const layout = layoutOfView();
  const isNew = showLayout(panel, layout);
  if (isNew) {
    closeBucket();
    inbox._inboxFlatMsgs = [];
  }
  document.documentElement.classList.toggle('zvRL-on', layout === 'replies');
  on._zvRL.state.on = layout === 'replies';
  drawTopBar();
  drawElsewhere();
  paintSide();
  drawWayBack();
  ensureStrip();
  if (layout === 'buckets') drawBuckets();
  else if (layout === 'flat' && !inbox._inboxSearchQ) drawFlatHead();
  if (failure) {
    rewriteInto('inbBucketHead', empty({ text: failure, action: tryAgain(call('loadInboxPage')), alert: true }));
    byId('inbBucketNone')?.replaceChildren();
  }
  drawToFile();
  const isShown = layout === 'buckets' ? inbox._inboxCurKey && inbox._inboxCurKey === inbox._inboxSel : !isNew;
  if (!isShown) listLoading = loadList();
  _inboxFitHeight();
}

function leaveSearch(): void {
  inbox._inboxSearchQ = '';
  const box = byId<HTMLInputElement>('inbSearchQ');
  if (box) box.value = '';
}

export async function _inboxSetBox(view: string): Promise<void> {
  setToFile(false);
  // Those in hand may not be those of the view that is left: it was still loading, or failed to.
  const regroups = [ofPeople, inbox._inboxBox === 'people'].some((one) => one !== (view === 'people'));
  Object.assign(inbox, { _inboxCurKey: '', _inboxBox: view, _inboxSel: '' });
  leaveSearch();
  // The rows of the other grouping stand until the new ones come, and must not be opened meanwhile.
  if (regroups) byId('inbBucketCol')?.setAttribute('inert', '');
  await (regroups ? on.loadInboxPage() : redraw());
}

/** Shows the inbox in a view, from wherever the user is; resolves once its list is drawn. */
export async function _inboxShowView(view: string, key = ''): Promise<void> {
  Object.assign(inbox, { _inboxBox: view, _inboxSel: key });
  leaveSearch();
  await (shownPanel() === 'inbox' ? on.loadInboxPage() : on.goPanel('inbox'));
}

/** Goes to the flat list and opens a message there. */
export async function _inboxShowMessage(id: string): Promise<void> {
  await _inboxShowView('inbox');
  flatList.reveal(id);
  await on._inboxOpenMsg(id);
}

/** Goes to an account's mail, in whichever view holds it. */
export async function _inboxShowBucket(key: string): Promise<void> {
  await _inboxShowView('business', key);
  const group = inbox._inboxBuckets.find((bucket) => bucket.key === key)?.group;
  if (inbox._inboxGroups.some(({ id }) => id === group)) await _inboxShowView(`grp:${group}`, key);
  revealBucket(key);
}

/** Goes to the conversation of a mail: among its account's mail, else in the flat list. */
export async function _inboxShowConversation(id: string): Promise<void> {
  const answer = await ask(readMessage, { id });
  const companyId = answer.ok && answer.message.companyId;
  if (companyId) await _inboxShowBucket(companyId);
  const thread = companyId && Object.entries(_inboxThreadData).find(([, { ids }]) => ids?.includes(id));
  await (thread ? on._inboxOpenThread(thread[0]) : _inboxShowMessage(id));
}

/** A search finds every company by its name, but only one with mail has a bucket. */
export async function _inboxSearchOpenCompany(companyId: string): Promise<void> {
  if (!companyId) return;
  await _inboxShowBucket(companyId);
  const has = (key: string): boolean => inbox._inboxBuckets.some((bucket) => bucket.key === key);
  // What could not be read says nothing about where the mail is.
  if (failure || has(companyId)) return;
  const isWaiting = has('__unmatched__');
  await _inboxShowBucket(isWaiting ? '__unmatched__' : '');
  const msg = isWaiting
    ? 'Showing Unmatched, where this mail is sitting. Assign the sender to file it here, or use ↻ Re-sort.'
    : 'No mail is filed under it yet — assign the sender to it, or use ↻ Re-sort.';
  on.showToast({ kind: 'info', title: 'Not filed to that company yet', msg });
}

/** Searches all mail for what stands in the search box; an empty box goes back to the view. */
export async function _inboxRunSearch(): Promise<void> {
  inbox._inboxSearchQ = byId<HTMLInputElement>('inbSearchQ')?.value.trim() ?? inbox._inboxSearchQ;
  await redraw();
}

async function openFiles(key: string, docId = ''): Promise<void> {
  Object.assign(inbox, { _inboxFilesOpenKey: key, _zvFilesHighlightDoc: docId });
  await (shownPanel() === 'inbox' ? on._inboxSetBox('files') : _inboxShowView('files'));
  const row = inbox._zvFilesHighlightDoc && document.querySelector(`#panel-inbox [data-doc-id="${CSS.escape(docId)}"]`);
  inbox._zvFilesHighlightDoc = '';
  if (!row) return;
  row.scrollIntoView({ block: 'center' });
  row.classList.add('inb-found');
  setTimeout(() => row.classList.remove('inb-found'), 3200);
}

export const _zvDocsOpen = (): Promise<void> => openFiles('');
/** The account whose mail the user came from; forgotten once they are elsewhere than with its files. */
let cameFrom: { key: string; name: string } | undefined;

export function _zvDocsOpenFor(companyId: string): Promise<void> {
  const name = inbox._inboxCurName.replace(/[^\p{L}\p{N}\p{P}]+$/u, '');
  cameFrom = openAccount() && byId('inbAcctHdr')?.checkVisibility() ? { key: openAccount(), name } : undefined;
  return openFiles(`c:${companyId}`);
}

function drawWayBack(): void {
  const way = byId('zvFilesBack');
  if (inbox._inboxBox !== 'files') cameFrom = undefined;
  if (!way) return;
  way.hidden = !cameFrom;
  way.textContent = `← Back to ${cameFrom?.name || 'the account'} mail`;
}

export function _zvFilesBackGo(): void {
  const key = cameFrom?.key ?? '';
  void (key ? _inboxShowBucket(key) : on._inboxSetBox('business'));
}
export const _zvDocsOpenFolder = (folderId: string, docId?: string): Promise<void> => openFiles(`f:${folderId}`, docId);
