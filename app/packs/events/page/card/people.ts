// The people, partners and companies that are linked to an event.
import { ask } from '#core/page/ask.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, iconButton, row, sectionHead, select } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import type { Table } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { linkRecords, saveFieldValue } from '#book/records/shared/record-routes.ts';
import type { EventRecord } from '../../shared/event.ts';
import { setTeamRole } from '../../shared/evening/routes.ts';
import { type Linkable, linkableSearch } from '#book/search/shared/linkable-search.ts';
import { drawAgain, readAgain } from './open-page.ts';
import { eventAttendees, type EventPartner, linkAttendee, type TeamPerson } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evAtt?: TeamPerson[];
    evPtn?: EventPartner[];
    evCos?: { id: string; name: string }[];
    evPeopleUnread?: boolean;
  }
}

/** Pressed once more, the chip of a role that somebody has takes it back. */
function _roleChip(recId: string, { id, role }: TeamPerson, own: string, label: string, title: string): Html {
  return chip({ label, on: role === own, press: call('_epTeamRole', recId, id, role === own ? '' : own), more: { title } });
}

/** With a link of their own: what it brings is credited to them. */
function _personRow(person: TeamPerson, { id: recId, summaryTo = [] }: EventRecord, etype: string, pageUrl: string): Html {
  const { id, type, name, title, company, email } = person;
  const link = button({
    label: 'Copy link',
    small: true,
    press: call('_epCopyRegLink', element, `${pageUrl}?ref=${encodeURIComponent(id)}`),
  });
  const summary = checkbox({
    label: 'Summary',
    checked: summaryTo.includes(id),
    change: call('_epSummaryTo', recId, id, checked, element),
    more: { title: 'Gets a short mail about the event each morning' },
  });
  return row({
    title: name,
    detail: [title, company].filter(Boolean).join(' · '),
    press: call('_openEntityPage', type, id),
    actions: html`${_roleChip(recId, person, 'host', 'Host', 'Named on the page; gets the brief and a check-in link')}
    ${_roleChip(recId, person, 'support', 'Support', 'Helps on the day, and isn’t named on the page')}
    ${email && summary}${pageUrl && link}
    ${iconButton({ label: `Unlink ${name}`, icon: 'close', small: true, press: call('_epAttUnlink', recId, id, etype) })}`,
  });
}

function _grp<Kind>(label: string, sub: string, list: readonly Kind[], draw: (one: Kind) => Html, none = ''): Html | '' {
  if (!list.length && !none) return '';
  const about = (list.length ? sub : none) && html`<p class="event-about muted">${list.length ? sub : none}</p>`;
  return html`${sectionHead({ title: label, count: list.length })}${about}${list.map(draw)}`;
}

/** What the last search for somebody to link found. */
export let _epAttRs: Linkable[] = [];

function showFound(content: Html | string, failed = false): void {
  const place = document.getElementById('epAttResults');
  if (!place) return;
  const said =
    typeof content === 'string' ? content && html`<p class="${failed ? 'hint late' : 'hint'}" role="status">${content}</p>` : content;
  place.innerHTML = String(said);
  place.hidden = !place.innerHTML;
}

export async function _epAttSearch(recId: string, etype: string): Promise<void> {
  const typed = (): string => document.querySelector<HTMLInputElement>('#epAttQ')?.value.trim() ?? '';
  const q = typed();
  if (!q) return showFound('');
  showFound('Searching…');
  const answer = await ask(linkableSearch, { q });
  if (typed() !== q) return;
  if (!answer.ok) return showFound(answer.error, true);
  _epAttRs = answer.results;
  const one = ({ name, sub, kind }: Linkable, at: number): Html =>
    row({ title: name, detail: sub || kind, actions: button({ label: '+ Add', small: true, press: call('_epAttAdd', at, recId, etype) }) });
  showFound(_epAttRs.length ? html`${_epAttRs.map(one)}` : 'No matches.');
}

export async function _epAttAdd(at: number, recId: string, _etype: string): Promise<void> {
  const found = _epAttRs[at];
  if (!found) return;
  const { id = '', kind, name, email = '' } = found;
  const answer = await ask(linkAttendee, { recordId: recId, id, kind, name, email });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Link failed', msg: answer.error || 'link failed' });
  on.showToast({ kind: 'success', title: 'Linked', msg: name });
  const box = document.querySelector<HTMLInputElement>('#epAttQ');
  if (box) box.value = '';
  await drawAgain();
}

