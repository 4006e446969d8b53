/** The open message's account along the foot of the flat list: its deal, the people on the thread, their files and what is next. */
import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on, wrap } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { avatar, icon, iconButton } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { activitiesFor, activityList } from '#day/calendar/shared/activity-routes.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxAttsFromMsgs } from '../../shared/turns/attachments.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxMsgCompanyId, _inboxMsgThreadHash, messagesOf, standsUnder } from '../conversation/context.ts';
import { _etDomainRec, _etDomainRecPrime } from '../conversation/domain-records.ts';
import { _zvOrgOfDomain, accountOfDomain, isOwnDomain } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs, onPeopleKnown, type ThreadPerson } from '../conversation/people.ts';
import { daysBetween } from '../conversation/waiting.ts';
import { _inboxFitHeight, byId } from '../lists/frame.ts';
import { _zvRailActionsHtml, type RailAction } from '../rail/actions.ts';
import { inbox } from '../state.ts';
import { dealOf, loadDeal, readDealsAgain } from './deals.ts';
import { _zvInbLookOn } from './sidebar.ts';

const weekday = localFormat('en', { weekday: 'short' });
const date = localFormat('en', { month: 'short', day: 'numeric' });

/** A due day as it concerns the user: `3d late`, `Today`, `Thu`, `Mar 4`. */
export function relDue(due: string | undefined, today: Date = new Date()): string {
  const day = new Date(`${localDayOf(due ?? '')}T00:00`);
  if (!due || Number.isNaN(day.getTime())) return '';
  const left = daysBetween(today, day);
  if (left < 0) return `${-left}d late`;
  return left === 0 ? 'Today' : left === 1 ? 'Tomorrow' : (left < 7 ? weekday : date).format(day);
}

/** A conversation's messages, with the open one as the reader has it. */
function threadMsgs(message: InboxMessage): InboxMessage[] {
  const messages = messagesOf(_inboxMsgThreadHash(message)).map((one) => (one.id === message.id ? message : one));
  return messages.includes(message) ? messages : [...messages, message];
}

interface Placed {
  person: ThreadPerson;
  name: string;
  title: string;
  isKnown: boolean;
  domain: string;
  org: string;
  /** Their company is this account, or one that stands above it. */
  here: boolean;
}

/** Whether a domain's company is the account, or one above it. */
const homeHere = (home: string, companyId: string): boolean => home !== '' && companyId !== '' && standsUnder(companyId, home);

/** The other side's people, each with where they belong. */
export function placed(people: readonly ThreadPerson[], companyId: string): Placed[] {
  return people.flatMap((person) => {
    const { email, own, inDb, jobTitle } = person;
    const known = inbox._zvPeopleInfo[email];
    const domain = domainOf(email);
    if (own || known?.team || isOwnDomain(domain)) return [];
    const record = accountOfDomain(domain) ? null : _etDomainRec(domain);
    const home = accountOfDomain(domain) || record?.id || '';
    const name = known?.name || personName(known ?? {}) || person.name;
    const here = homeHere(home, companyId);
    return [
      {
        person,
        name,
        title: known?.title || jobTitle,
        isKnown: Boolean(known?.contactId) || inDb,
        domain,
        org: record?.name || (isFreeMail(domain) ? '' : _zvOrgOfDomain(domain)),
        here,
      },
    ];
  });
}

const mostFaces = 4;
const mostNamed = 3;

function pplHtml(people: readonly ThreadPerson[], companyId: string, accountName: string): Html {
  const rows = placed(people, companyId);
  const face = ({ person, name, title, org, domain, isKnown }: Placed): Html => {
    const home = org && (org.toLowerCase() === domain ? org : `${org} (${domain})`);
    const words = [name || person.email, title, home, !isKnown && 'not a contact yet'].filter(Boolean).join(' · ');
    return html`<span class="zvS-av" title="${words}">${avatar({ name: name || person.email })}</span>`;
  };
  const first = ({ person, name, org, here }: Placed): string =>
    (firstNameOf(name) || person.email.split('@')[0] || '') + (companyId && !here && org ? ` (${org})` : '');
  const names = rows.slice(0, mostNamed).map(first).join(', ') + (rows.length > mostNamed ? ` +${rows.length - mostNamed}` : '');
  const missing = companyId ? rows.find(({ here, isKnown }) => here && !isKnown) : undefined;
  const add = ({ person: { email, jobTitle }, name }: Placed): Html => {
    const who = name ? `${name} (${email})` : email;
    const press = call('_inboxAddContact', email, name, companyId, element, jobTitle);
    const label = `Add ${who} as a contact on ${accountName || 'this account'}`;
    return iconButton({ label, icon: 'plus', small: true, press, more: { class: 'btn icon small zvS-plus' } });
  };
  return html`<div class="zvS-seg zvS-people"><span class="zvS-stack">${rows.slice(0, mostFaces).map(face)}</span>
    <span class="two"><span class="zvS-k cut">On this thread</span><span class="zvS-v cut">${names || 'Just you'}</span></span>${missing && add(missing)}</div>`;
}

/** The account's own domain, never a guest's. */
function acctDomain(companyId: string, people: readonly ThreadPerson[]): string {
  const own = Object.keys(inbox._inboxDomainCompanyId).filter((domain) => inbox._inboxDomainCompanyId[domain] === companyId);
  const seen = new Set(people.map(({ email }) => domainOf(email)));
  return own.find((domain) => seen.has(domain)) ?? own.toSorted((a, b) => a.length - b.length)[0] ?? '';
}

