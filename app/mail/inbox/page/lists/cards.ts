/** The open bucket as single messages, which can be ticked and filed under a company. */
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button, checkbox, chip } from '#core/page/kit.ts';
import { unmatchedKey } from '../../shared/bucket.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _inboxResolveCompany } from '../actions/company-lookup.ts';
import { inbox } from '../state.ts';
import { barButton, viewSwitch } from './flat-head.ts';
import { byId } from './frame.ts';
import { messageCard } from './message-row.ts';
import { listSection } from './sections.ts';
import { _inboxFlatSelIds, _inboxRowSelPaint, isPicked, type Pickable, pickRows, showCount } from './selection.ts';

type Part = 'in' | 'out' | 'arch';
const parts: Record<Part, string> = { in: 'Received', out: 'Sent', arch: 'Archived' };
const partKey = 'zovira_inb_msgsec';
const partOf = ({ archived, dir }: InboxMessage): Part => (archived ? 'arch' : dir);

let shownPart: Part = 'in';
const shownIds = (): string[] => inbox._inboxThreadMsgs.flatMap((message) => (partOf(message) === shownPart ? message.id : []));
const boxesIn = (within: ParentNode | null): HTMLInputElement[] => [...(within?.querySelectorAll<HTMLInputElement>('.inbck') ?? [])];

/** Only the part that shows can be picked from: nothing is done to mail out of sight. */
export const cardList: Pickable = {
  rowOf: (id) => (byId(`inbSecWrap_${shownPart}`)?.contains(byId(`inbrow_${id}`)) ? [id] : undefined),
  async between(ends) {
    const ids = shownIds();
    const places = ends?.map((id) => ids.indexOf(id)).filter((at) => at >= 0) ?? [0, ids.length];
    return ids.slice(Math.min(...places), Math.max(...places) + 1).map((id) => [id]);
  },
  paint() {
    for (const { id, unread } of inbox._inboxThreadMsgs) {
      const card = byId(`inbrow_${id}`);
      for (const [name, state] of Object.entries({ new: unread, on: id === inbox._inboxOpenMsgId, picked: isPicked(id) })) {
        card?.classList.toggle(name, Boolean(state));
      }
      for (const box of boxesIn(card)) box.checked = isPicked(id);
    }
    _inboxSelCount();
  },
};

export function _inboxSelectedIds(): string[] {
  return boxesIn(document).some(({ checked }) => checked) ? _inboxFlatSelIds() : [];
}

/** Brings the Assign button, the selection bar and the boxes for all in step with the ticked cards. */
export function _inboxSelCount(): void {
  const count = _inboxSelectedIds().length;
  const assign = byId('inbAssignBtn');
  if (assign) assign.textContent = count ? `Assign ${count}` : 'Assign';
  showCount(byId('inbMsgSelBar'), 'inbMsgSelN', count);
  const allTicked = (boxes: HTMLInputElement[]): boolean => boxes.length > 0 && boxes.every(({ checked }) => checked);
  const master = byId<HTMLInputElement>('inbCkAll');
  if (master) master.checked = allTicked(boxesIn(byId(`inbSecWrap_${shownPart}`)));
  for (const box of document.querySelectorAll<HTMLInputElement>('.insecall')) {
    const body = byId(`insec_${box.dataset['sec']}`);
    if (body) box.checked = allTicked(boxesIn(body));
  }
}

export function _inboxSecSelAll(press: Event, key: string): void {
  press.stopPropagation();
  pickRows(
    boxesIn(byId(`insec_${key}`)).map((box) => box.value),
    (press.target as HTMLInputElement).checked,
  );
}

export function _inboxCkAll(ticked: boolean): void {
  pickRows(shownIds(), ticked);
}

function tabsHtml(): Html {
  const tab = (part: Part): Html => {
    const figure = inbox._inboxThreadMsgs.filter((message) => partOf(message) === part).length;
    return chip({ label: parts[part], figure, on: part === shownPart, press: call('_inboxMsgSecShow', part) });
  };
  return html`${tab('in')}${tab('out')}${tab('arch')}`;
}

