import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { chooseFiles } from '#core/page/choose-files.ts';
import { html } from '#core/page/html.ts';
import { stayWithMoved } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { offerBack } from '#core/page/way-back.ts';
import { searched } from '#core/shared/searched.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import {
  createWebsite,
  deleteWebsite,
  publishWebsite,
  saveHostingKey,
  testHosting,
  turnFormsOn,
  websiteList,
} from '../../shared/website-routes.ts';
import type { Item, StarterKind, Value } from '../../shared/website.ts';
import { linkTyped, profileTyped } from '../../shared/link.ts';
import { drawLeft, render } from './draw.ts';
import { previewAddress, reloadFrame, showBlock, sizeFrame } from './frame.ts';
import { openSite } from './load.ts';
import { leftOut, timeOf } from './publish-tab.ts';
import { refreshChanges, saveNow, touch } from './saving.ts';
import { byId, findBlock, freshId, kindOf, listOf, pageNow, S, setPath, valueAt, type Builder, type Tab } from './state.ts';

const trouble = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

/** After an edit that changes which controls there are. */
function redrawn(): void {
  touch();
  drawLeft();
}

/** Moves an entry by one place; 0 takes it out. Tells whether anything changed. */
function move<Entry extends { id: string }>(list: Entry[], id: string, by: -1 | 0 | 1): boolean {
  const at = list.findIndex((entry) => entry.id === id);
  if (at < 0 || (by && !list[at + by])) return false;
  const [entry] = list.splice(at, 1);
  if (by) list.splice(at + by, 0, entry!);
  return true;
}

export async function _wsCreate(pressed: HTMLButtonElement): Promise<void> {
  const kind = (document.querySelector<HTMLInputElement>('input[name=wsStarter]:checked')?.value ?? 'simple') as StarterKind;
  const done = atWork(pressed, 'Making…');
  const answer = await ask(createWebsite, { kind, name: byId<HTMLInputElement>('wsNewName')?.value ?? '' });
  if (!answer.ok) {
    done();
    return trouble('Website', answer.error);
  }
  takeNew(answer);
  const listed = await ask(websiteList, {});
  if (listed.ok) S.sites = listed.sites;
  render();
}

/** Opens a site that has just been made. */
export function takeNew({ site, status }: Pick<Required<Builder>, 'site' | 'status'>): void {
  Object.assign(S, { site, status, tab: 'pages', pageId: site.pages[0]?.id ?? '', open: '', postId: '', dirty: false });
}

export async function _wsAnother(): Promise<void> {
  if (!(await safe())) return;
  Object.assign(S, { before: S.site?.id, site: undefined });
  render();
}

/** Whether every edit is stored; says why when one can't be. */
async function safe(): Promise<boolean> {
  if (!S.dirty && !S.saving) return true;
  const failed = await saveNow().then(
    () => undefined,
    (error: Error) => error,
  );
  if (failed) trouble('Save', failed.message);
  return !failed;
}

export async function _wsSite(id: string): Promise<void> {
  if (await safe()) await openSite(id, true).catch((error: Error) => trouble('Website', error.message));
  else render();
}

export async function _wsDelete(): Promise<void> {
  const { site } = S;
  if (!site) return;
  const question = `Delete ${site.name || 'this site'}? Its pages, posts and photos go. What is online stays there until you delete it in Firebase.`;
  if (!(await agree(question, 'Delete'))) return;
  const answer = await ask(deleteWebsite, { id: site.id });
  if (!answer.ok) return trouble('The site was not deleted', answer.error);
  clearTimeout(S.saveT);
  S.sites = S.sites.filter(({ id }) => id !== site.id);
  Object.assign(S, { site: undefined, dirty: false });
  if (S.sites[0]) await openSite(S.sites[0].id).catch((error: Error) => trouble('Website', error.message));
  else render();
}

export function _wsTab(tab: Tab): void {
  S.tab = tab;
  render();
}

export function _wsView(view: Builder['view']): void {
  S.view = view;
  render();
  sizeFrame();
}

/** Shows another page or post in the preview, from its top. */
function showInFrame(): void {
  drawLeft();
  const frame = byId<HTMLIFrameElement>('wsFrame');
  if (frame) frame.src = previewAddress();
}

export function _wsPage(id: string): void {
  Object.assign(S, { pageId: id, open: '', adding: false });
  showInFrame();
}

export function _wsOpen(id: string): void {
  S.open = id;
  drawLeft();
  if (id) showBlock(id);
}

/** One value of the working copy, by its path. */
export function _wsSet(path: string, value: Value): void {
  setPath(path, value);
  touch();
}

export function _wsAddress(path: string, typed: string): void {
  const [, network] = /^site\|social\.(\w+)$/.exec(path) ?? [];
  _wsSet(path, network ? profileTyped(network, typed) : linkTyped(typed));
}

