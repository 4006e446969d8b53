/** The mail that no account has, one card a company: filed once for all, and the next one files itself. */
import { ask } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { atWork } from '#core/page/at-work.ts';
import { button, empty, logoTile, tryAgain, waitingRows } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { unmatchedKey } from '../../shared/bucket.ts';
import { fileMessages } from '../../shared/routes.ts';
import { type CompanyGroup, mailToFile, type SenderGroup, type ToFile } from '../../shared/to-file.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { when } from '../conversation/waiting.ts';
import { _inboxFitHeight, byId, closeReader } from '../lists/frame.ts';
import { _modeAcctCsv } from '../mailboxes/sides.ts';
import { inbox } from '../state.ts';

const pageKey = 'zovira_tofile_page';
const root = document.documentElement;
/** The page shows while the mail without an account is chosen; `reading` is the id of the email that is open below its head. */
const state = { page: kept(pageKey) === '1', reading: '' };

let _zvInbAToFileData: ToFile | undefined;
let failure = '';
let loads = 0;
/** How many companies, and how many people, are drawn; the rest comes when it is asked for. */
const step = 60;
let shown = step;

export const toFileShows = (): boolean => state.page && inbox._inboxBox === 'business' && inbox._inboxSel === unmatchedKey;

/** Opening To file turns its page on; opening the same mail as a bucket, or going elsewhere, turns it off. */
export function setToFile(isOn: boolean): void {
  if (state.page !== isOn) keep(pageKey, isOn ? '1' : '0');
  Object.assign(state, { page: isOn, reading: '' });
}

/** The latest mail of some of the people who write from a company's domain. */
export function latestFrom(domain: string): string[] {
  const senders = _zvInbAToFileData?.companies.find(({ dom }) => dom === domain)?.senders ?? [];
  return senders.slice(0, 5).map(({ latest }) => latest.id);
}

function section(title: string, cards: Html[]): Html | false {
  return cards.length > 0 && html`<h3 class="zvF-sec">${title}</h3><div class="zvF-grid">${cards}</div>`;
}

function deleteButton(ids: readonly string[]): Html {
  const [these, them] = ids.length === 1 ? ['this email', 'this email'] : ['these emails', `these ${ids.length} emails`];
  const more = { class: 'btn small danger zvF-b zvTF-del', title: `Do not file them: delete ${them}. Undo is offered.` };
  return button({ label: `Delete ${these}`, small: true, press: call('_zvToFileDelete', ids.join(','), element), more });
}

const chooseButton = (ids: readonly string[]): Html =>
  button({
    label: 'Choose…',
    small: true,
    press: call('_zvInbAChoose', ids.join(','), event),
    more: { class: 'btn small zvF-b', title: 'File these under an account you pick' },
  });

function senderLine({ addr, name, ids, latest }: SenderGroup, address = ''): Html {
  const own = { type: 'button', title: 'Read it', onclick: call('_zvInbAToFileOpen', latest.id) };
  return html`<button${attributes(own)}><b class="cut">${name || addr}${ids.length > 1 && ` (${ids.length})`}</b><span class="cut grow">${address && `${address} · `}${latest.subject || '(no subject)'}</span><span class="num">${when(latest.at)}</span></button>`;
}

function companyCard({ dom, title, senders, count, latest, sg }: CompanyGroup): Html {
  const ids = senders.flatMap((sender) => sender.ids);
  const emails = counted(count, 'email');
  const remember = {
    type: 'checkbox',
    class: 'chk zvF-remc',
    checked: true,
    title: `File every later email from ${dom} the same way, by itself`,
  };
  return html`<article class="zvF-card zvC-card" data-addr="${senders[0]!.addr}" data-dom="${dom}">
    <header>${logoTile({ name: title })}<span class="two"><span class="cut">${title}</span><span class="cut">${dom}</span></span>
      <span class="zvF-tm">${emails}<br />${senders.length > 1 && html`${counted(senders.length, 'person', 'people')}<br />`}${when(latest)}</span></header>
    ${sg && html`<p class="zvF-sg">Looks like <b class="zvF-co">${sg.name}</b> · <span class="zvF-why">${sg.why}</span></p>`}
    <div class="zvF-act">
      ${sg && button({ label: `File under ${sg.name}`, kind: 'line', small: true, press: call('_zvInbAFile', ids.join(','), sg.id, sg.name, element) })}
      ${button({ label: 'New account', small: true, kind: sg ? undefined : 'line', press: call('_zvToFileNew', dom), more: { title: `Make an account for ${dom}` } })}
      ${chooseButton(ids)}
    </div>
    <div class="zvF-act"><label class="zvF-rem"><input${attributes(remember)} /> Remember</label><span class="grow"></span>${deleteButton(ids)}</div>
    <details><summary>See the ${emails}</summary>${senders.map((sender) => senderLine(sender))}</details>
  </article>`;
}

