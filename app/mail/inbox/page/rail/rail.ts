/** The column beside the reader: the flat list's rail for the open message, and the work column of an account's mail. */
import { drawInto } from '#core/page/form-lines.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton, logoTile } from '#core/page/kit.ts';
import { showTogether } from '#core/page/show-together.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxAttsFromMsgs } from '../../shared/turns/attachments.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _inboxMsgCompanyId, _inboxMsgThreadHash, accountBeside, messagesOf, openAccount } from '../conversation/context.ts';
import { _mailCounterparty, _zvOrgOfDomain, ownAddresses } from '../conversation/identity.ts';
import { _inboxPeopleFromMsgs, _zvEnrichPeople, onPeopleKnown } from '../conversation/people.ts';
import { crumbHtml } from '../look/account.ts';
import { _zvInbLookOn } from '../look/sidebar.ts';
import { ensureStrip } from '../look/strip.ts';
import { inbox } from '../state.ts';
import { _zvRailActionsHtml, _zvRailBtn } from './actions.ts';
import { _inboxDocsColHtml, _zvRailAcctDocsHtml, followFiles } from './documents.ts';
import { followDuplicates, loadDuplicates } from './duplicates.ts';
import { _inboxPeopleColHtml } from './people.ts';
import { _inboxSecCount, section } from './sections.ts';
import { _inboxLoadDrafts, _inboxLoadOpps, _inboxLoadTasks, readAccount, reloadWork } from './work.ts';

function accountHead(companyId: string, name: string): Html {
  const picture = request(companyLogo, { id: companyId }).path;
  return html`<div class="mhead rail-head">
    ${logoTile({ name, picture })}
    <span class="two">
      <span><button type="button" class="cut" id="inbAcctHdrName" title="Open the company record" onclick="${call('openCompanyById', companyId)}">${name}</button></span>
      <span id="inbAcctHdrSub"></span>
    </span>
    ${iconButton({ label: 'The account’s files', icon: 'folder', press: call('_zvDocsOpenFor', companyId) })}
  </div><div id="inbAcctHdrChips"></div>`;
}