/** What leads nowhere is kept by no save, so whoever typed it hears so. */
export function _wsAddressTyped(path: string, typed: string): void {
  const leads = path.startsWith('site|') ? /^https?:/i : /^(?:https?:|mailto:|tel:|\/)/i;
  if (typed.trim() && !leads.test(String(valueAt(path) ?? '')))
    showToast({ kind: 'warning', title: 'This leads nowhere', msg: `“${typed.trim()}” is no address. One looks like example.com.` });
}

/** A link to a page of the site, or an address that is yet to be typed. */
export function _wsLink(path: string, value: string): void {
  setPath(path, value);
  redrawn();
}
export function _wsDrop(path: string): void {
  setPath(path, '');
  redrawn();
}

export function _wsAdding(isOpen: boolean): void {
  S.adding = isOpen;
  drawLeft();
  const kinds = byId('wsLeft')?.querySelector('.ws-add');
  kinds?.scrollIntoView({ block: 'nearest' });
  kinds?.querySelector<HTMLElement>('.two')?.focus({ preventScroll: true });
}

export function _wsAdd(kind: string): void {
  const entry = kindOf(kind);
  const page = pageNow();
  if (!entry || !page) return;
  const block = { ...structuredClone(entry.defaults), id: freshId('b'), kind };
  page.blocks.push(block);
  Object.assign(S, { open: block.id, adding: false });
  redrawn();
  const added = byId('wsLeft')?.querySelector('.ws-block.open');
  added?.scrollIntoView({ block: 'nearest' });
  // It is written next.
  added?.querySelector<HTMLElement>('.ws-fields :is(input, textarea, select, button)')?.focus({ preventScroll: true });
  showBlock(block.id);
}

export function _wsMoveBlock(id: string, by: -1 | 0 | 1): void {
  const page = pageNow();
  if (!page) return;
  const at = page.blocks.findIndex((block) => block.id === id);
  const block = page.blocks[at];
  if (!block || !move(page.blocks, id, by)) return;
  redrawn();
  if (by) return stayWithMoved('wsBlocks', at + by, by);
  const what = kindOf(block.kind)?.label ?? 'The block';
  const list = (): typeof page.blocks | undefined => S.site?.pages.find((one) => one.id === page.id)?.blocks;
  offerBack(`${what} deleted`, { list, at, entry: block, redrawn });
}

/** The last place is -1, which takes the entry out. */
export function _wsMoveItem(blockId: string, key: string, from: number, to: number): void {
  const block = findBlock(blockId);
  if (!block) return;
  const items = listOf(block, key);
  const [item] = items.splice(from, 1);
  if (item && to >= 0) items.splice(to, 0, item);
  redrawn();
  if (to >= 0) stayWithMoved(`${blockId}-${key}`, to, to < from ? -1 : 1);
  const isFilled = item && Object.values(item).some((value) => typeof value === 'string' && value.trim());
  const list = (): Item[] | undefined => {
    const now = findBlock(blockId);
    return now && listOf(now, key);
  };
  const what = kindOf(block.kind)?.fields.find((field) => field.key === key)?.label ?? 'Entry';
  if (isFilled && to < 0) offerBack(`${what} ${from + 1} deleted`, { list, at: from, entry: item, redrawn });
}

export function _wsAddItem(blockId: string, key: string): void {
  const block = findBlock(blockId);
  if (!block) return;
  // An entry in which nothing was typed isn't kept by the next save.
  listOf(block, key).push({});
  drawLeft();
}

export function _wsNewPage(title: string): void {
  S.newPage = title;
}

/** An address in the letters that everybody can type: `Über uns` is `uber-uns`. */
const slugOf = (text: string): string =>
  searched(text)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

export function _wsAddPage(sent?: Event): void {
  sent?.preventDefault();
  const typed = byId<HTMLInputElement>('wsNewPage');
  const title = typed?.value.trim() ?? '';
  if (!S.site) return;
  if (!title) return typed?.focus();
  const block = { id: freshId('b'), kind: 'text', heading: title, body: '' };
  const page = { id: freshId('pg'), slug: slugOf(title), title, nav: true, description: '', blocks: [block] };
  S.site.pages.push(page);
  Object.assign(S, { pageId: page.id, open: block.id, newPage: '' });
  // The preview has the page only once it is saved.
  redrawn();
}

export function _wsPageSet(key: 'title' | 'slug' | 'description' | 'nav', value: string): void {
  const page = pageNow();
  if (!page) return;
  if (key === 'nav') page.nav = value === 'yes';
  else page[key] = key === 'slug' ? slugOf(value) : value;
  touch();
}

