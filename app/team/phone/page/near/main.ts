// The page that a phone on the same network opens at /m.
import './near.css';
import { html, type Html } from '#core/page/html.ts';
import { grouped } from '#core/shared/counted.ts';
import { snapshot, type Snapshot, type Target } from '../../shared/near.ts';
import { askDesk, keepSnapshot, keptDrafts, keptSnapshot, takeToken } from './desk.ts';
import { placeOf, renewed } from './record.ts';
import { ago, mostRows, searchIn, type Row } from './search.ts';

const view = document.getElementById('view')!;
const list = document.createElement('div');
list.innerHTML =
  '<input type="search" placeholder="Search people and accounts" aria-label="Search" autocapitalize="off" autocorrect="off" /><div></div>';
const field = list.querySelector('input')!;

let book: { taken: Snapshot; isLive: boolean; search(typed: string): Row[] } | undefined;

function rowOf({ type, id, title, line }: Row): Html {
  return html`<button class="near-row" data-type="${type}" data-id="${id}">
    <span>${title || '(unnamed)'}<br /><small>${line}</small></span><small>${type === 'company' ? 'Account' : 'Person'}</small>
  </button>`;
}

/** Who could not save a note goes on to the next customer, and has to hear of it later. */
function unsaved({ companies, contacts }: Snapshot): Html | '' {
  const rows = keptDrafts().map(({ type, id, text }): Row => {
    const title = type === 'company' ? companies.find(({ i }) => i === id)?.n : contacts.find(({ i }) => i === id)?.n;
    return { type, id, title: title ?? '', line: text };
  });
  return rows.length ? html`<h2>Not saved yet</h2>${rows.map(rowOf)}` : '';
}

function drawRows(): void {
  if (!book) return;
  const { taken, isLive, search } = book;
  const rows = search(field.value);
  const matches = `${rows.length}${rows.length === mostRows ? '+ matches' : rows.length === 1 ? ' match' : ' matches'}`;
  const source = isLive ? 'live from your Mac' : `cached copy, last synced ${ago(taken.at)}`;
  // Whoever comes back from a note still has their search above the list; while they type, it is about somebody else.
  const isTyping = field.value.trim() && document.activeElement === field;
  list.lastElementChild!.innerHTML = html`${!isTyping && unsaved(taken)}
    <h2>${field.value.trim() ? matches : 'Accounts'}</h2>
    ${rows.length ? rows.map(rowOf) : html`<p>Nothing matches “${field.value}”.</p>`}
    <p class="near-quiet">${grouped(taken.companies.length)} accounts · ${grouped(taken.contacts.length)} people · ${source}</p>`.text;
}

history.scrollRestoration = 'manual';
let listTop = 0;
const laidAsideMs = 10 * 60_000;

/**
 * Shows what the phone's own history names, a record or else the list: so its way back leads from a record to the list, and a
 * page that the phone had to load anew opens where it was.
 */
function showPlace(): void {
  const record = history.state as Target | null;
  view.replaceChildren(record ? placeOf(record, () => void refresh()) : list);
  scrollTo(0, record || keptDrafts().length ? 0 : listTop);
  if (record) return;
  drawRows();
  if (book && !book.isLive) void refresh();
}

/** A fresh list leaves an open record, and a note that is being typed there, alone. */
function take(taken: Snapshot, isLive: boolean): void {
  if (!book) showPlace();
  book = { taken, isLive, search: searchIn(taken) };
  document.getElementById('link')?.classList.toggle('near-live', isLive);
  drawRows();
}

function showUnpaired(failure?: string): void {
  view.innerHTML = html`<h2>Not paired</h2>
    <p class="${failure ? 'near-bad' : 'near-quiet'}">${failure ?? 'This phone has no pairing token for this Mac.'}</p>
    <p>On the Mac: <b>Settings → System → Phone &amp; LAN sync</b>, then <b>Pair a phone</b> and scan the code.</p>
    <p class="near-quiet">The code works only on this wifi, and only until it expires.</p>`.text;
}

async function refresh(): Promise<void> {
  try {
    const { at, companies, contacts } = await askDesk(snapshot, {});
    await keepSnapshot({ at, companies, contacts });
    take({ at, companies, contacts }, true);
  } catch (error) {
    if (book) take(book.taken, false);
    else showUnpaired((error as Error).message);
  }
}

async function start(): Promise<void> {
  if (!takeToken()) return showUnpaired();
  const kept = await keptSnapshot();
  if (kept) take(kept, false);
  await refresh();
  // Under the address without its token, and as it is by now: the next start opens with this, on the network or off it.
  if (book?.isLive) await fetch(location.href, { cache: 'reload' }).catch(() => {});
}

field.addEventListener('input', drawRows);
view.addEventListener('click', ({ target }) => {
  const pressed = (target as Element).closest<HTMLElement>('[data-id], [data-back]');
  const { type, id } = pressed?.dataset ?? {};
  if (!pressed) return;
  if (!id) return history.back();
  listTop = scrollY;
  history.pushState({ type, id }, '');
  showPlace();
});
addEventListener('popstate', () => book && showPlace());
/** A phone that was laid aside shows what was written since, where the user was reading. */
async function renewRecord(): Promise<void> {
  const [shown, record] = [view.firstElementChild, history.state as Target | null];
  const place = shown && record && (await renewed(shown, record));
  if (!place || view.firstElementChild !== shown) return;
  const top = scrollY;
  view.replaceChildren(place);
  scrollTo(0, top);
}

// On a home screen the page stays open for days.
let leftAt = 0;
document.addEventListener('visibilitychange', () => {
  if (document.hidden) leftAt = Date.now();
  else if (book) {
    void refresh();
    if (Date.now() - leftAt > laidAsideMs) void renewRecord();
  }
});
void start();