const personalHint = 'A personal address: file it by hand, or link the person to an account.';

function personRow(sender: SenderGroup): Html {
  const { addr, ids } = sender;
  return html`<div class="zvC-p zvF-card" data-addr="${addr}">${senderLine(sender, addr)}<span class="zvF-act">${chooseButton(ids)}${deleteButton(ids)}</span></div>`;
}

/** What is not drawn yet, and the way there. */
const moreOf = (all: readonly unknown[], one: string, many: string): Html | false =>
  all.length > shown &&
  empty({
    text: counted(all.length - shown, `more ${one}`, `more ${many}`),
    action: button({ label: 'Show more', small: true, press: call('_zvToFileMore') }),
  });

/** The cards of all that waits: companies that look like an account, new ones, and people. */
function _zvToFileByCompany(): Html {
  if (failure)
    return empty({ text: `Could not load the mail to file. ${failure}`, action: tryAgain(call('_zvInbAToFileReload')), alert: true });
  if (!_zvInbAToFileData) return waitingRows({ rows: 6 });
  const { companies, people } = _zvInbAToFileData;
  if (!companies.length && !people.length) return empty({ text: 'Nothing waiting. Every email has an account.' });
  const inView = companies.slice(0, shown);
  return html`${section('File into an account you have', inView.filter(({ sg }) => sg).map(companyCard))}
    ${section('New companies — create an account, or choose one', inView.filter(({ sg }) => !sg).map(companyCard))}
    ${moreOf(companies, 'company', 'companies')}
    ${people.length > 0 && html`<h3 class="zvF-sec">Personal addresses — people, not companies</h3><p class="zvF-sub">${personalHint}</p>${people.slice(0, shown).map(personRow)}${moreOf(people, 'person', 'people')}`}`;
}

function headHtml(): Html {
  const { companies = [], people = [] } = _zvInbAToFileData ?? {};
  const counts = [
    companies.length > 0 && counted(companies.length, 'company', 'companies'),
    people.length > 0 && counted(people.length, 'person', 'people'),
  ];
  const back = { class: 'btn small zvTF-back', title: 'The list of mail to file' };
  return html`<header class="zvF-h"><h2 class="zvF-t">To file</h2><span class="zvF-n num">${counts.filter(Boolean).join(' · ')}</span>
    <span class="zvF-sub grow">Mail zovira could not match. Pick an account for each company once; with Remember on, its next email files itself.</span>
    ${state.reading && button({ label: '← Back to To file', small: true, press: call('_zvToFileBack'), more: back })}</header>`;
}

/** The page's head, and the list unless one of its emails is open below. */
function panelHtml(): Html {
  return html`${headHtml()}${!state.reading && html`<div class="zvF-list">${_zvToFileByCompany()}</div>`}`;
}

/** What the user did on the list, for when they are back from one of its emails: the cards that are unfolded, and those not to be remembered. */
let left = { unfolded: new Set<string | undefined>(), plain: new Set<string | undefined>(), scrolled: 0 };

function noteList(place: HTMLElement): void {
  const list = place.querySelector('.zvF-list');
  if (!list) return;
  const cardsWith = (part: string): Set<string | undefined> =>
    new Set([...list.querySelectorAll<HTMLElement>(`.zvF-card:has(${part})`)].map(({ dataset }) => dataset['dom']));
  left = { unfolded: cardsWith('details[open]'), plain: cardsWith('.zvF-remc:not(:checked)'), scrolled: list.scrollTop };
}

/** Draws the page where it shows. What was unfolded stays so. */
export function drawToFile(): void {
  const isOn = toFileShows();
  const place = byId('zvToFile');
  // Before anything changes the layout, which would lose the list's place.
  if (place && isOn) noteList(place);
  root.classList.toggle('zvTF-page', isOn);
  root.classList.toggle('zvTF-read', isOn && state.reading !== '');
  if (!place) return;
  place.hidden = !isOn;
  if (!isOn) return;
  place.innerHTML = panelHtml().text;
  for (const card of place.querySelectorAll<HTMLElement>('.zvF-card')) {
    if (left.unfolded.has(card.dataset['dom'])) card.querySelector('details')?.setAttribute('open', '');
    if (left.plain.has(card.dataset['dom'])) card.querySelector<HTMLInputElement>('.zvF-remc')!.checked = false;
  }
  place.querySelector('.zvF-list')?.scrollTo(0, left.scrolled);
}

