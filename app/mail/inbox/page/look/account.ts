/** An open account at a glance: who is on its mail, what waits for the user, when it was heard from, and its deal. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { avatar, iconButton, openFloat } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { noAnswerMail } from '#mail/mailbox/shared/no-answer.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _msgvIsRobot, domainOf } from '../../shared/turns/names.ts';
import { messagesOf, openAccount, threadsOfAccount } from '../conversation/context.ts';
import { _zvOrgOfDomain, accountOfDomain } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs, _zvEnrichPeople, onPeopleKnown, personName, type ThreadPerson } from '../conversation/people.ts';
import { newestFirst, ours, paintWaiting, personOf, waits, when } from '../conversation/waiting.ts';
import { byId } from '../lists/frame.ts';
import { _inboxToggleSec } from '../rail/sections.ts';
import { inbox } from '../state.ts';
import { dealOf, loadDeal } from './deals.ts';
import { _zvPeopleDismissed, drawNewPeople } from './new-people.ts';
import { _zvInbLookOn, paintSide } from './sidebar.ts';

interface AccountThread {
  key: string;
  /** The newest first. */
  msgs: InboxMessage[];
  last: InboxMessage;
  lastIn: InboxMessage | undefined;
  needs: boolean;
}

/** The loaded conversations of an account. */
export function acctThreads(companyId: string): AccountThread[] {
  return threadsOfAccount(companyId).map(({ hash, thread }) => {
    const msgs = newestFirst(thread.msgs);
    return { key: hash, msgs, last: msgs[0]!, lastIn: msgs.find(({ dir }) => dir === 'in'), needs: waits(msgs) };
  });
}

const waitingThreads = (threads: readonly AccountThread[]): AccountThread[] =>
  threads.filter(({ needs }) => needs).toSorted((a, b) => a.last.at.localeCompare(b.last.at));

const isLetter = (message: InboxMessage): boolean => !noAnswerMail(message);

/** Everybody on an account's mail, those of the latest messages first. */
function peopleOf(companyId: string, isMeant: (message: InboxMessage) => boolean = () => true): ThreadPerson[] {
  const people = _inboxPeopleFromMsgs(acctThreads(companyId).flatMap(({ msgs }) => msgs.filter(isMeant)));
  return Object.values(people).toSorted((a, b) => b.last.localeCompare(a.last));
}

const hasOptedOut = (email: string): boolean => inbox._zvPeopleInfo[email]?.status?.toLowerCase() === 'opt-out';

function isNew({ email, own, inDb }: ThreadPerson): boolean {
  const isKnown = inDb || Boolean(inbox._zvPeopleInfo[email]?.contactId);
  return !own && !ours(email) && !isKnown && !_msgvIsRobot(email) && !_zvPeopleDismissed[email] && !hasOptedOut(email);
}

/** The accounts whose people were looked up in the book. */
const lookedUp = new Set<string>();

/**
 * The people outside the user's organization who are no contact yet; nobody before the book was asked. Who only sends
 * newsletters is nobody to add.
 */
export const _zvInbANewPeople = (companyId: string): ThreadPerson[] =>
  lookedUp.has(companyId) ? peopleOf(companyId, isLetter).filter(isNew) : [];

interface Tile {
  label: string;
  value: Html | string;
  line: string;
  tone?: 'hot' | 'on' | false;
  press?: Call | false;
}

function tileHtml({ label, value, line, tone, press }: Tile): Html {
  const content = html`<span class="k">${label}</span><span class="v cut ${tone}">${value}</span><span class="s cut" title="${line}">${line}</span>`;
  return press ? html`<button type="button" onclick="${press}">${content}</button>` : html`<div>${content}</div>`;
}

function dealTile(companyId: string): Tile {
  const deal = dealOf(companyId);
  const label = 'Open deal';
  if (deal === 'loading') return { label, value: '…', line: '' };
  if (deal === 'none') return { label, value: 'None', line: 'Nothing open' };
  if (deal === 'failed') return { label, value: 'Unknown', line: 'Could not be read: try again', press: call('_zvInbADealAgain') };
  return { label, value: deal.amount, line: deal.line, tone: 'on', press: call('drillIntoOppDetail', deal.id) };
}

function newBadge(count: number): Html | false {
  const title = `${counted(count, 'person', 'people')} on these conversations, outside your organization, not a contact yet`;
  return count > 0 && html` <b class="zvB-new" title="${title}">${count} new</b>`;
}