/** Puts an account's name, website and scores into the head that stands for it, unless the user has moved on. */
export async function _inboxAcctHeaderFill(companyId: string): Promise<void> {
  const head = document.getElementById('inbAcctHdrName');
  const record = await readAccount(companyId);
  if (!head?.isConnected) return;
  const name = firstText(record, 'companyName', 'name') || head.textContent;
  const site = firstText(record, 'companyUrl', 'url');
  const address = normalizeUrl(site);
  const shown = site.replace(/^https?:\/\//i, '').replace(/\/$/, '');
  head.innerHTML = html`${name} <small>↗</small>`.text;
  drawInto('inbAcctHdrSub', address && html`<a class="cut" href="${address}" target="_blank" rel="noopener">${shown} ↗</a>`);
  const chips = await on._zvAccountHeaderChips(companyId, name, record, 'company', { mailOnly: true });
  if (head.isConnected) drawInto('inbAcctHdrChips', chips);
}

/** The sections of both columns; what belongs to the conversation is painted into them by `_inboxRefreshRail`. */
function sectionsHtml(account: string, dealsSlot: string, withTasks: boolean): Html {
  const add = (kind: 'opportunity' | 'task', label: string): Html =>
    iconButton({ label, icon: 'plus', small: true, press: call('_inboxWorkAdd', kind, account) });
  const hasDeals = account !== '' && on._zvUiMode() !== 'life';
  return html`<div class="rail">
    <div id="inbDraftsSecWrap" hidden>${section('wcdrf', 'Drafts', html`<div id="inbDraftsAction"></div>`)}</div>
    ${hasDeals && section('wcopp', 'Opportunities', html`<div id="${dealsSlot}"></div>`, add('opportunity', 'Add an opportunity'))}
    ${section('wcppl', 'People', '')}<p class="rail-note" id="inbDupReview"></p>
    ${section('wcdoc', 'Documents', '')}
    ${account && withTasks && section('wctsk', 'Tasks', html`<div id="inbTasksCol"></div>`, add('task', 'Add a task'))}
    ${account && section('wcfiles', 'Account files', _zvRailAcctDocsHtml(account))}
    ${section('wcact', 'Actions', '')}
  </div>`;
}

/** The flat list's rail, for the account of a message. */
export function _inboxSideRailHtml(message: InboxMessage): Html {
  const account = _inboxMsgCompanyId(message);
  const name = on._zvFiledAcctName({ companyId: account }) || _zvOrgOfDomain(domainOf(_mailCounterparty(message)));
  const none = html`<div class="mhead rail-head muted">No account</div>`;
  return html`${account ? accountHead(account, name) : none}${sectionsHtml(account, 'inbSideOpps', false)}`;
}

/** Draws the head and the work column of the bucket whose mail was just loaded. */
export function _inboxWorkColFill(key: string): void {
  const account = openAccount() === key ? key : '';
  drawInto(
    'inbAcctHdr',
    account
      ? html`${_zvInbLookOn() && crumbHtml(inbox._inboxCurName)}${accountHead(account, inbox._inboxCurName)}<div id="zvBStats" class="zvB-stats" hidden></div>`
      : html`<div class="mhead rail-head"><b class="cut">${inbox._inboxCurName}</b></div>`,
  );
  // A person's deals and tasks are those of their account.
  const ofPerson = inbox._inboxBox === 'people' && inbox._inboxThreadMsgs.map((message) => accountBeside(message)).find(Boolean);
  fillWorkCol(ofPerson || account);
  if (account) void _inboxAcctHeaderFill(account);
  on._zvInbAScreens.run();
  void loadDuplicates(account);
}

function fillWorkCol(account: string): void {
  const column = document.getElementById('inbWorkCol');
  if (column) column.dataset['account'] = account;
  drawInto('inbWorkCol', sectionsHtml(account, 'inbOppsCol', true));
  void showTogether(column, Promise.all([_inboxLoadOpps(account), _inboxLoadTasks(account)]));
}

/** Paints the rail for the message on screen. What belongs to its account stays while that is the same. */
export function _inboxRefreshRail(message: InboxMessage): void {
  if (!message.id) return;
  inbox._inboxRailLastMsg = message;
  const account = _inboxMsgCompanyId(message);
  const flat = document.getElementById('inbInboxRailCol');
  if (flat && (flat.dataset['account'] !== account || !flat.querySelector('.rail'))) {
    flat.dataset['account'] = account;
    flat.innerHTML = _inboxSideRailHtml(message).text;
    if (account) void showTogether(flat, Promise.all([_inboxAcctHeaderFill(account), _inboxLoadOpps(account, 'inbSideOpps')]));
  }
  // Somebody may write for several accounts, and mail may be filed under another.
  const column = document.getElementById('inbWorkCol');
  if (inbox._inboxBox === 'people' && column && column.dataset['account'] !== accountBeside(message)) fillWorkCol(accountBeside(message));
  if (!document.getElementById('insec_wcppl')) return;
  ensureStrip();
  const hash = _inboxMsgThreadHash(message);
  const [people, files] = [_inboxPeopleFromMsgs(messagesOf(hash)), _inboxAttsFromMsgs(messagesOf(hash))];
  const others = Object.keys(people).filter((address) => !people[address]?.own);
  drawInto('insec_wcppl', _inboxPeopleColHtml(people));
  drawInto('insec_wcdoc', _inboxDocsColHtml(files, accountBeside(message) !== '', hash));
  followFiles();
  drawInto(
    'insec_wcact',
    _zvRailActionsHtml({ hash, msgId: message.id, companyId: openAccount() || account, bucket: openAccount() }, _zvRailBtn),
  );
  _inboxSecCount('wcppl', others.length || '');
  _inboxSecCount('wcdoc', files.length || '');
  void Promise.all([_zvEnrichPeople([...others, ...ownAddresses()]), _inboxLoadDrafts(others, account)]);
}

onPeopleKnown(() => {
  const { _inboxRailLastMsg: last, _inboxOpenMsgId } = inbox;
  // While another message is being opened, the rail is drawn with it.
  if (last?.id === _inboxOpenMsgId) _inboxRefreshRail(last);
});

wrap('_zvDataApply', 'the rail', (before) => (changed) => {
  if (changed.has('opportunity') || changed.has('activity')) reloadWork();
  if (changed.has('contact')) followDuplicates();
  before(changed);
});