const waits = ({ companies, people }: ToFile, id: string): boolean =>
  [...companies.flatMap(({ senders }) => senders), ...people].some(({ ids }) => ids.includes(id));

/** Reads what waits, and draws it. */
export async function loadToFile(): Promise<void> {
  const load = ++loads;
  drawToFile();
  const answer = await ask(mailToFile, { acct: _modeAcctCsv() });
  if (load !== loads) return;
  failure = answer.ok ? '' : answer.error;
  if (answer.ok) _zvInbAToFileData = answer;
  // The email that was read has been filed, deleted or put away.
  if (answer.ok && !inbox._inboxOpenMsgId && !waits(answer, state.reading)) state.reading = '';
  drawToFile();
}

/** Takes what was just filed off the page at once, then reads it again. */
export async function _zvInbAToFileReload(domain = '', address = ''): Promise<void> {
  if (_zvInbAToFileData && (domain || address)) {
    const isLeft = ({ addr }: SenderGroup): boolean => addr !== address.toLowerCase();
    const companies = _zvInbAToFileData.companies.flatMap((company) => {
      const senders = company.senders.filter(isLeft);
      return company.dom === domain.toLowerCase() || !senders.length ? [] : [{ ...company, senders }];
    });
    _zvInbAToFileData = { ..._zvInbAToFileData, companies, people: _zvInbAToFileData.people.filter(isLeft) };
  }
  if (toFileShows()) await loadToFile();
}

export async function _zvInbAFile(idsCsv: string, companyId: string, name: string, pressed: HTMLButtonElement): Promise<void> {
  const ids = idsCsv.split(',').filter(Boolean);
  const card = pressed.closest<HTMLElement>('.zvF-card');
  const learnDomain = card?.querySelector<HTMLInputElement>('.zvF-remc')?.checked === true;
  const rest = atWork(pressed, 'Filing…');
  const answer = await ask(fileMessages, { messageIds: ids, companyId, learnDomain });
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not file', msg: answer.error });
  const { updated, alsoFiled, learned } = answer;
  const more = alsoFiled ? `${alsoFiled} more from the same company were waiting. ` : '';
  const title = `Filed ${counted((updated || ids.length) + alsoFiled, 'email')} under ${name}`;
  showToast({ kind: 'success', title, msg: more + (learnDomain && learned ? 'Their next email files itself.' : '') });
  await _zvInbAToFileReload(card?.dataset['dom'] ?? domainOf(card?.dataset['addr'] ?? ''), card?.dataset['addr']);
  await on.loadInboxPage();
}

/** Files the mail under any account; what the card's Remember says holds there too. */
export function _zvInbAChoose(idsCsv: string, press: MouseEvent): void {
  const card = (press.target as Element).closest<HTMLElement>('.zvF-card');
  const remembers = card?.querySelector<HTMLInputElement>('.zvF-remc')?.checked;
  on._inboxFileIds(press, idsCsv.split(','), remembers, [card?.dataset['addr'] ?? '']);
}

export async function _zvToFileDelete(idsCsv: string, pressed: HTMLButtonElement): Promise<number> {
  const ids = idsCsv.split(',').filter(Boolean);
  if (!ids.length) return 0;
  const rest = atWork(pressed, 'Deleting…');
  const count = await on._inboxDeleteIds(ids, `Deleted ${counted(ids.length, 'email')}, not filed`);
  rest();
  if (count) await on._inboxDeleteRefresh();
  return count;
}

/** Opens one of the emails below the page's head. */
export async function _zvInbAToFileOpen(id: string): Promise<void> {
  state.reading = id;
  drawToFile();
  await on._inboxOpenMsg(id);
  _inboxFitHeight();
}

export function _zvToFileBack(): void {
  state.reading = '';
  closeReader();
  drawToFile();
}

export function _zvToFileMore(): void {
  shown += step;
  drawToFile();
}

/** In a list that is empty: the way to those whose mail is here already. */
customElements.define(
  'mail-records',
  class extends HTMLElement {
    async connectedCallback(): Promise<void> {
      if (!['company', 'contact'].includes(this.getAttribute('type') ?? '')) return;
      const waiting = await ask(mailToFile, {});
      if (!waiting.ok || !waiting.companies.length) return;
      const label = `File the mail of ${counted(waiting.companies.length, 'company', 'companies')}`;
      this.innerHTML = button({ label, kind: 'line', press: call('_zvInbAAcct', unmatchedKey) }).text;
    }
  },
);