export function statsHtml(companyId: string): Html {
  const threads = acctThreads(companyId);
  const { inCount = 0, outCount = 0 } = inbox._inboxBuckets.find(({ key }) => key === companyId) ?? {};
  const people = peopleOf(companyId);
  const contacts = people.filter(({ email, own, inDb }) => !own && (inDb || inbox._zvPeopleInfo[email]?.contactId)).length;
  const waiting = waitingThreads(threads);
  const oldest = waiting[0]?.last;
  const waitsFor = personOf(oldest).name;
  const heard = threads.flatMap(({ lastIn }) => lastIn ?? []).toSorted((a, b) => b.at.localeCompare(a.at))[0];
  const tiles: Tile[] = [
    {
      label: 'People',
      value: html`${contacts}${newBadge(_zvInbANewPeople(companyId).length)}`,
      line: counted(threads.length, 'conversation'),
      press: call('_zvInbAPeople', companyId, element, event),
    },
    {
      label: 'Waiting on you',
      value: waiting.length ? counted(waiting.length, 'reply', 'replies') : 'Nothing',
      line: oldest ? `${firstNameOf(waitsFor) || waitsFor}, since ${when(oldest.at)}` : 'All answered',
      tone: oldest && 'hot',
      press: Boolean(oldest) && call('_zvInbAWaiting', companyId),
    },
    { label: 'Last heard from', value: when(heard?.at) || '—', line: heard ? personOf(heard).name : 'No mail in yet' },
    { label: 'Email', value: String(inCount + outCount), line: `${inCount} in · ${outCount} out` },
  ];
  // The pipeline belongs to work.
  return html`${[...tiles, ...(on._zvUiMode() === 'life' ? [] : [dealTile(companyId)])].map(tileHtml)}`;
}

/** The way back to all accounts, above an open account's head. */
export const crumbHtml = (name: string): Html =>
  html`<nav class="zvB-crumb" aria-label="Where you are"><button type="button" class="text-link" onclick="${call('_zvInbAGo', 'companies')}">Accounts</button> › <b class="cut">${name}</b></nav>`;

const asked = new Set<string>();

function decoAccount(): void {
  const companyId = openAccount();
  drawNewPeople(companyId);
  const place = byId('zvBStats');
  if (!place) return;
  place.hidden = !companyId || !_zvInbLookOn();
  if (place.hidden) return;
  rewriteInto('zvBStats', statsHtml(companyId));
  redrawPeople(companyId);
  void loadDeal(companyId, () => openAccount() === companyId && run());
}

/** Everybody's names and whether they are contacts, once an account; the tiles follow when they are known. */
function enrichOnce(companyId: string): void {
  if (!companyId || asked.has(companyId)) return;
  const emails = peopleOf(companyId).map(({ email }) => email);
  if (!emails.length) return;
  asked.add(companyId);
  void Promise.resolve(_zvEnrichPeople(emails)).then(() => {
    lookedUp.add(companyId);
    run();
  });
}

/** Draws again what tells of the loaded mail beside the lists themselves. */
function run(): void {
  paintSide();
  decoAccount();
  enrichOnce(openAccount());
  for (const row of document.querySelectorAll<HTMLElement>('#inbThrListCol [data-thread]'))
    row.classList.toggle('needs', waits(messagesOf(row.dataset['thread'] ?? '')));
  paintWaiting(inbox._inboxCurThreadHash);
}
export const _zvInbAScreens: { run(): void; personOf: typeof personOf; when: typeof when } = { run, personOf, when };
onPeopleKnown(() => byId('zvBStats') && run());

export function _zvInbADealAgain(): void {
  on._zvInbAStripAgain();
  run();
}

/** Marks a conversation's row, in whichever part of the list it stands; false when the list doesn't show it. */
function pin(hash: string): boolean {
  for (const before of document.querySelectorAll('.zvNR-cur')) before.classList.remove('zvNR-cur');
  const row = byId(`throw_${hash}`);
  const folded = row?.closest<HTMLElement>('[id^=insec_][hidden]');
  if (folded) _inboxToggleSec(folded.id.slice('insec_'.length));
  row?.classList.add('zvNR-cur');
  row?.scrollIntoView({ block: 'center', behavior: gliding() });
  return Boolean(row);
}