/** The role goes first: left behind, it would keep them among those who get the brief. */
export async function _epAttUnlink(recId: string, id: string, etype: string): Promise<void> {
  await ask(setTeamRole, { recordId: recId, personId: id, role: '' });
  const answer = await ask(linkRecords, { type: etype as Table, action: 'unlink', fromId: recId, toId: id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Unlink failed', msg: answer.error || 'unlink failed' });
  await drawAgain();
}

/** Whose row takes in the visits that came by nobody's own link. */
function creditLine({ id, linkCreditTo = '' }: EventRecord, etype: string, people: readonly TeamPerson[]): Html {
  const choices = [
    { value: '', label: 'Me, once I sent invites' },
    { value: 'none', label: 'Nobody' },
    ...people.map((one) => ({ value: one.id, label: one.name })),
  ];
  return select({
    label: 'Visits without a personal link count for',
    over: true,
    value: linkCreditTo,
    choices,
    change: call('_epLinkCredit', id, etype, value),
  });
}

export async function _epLinkCredit(recId: string, etype: string, personId: string): Promise<void> {
  const answer = await ask(saveFieldValue, { entityType: etype as Table, entityId: recId, key: 'linkCreditTo', value: personId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
  await readAgain();
}

registerSection({
  type: 'event_attendees',
  label: 'Team and partners',
  desc: 'Who hosts the event, who supports it, and the companies linked to it',
  category: 'event',
  defaultSize: { w: 5, h: 3 },
  fits: ['event'],
  async loadEntity({ id }) {
    const answer = await ask(eventAttendees, { recordId: id });
    if (!answer.ok) return { evAtt: [], evPtn: [], evCos: [], evPeopleUnread: true };
    return { evAtt: answer.attendees, evPtn: answer.partners, evCos: answer.companies };
  },
  count: ({ evAtt = [], evPeopleUnread }) => (evPeopleUnread ? undefined : evAtt.length),
  headerActions: ({ id, evAtt = [] }) =>
    evAtt.length
      ? html`${button({ label: 'Tell the team', small: true, press: call('_epKickoff', id) })}
        ${button({ label: 'Summary', small: true, press: call('_epSummaryPreview', id) })}
        ${button({ label: 'Send now', small: true, press: call('_epSummarySendNow', element, id) })}`
      : '',
  renderEntity({ id, type, record, evAtt = [], evPtn = [], evCos = [], evPeopleUnread }) {
    if (evPeopleUnread) return unread('The people of this event', 'event_attendees');
    const pageUrl = record['unpublishedAt'] ? '' : firstText(record, 'eventUrl');
    const input = { id: 'epAttQ', type: 'search', placeholder: 'Link somebody', 'aria-label': 'Link somebody', autocomplete: 'off' };
    const search = button({ label: 'Search', small: true, press: call('_epAttSearch', id, type) });
    const none = 'Nobody is linked yet. Link the hosts to this event, and the page names them.';
    return html`<div class="field event-link"><input${attributes(input)} />${search}</div>
      <div id="epAttResults" class="event-found" role="status" hidden></div>
      <div class="event-people">${_grp('People', '', evAtt, (one) => _personRow(one, record as EventRecord, type, pageUrl), none)}</div>
      ${evAtt.length > 0 && pageUrl && html`<div class="event-credit">${creditLine(record as EventRecord, type, evAtt)}</div>`}
      <div class="event-tools">
        <span class="muted">Attendee list</span>
        ${button({ label: 'Download', small: true, press: call('_evAlDownload', element, id) })}
        ${button({ label: 'Email…', small: true, press: call('_evAlForm', id) })}
      </div>
      ${_grp('Partners', '', evPtn, (one) => row({ title: one.name, detail: one.email, press: call('_openEntityPage', one.type, one.id) }))}
      ${_grp('Companies', '', evCos, (one) => row({ title: one.name, press: call('_openEntityPage', 'company', one.id) }))}`;
  },
  afterRender(_context, root) {
    root.querySelector('.event-link')?.addEventListener('keydown', (press) => {
      if ((press as KeyboardEvent).key === 'Enter') root.querySelector<HTMLButtonElement>('.event-link button')?.click();
    });
  },
});