/** What is done to the message itself stands on its row and in the bar above it. */
const onTheRow = new Set(['done', 'del', 'unread']);

function iconBtn({ key, label, icon: glyph = 'grid', col }: RailAction, press: Call): Html {
  const own = { class: col === 'var(--red)' ? 'btn icon small zvS-ib danger' : 'btn icon small zvS-ib', title: label, 'aria-label': label };
  return html`${!onTheRow.has(key) && html`<button type="button"${attributes({ ...own, onclick: press })}>${icon(glyph, 15)}</button>`}`;
}

const segment = (label: string, value: Html | string, press?: Call): Html =>
  press
    ? html`<button type="button" class="zvS-seg" onclick="${press}"><span class="two"><span class="zvS-k cut">${label}</span><span class="zvS-v cut">${value}</span></span></button>`
    : html`<div class="zvS-seg"><span class="two"><span class="zvS-k cut">${label}</span><span class="zvS-v cut">${value}</span></span></div>`;

function dealHtml(companyId: string): Html {
  const deal = dealOf(companyId);
  if (deal === 'loading') return segment('Open deal', '…');
  if (deal === 'none') return segment('Open deal', 'None');
  if (deal === 'failed') return segment('Open deal', 'Could not be read', call('_zvInbAStripAgain'));
  return segment(deal.line || 'Open deal', deal.amount, call('drillIntoOppDetail', deal.id));
}

/** The next task of the account that was asked for last; nothing while it is first on its way. */
let next: { companyId: string; task?: Activity | 'none' | 'failed' | undefined; isOld?: boolean } = { companyId: '' };

async function loadNext(companyId: string): Promise<void> {
  const isSame = next.companyId === companyId;
  if (isSame && !next.isOld) return;
  const own: typeof next = (next = { companyId, task: isSame && next.task !== 'failed' ? next.task : undefined });
  const answer = await ask(activityList, activitiesFor('company', companyId));
  if (own !== next) return;
  const tasks = answer.ok
    ? answer.activities.filter((one) => one.dueDate && !isOver(one)).toSorted((a, b) => (a.dueDate ?? '').localeCompare(b.dueDate ?? ''))
    : [];
  next.task = answer.ok ? (tasks[0] ?? 'none') : 'failed';
  ensureStrip();
}

function nextHtml(companyId: string): Html {
  const task = next.companyId === companyId ? next.task : undefined;
  if (!task) return segment('Next', '…');
  if (task === 'failed') return segment('Next', 'Could not be read', call('_zvInbAStripAgain'));
  if (task === 'none') return segment('Next', 'Nothing planned', call('_inboxWorkAdd', 'task', companyId));
  return segment(`Next · ${relDue(task.dueDate)}`, task.subject || 'Task', call('openCompanyById', companyId));
}

function stripHtml(message: InboxMessage): Html {
  const messages = threadMsgs(message);
  const [companyId, people] = [_inboxMsgCompanyId(message), Object.values(_inboxPeopleFromMsgs(messages))];
  const domain = acctDomain(companyId, people);
  const name = on._zvFiledAcctName({ companyId }) || (domain && _zvOrgOfDomain(domain));
  const files = _inboxAttsFromMsgs(messages).length;
  const context = { hash: _inboxMsgThreadHash(message), msgId: message.id, companyId };
  return html`${companyId ? segment(domain || 'Account', name || 'Open the account', call('openCompanyById', companyId)) : segment('Account', 'No account yet')}
    ${companyId && on._zvUiMode() !== 'life' && dealHtml(companyId)}${pplHtml(people, companyId, name)}
    ${segment('Files on this thread', files ? counted(files, 'file') : 'None', companyId ? call('_zvDocsOpenFor', companyId) : undefined)}
    ${companyId && nextHtml(companyId)}<span class="grow"></span>
    <span class="zvS-acts">${_zvRailActionsHtml(context, iconBtn)}</span>`;
}

/** Shows the strip for the message that the reader has open; elsewhere than over the flat list, where a search shows too, there is none. */
export function ensureStrip(): void {
  const strip = byId('zvInbStrip');
  if (!strip) return;
  const wasHidden = strip.hidden;
  strip.hidden = !(_zvInbLookOn() && byId('inboxFlat'));
  byId('inboxMount')?.classList.toggle('zvA-strip', !strip.hidden);
  if (!strip.hidden) {
    const message = inbox._inboxOpenMsgId ? inbox._inboxOpenMsgObj : null;
    const companyId = message ? _inboxMsgCompanyId(message) : '';
    _etDomainRecPrime();
    const none = html`<p class="zvS-empty">Open a message to see its account here: the deal, the people, the files and what to do next.</p>`;
    rewriteInto('zvInbStrip', message ? stripHtml(message) : none);
    if (companyId) void Promise.all([loadDeal(companyId, ensureStrip), loadNext(companyId)]);
  }
  if (wasHidden !== strip.hidden) _inboxFitHeight();
}

/** Reads the account's deals and tasks again, which have changed or could not be read. */
export function _zvInbAStripAgain(): void {
  next.isOld = true;
  readDealsAgain();
  ensureStrip();
}

onPeopleKnown(() => {
  const { _inboxOpenMsgObj: shown, _inboxOpenMsgId } = inbox;
  // While another message is being opened, the strip is drawn with it.
  if (!shown || shown.id === _inboxOpenMsgId) ensureStrip();
});

wrap('_zvDataApply', 'the account strip', (before) => (changed) => {
  if (['opportunity', 'activity', '*'].some((table) => changed.has(table))) {
    _zvInbAStripAgain();
    on._zvInbAScreens.run();
  }
  before(changed);
});