const longestSnippet = 110;

function beginning({ body, snippet }: InboxMessage): string {
  const words = (body || snippet || '').replace(/\s+/g, ' ').trim();
  return words.length > longestSnippet ? `${words.slice(0, longestSnippet).replace(/\s+\S*$/, '')}…` : words;
}

/** Opens the conversation of an account that has waited for the longest. */
export async function _zvInbAWaiting(companyId: string): Promise<void> {
  const [oldest] = waitingThreads(acctThreads(companyId));
  if (!oldest) return void showToast({ kind: 'info', title: 'Nothing waiting', msg: 'Every conversation here has an answer.' });
  const { last } = oldest;
  await on._inboxOpenThread(oldest.key);
  const hash = inbox._inboxCurThreadHash;
  pin(oldest.key);
  if (!waits(messagesOf(hash))) return;
  const words = beginning(last);
  showToast({
    id: 'waiting-on-you',
    kind: 'info',
    title: `Waiting on you — ${[personOf(last).name || 'Someone', when(last.at)].filter(Boolean).join(', ')}`,
    msg: `${words && `“${words}” `}It is the newest message in the highlighted conversation.`,
    actionLabel: 'No reply needed',
    onclickJs: call('_zvNeedsReplyMark', hash, true),
  });
}

function peopleRow(person: ThreadPerson, companyId: string): Html {
  const { email, own, inDb, jobTitle } = person;
  const known = inbox._zvPeopleInfo[email];
  const name = personName(person);
  const home = accountOfDomain(domainOf(email));
  const homeName = home && _zvOrgOfDomain(domainOf(email));
  const tag = (words: string, kind = ''): Html => html`<span class="zvP-tag ${kind}">${words}</span>`;
  const add = (): Html => {
    const label = `Add ${name} as a contact on ${homeName || 'this account'}`;
    const press = call('_inboxAddContact', email, name, home || companyId, element, jobTitle);
    return html`${tag('new', 'new')}${iconButton({ label, icon: 'plus', small: true, press, more: { class: 'btn icon small zvP-add' } })}`;
  };
  const contact = (): Html =>
    known?.contactId
      ? html`<button type="button"${attributes({ class: 'zvP-tag ok', title: 'Open the contact', onclick: call('_openEntityPage', 'contact', known.contactId) })}>contact</button>`
      : tag('contact', 'ok');
  const state =
    own || ours(email) ? tag('your side') : hasOptedOut(email) ? tag('opted out', 'out') : known?.contactId || inDb ? contact() : add();
  return html`<div class="zvP-row li"><span class="zvP-av">${avatar({ name })}</span>
    <span class="two zvP-who"><span class="zvP-nm cut">${name}</span><span class="zvP-em"><span class="cut">${[email, jobTitle, home !== companyId && homeName].filter(Boolean).join(' · ')}</span></span></span>${state}</div>`;
}

function peopleHtml(companyId: string): Html {
  const people = peopleOf(companyId);
  if (!people.length) return html`<p class="zvP-empty">Just you on these conversations.</p>`;
  const others = people.filter(({ own }) => !own).length;
  return html`<p class="zvP-head">${counted(others, 'person', 'people')} on this account’s conversations</p>${people.map((person) => peopleRow(person, companyId))}`;
}

/** The open list says who has become a contact, and stays where it was scrolled to. */
function redrawPeople(companyId: string): void {
  const list = document.querySelector('#zvBPeople .zvP-list');
  if (list) rewrite(list, peopleHtml(companyId));
}

/** Lists everybody on an account's mail under the tile; pressing the tile again closes it. */
export function _zvInbAPeople(companyId: string, tile: HTMLElement, press?: Event): void {
  press?.stopPropagation();
  const open = byId('zvBPeople');
  if (open) return open.hidePopover();
  const closed = (): void => void delete tile.dataset['people'];
  const made = openFloat(tile, {
    content: html`<div class="zvP-list">${peopleHtml(companyId)}</div>`,
    label: 'People on this account’s mail',
    closed,
  });
  Object.assign(made, { id: 'zvBPeople' }).classList.add('zvP-pop');
  tile.dataset['people'] = '1';
  void _zvEnrichPeople(peopleOf(companyId).map(({ email }) => email))?.then(() => made.isConnected && redrawPeople(companyId));
}