export async function _wsMovePage(id: string, by: -1 | 0 | 1): Promise<void> {
  const page = pageNow();
  if (!S.site || !page) return;
  const isLedTo = S.site.pages.some((one) => one !== page && one.blocks.some((block) => Object.values(block).includes(`page:${id}`)));
  const question = `Delete the page ${page.title || 'Untitled'}? What stands on it goes${isLedTo ? ', and so do the buttons that lead to it' : ''}.`;
  if (by === 0 && !(await agree(question, 'Delete'))) return;
  if (!move(S.site.pages, id, by)) return;
  if (by === 0) S.pageId = S.site.pages[0]?.id ?? '';
  redrawn();
  const at = S.site.pages.findIndex((one) => one.id === id);
  if (by) stayWithMoved('wsPages', at, by);
}

export function _wsPost(id: string): void {
  S.postId = id;
  showInFrame();
}

export function _wsAddPost(): void {
  const id = freshId('post');
  S.site?.posts.push({ id, slug: '', title: '', date: _zvTodayLocal(), image: '', summary: '', body: '', published: false });
  S.postId = id;
  redrawn();
}

export function _wsPublished(id: string, value: string): void {
  setPath(`post|${id}|published`, value === 'yes');
  redrawn();
}

export async function _wsDropPost(id: string): Promise<void> {
  const post = S.site?.posts.find((one) => one.id === id);
  if (!post || !S.site || !(await agree(`Delete the post ${post.title || 'Untitled'}?`, 'Delete'))) return;
  // By its id: another window may have saved the site meanwhile.
  S.site.posts = S.site.posts.filter((one) => one.id !== id);
  redrawn();
}

export async function _wsKeyFile(): Promise<void> {
  const [file] = await chooseFiles('.json,application/json');
  if (!file) return;
  const answer = await ask(saveHostingKey, { json: await file.text() });
  if (!answer.ok) return trouble('Firebase key', answer.error);
  const { site, status } = S;
  if (!site || !status) return;
  const { clientEmail = '', projectId = '' } = answer;
  status.firebase = { hasKey: true, clientEmail, projectId };
  if (!site.publish.firebaseSite && projectId) {
    site.publish.firebaseSite = projectId;
    touch();
  }
  showToast({ kind: 'success', title: 'Key saved', msg: clientEmail });
  render();
}

export async function _wsKeyClear(): Promise<void> {
  if (!(await agree('Remove the key? Nothing can be published until you choose one again.', 'Remove'))) return;
  const answer = await ask(saveHostingKey, { clear: true });
  if (!answer.ok) return trouble('Firebase key', answer.error);
  if (S.status) S.status.firebase = { hasKey: false };
  drawLeft();
}

export async function _wsFormsOn(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Turning forms on…');
  const answer = await ask(turnFormsOn, {});
  done();
  if (!answer.ok) return trouble('Forms', answer.error);
  if (S.status) S.status.forms.on = true;
  drawLeft();
  reloadFrame();
  // A site that is online has them with its next publish.
  refreshChanges();
}

export async function _wsTest(pressed: HTMLButtonElement): Promise<void> {
  const { site } = S;
  const out = byId('wsTestOut');
  if (!site || !out) return;
  pressed.disabled = true;
  out.textContent = 'Checking…';
  const answer = await ask(testHosting, { siteId: site.id, firebaseSite: byId<HTMLInputElement>('wsFbSite')?.value.trim() ?? '' });
  pressed.disabled = false;
  const last = answer.ok && answer.lastRelease?.at;
  out.innerHTML = (
    answer.ok
      ? html`<span class="ws-current">Connected. ${answer.url} · ${last ? `last published ${timeOf(last)}` : 'nothing published there yet'}</span>`
      : html`<span class="ws-failed">${answer.error}</span>`
  ).text;
}

export async function _wsPublish(pressed?: HTMLButtonElement): Promise<void> {
  const { site } = S;
  if (!site) return;
  if (!S.status?.firebase.hasKey) {
    _wsTab('publish');
    showToast({ kind: 'info', title: 'One step first', msg: 'Add your Firebase key to publish. Or download the site as a .zip.' });
    return;
  }
  const done = atWork(pressed, 'Publishing…');
  const unsaved = await saveNow().then(
    () => '',
    (error: Error) => error.message,
  );
  if (unsaved) {
    done();
    return trouble('Save', unsaved);
  }
  const answer = await ask(publishWebsite, { id: site.id });
  done();
  if (answer.ok) {
    showToast({ kind: 'success', title: 'Published', msg: `${answer.live} · ${answer.uploaded} of ${answer.total} files changed` });
    const lost = leftOut(answer.missing);
    if (lost) trouble('Photos', lost);
  } else trouble('Publish', answer.error);
  if (S.site?.id === site.id) await openSite(site.id, true).catch((error: Error) => trouble('Website', error.message));
}