function showPart(part: Part): void {
  shownPart = part;
  for (const key of Object.keys(parts)) byId(`inbSecWrap_${key}`)?.style.setProperty('display', key === part ? 'block' : 'none');
  rewriteInto('inbMsgSecTabs', tabsHtml());
  _inboxRowSelPaint();
}

export function _inboxMsgSecShow(part: Part): void {
  keep(partKey, part);
  showPart(part);
}

function headHtml(): Html {
  const box = {
    role: 'combobox',
    'aria-controls': 'inbCompDD',
    'aria-expanded': 'false',
    'aria-label': 'Company to file under',
    placeholder: 'File under…',
    oninput: call('_inboxCompLookup', value),
    onfocus: call('_inboxCompLookup', value),
    onkeydown: call('_inboxCompKey', event),
    onblur: call('_inboxCompHide'),
  };
  const resort = button({
    label: '↻ Re-sort',
    small: true,
    press: call('_inboxResort', element),
    more: { title: 'File this mail again by the rules as they are now' },
  });
  return html`<div class="mhead">${viewSwitch()}<span class="grow"></span>${inbox._inboxCurKey === unmatchedKey && resort}
      <div id="inbMsgSelBar" class="inb-selbar" style="display:none" role="toolbar" aria-label="Selected mail">
        <b id="inbMsgSelN" role="status"></b><span class="grow"></span>
        ${barButton('Mark read', 'mailopen', call('_inboxFlatBulk', 'read', event))}${barButton('Mark unread', 'mail', call('_inboxFlatBulk', 'unread', event))}
        ${barButton('Flag', 'flag', call('_inboxFlatBulk', 'flag', event))}${barButton('Done', 'check', call('_inboxBulkDone'))}
        ${barButton('Archive', 'archive', call('_inboxBulkArchive'))}${barButton('Delete', 'trash', call('_inboxFlatBulk', 'delete', event))}
      </div>
    </div>
    <div class="inb-assign">
      <input id="inbCkAll" type="checkbox" class="chk" aria-label="Select all" onchange="${call('_inboxCkAll', checked)}" />
      <input id="inbAssignInput" autocomplete="off"${attributes(box)} />
      ${checkbox({ label: 'Remember', more: { id: 'inbAssignLearn', title: 'File later mail from these senders here too' } })}
      ${button({ label: 'Assign', kind: 'line', small: true, press: call('_inboxAssign'), more: { id: 'inbAssignBtn' } })}
      <div id="inbCompDD" class="pop" role="listbox" aria-label="Companies" hidden></div>
    </div>`;
}

/** Draws the open bucket's messages; `more` stands below them. */
export function drawCards(more: Html): void {
  const list = byId('inbMsgListCol');
  if (!list) return;
  const byPart = Object.groupBy(inbox._inboxThreadMsgs, partOf);
  const section = (part: Part): Html =>
    html`<div id="inbSecWrap_${part}">${listSection({ key: `msg${part}`, title: parts[part], rows: (byPart[part] ?? []).map(messageCard), open: true, ticks: true })}</div>`;
  rewriteInto('inbMsgHead', headHtml());
  const { scrollTop } = list;
  rewriteInto(
    'inbMsgListCol',
    html`<div id="inbMsgSecTabs" class="inb-chips"></div><div>${section('in')}${section('out')}${section('arch')}</div>${more}`,
  );
  showPart(([kept(partKey), 'in', 'out', 'arch'] as Part[]).find((part) => byPart[part]) ?? 'in');
  list.scrollTop = scrollTop;
}

/** "Set this": files the one card under the company in the box, or asks which. */
export function _inboxCardFile(press: MouseEvent, id: string): unknown {
  return _inboxResolveCompany() ? on._inboxAssign([id]) : on._inboxSetThis(press, id);
}
