/** The tracked mails: those of one person, or all of them by subject. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, tryAgain } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { genuineOpens } from '../shared/scanner-clicks.ts';
import type { EmailTrack, EngagementStamps } from '../shared/track.ts';
import { trackingList, trackingSync } from '../shared/tracking.ts';
import { _trackAgo, _trackBadgeHtml, mark } from './marks.ts';

interface Group {
  subject: string;
  rows: EmailTrack[];
  opened: number;
  clicked: number;
  lastAt: string;
}
interface ListState {
  mount: string;
  /** Empty for all mail. */
  contactId: string;
  flat: EmailTrack[];
  shownFlat: number;
  groups: Group[];
  shownGroups: number;
  /** The subjects whose mails show. */
  opened: Set<string>;
}

const [rowsAtOnce, groupsAtOnce, rowsOfGroup] = [30, 25, 50];
function newList(mount: string, contactId: string): ListState {
  return { mount, contactId, flat: [], shownFlat: rowsAtOnce, groups: [], shownGroups: groupsAtOnce, opened: new Set() };
}
export let _trkState: ListState = newList('', '');

const subjectOf = ({ subject }: EmailTrack): string => subject?.trim() || '(no subject)';
const keyOf = ({ subject }: Group): string => subject.toLowerCase();
/** What a machine fetched, nobody opened, and what a scanner followed, nobody clicked. */
const opensIn = (rows: readonly EmailTrack[]): number => rows.filter((row) => genuineOpens(row)).length;
const isClicked = ({ clickCount, clickSuspect }: EmailTrack): boolean => Number(clickCount) > 0 && !clickSuspect;
const clicksIn = (rows: readonly EmailTrack[]): number => rows.filter(isClicked).length;

/** Gives the number of sends updated, or -1. */
export async function _trackSync(pressed?: HTMLButtonElement): Promise<number> {
  const rest = atWork(pressed, 'Syncing...');
  const answer = await ask(trackingSync, {});
  rest();
  if (!answer.ok) showToast({ kind: 'error', title: answer.error || 'Sync failed' });
  else showToast({ kind: 'success', title: answer.updated ? `${counted(answer.updated, 'open')} updated` : 'Up to date' });
  return answer.ok ? answer.updated : -1;
}

export function _trackRowHtml(track: EmailTrack): Html {
  const { to, toKey, sentAt, openCount = 0, clickCount = 0, lastOpenAt, lastClickAt, clickSuspect } = track;
  const times = (words: string, count: number): string => (count > 1 ? `${words} ×${count}` : words);
  const ago = (words: string, when: unknown): string => _trackAgo(when) && `${words} ${_trackAgo(when)}`;
  const isRead = genuineOpens(track) > 0;
  const opened = isRead ? mark('opened', times('✓ Opened', openCount)) : mark('auto', 'Opened (likely auto)');
  const latest = [isRead && ago('opened', lastOpenAt), isClicked(track) && ago('clicked', lastClickAt)];
  return row({
    title: subjectOf(track),
    detail: [to?.[0] ?? toKey, ago('sent', sentAt), ...latest].filter(Boolean).join(' · '),
    actions: html`<span class="trk-marks stacked">${openCount > 0 ? opened : mark('none', 'Not opened')}
      ${clickCount > 0 && (clickSuspect ? mark('auto', 'Scanned') : mark('clicked', times('Clicked', clickCount)))}</span>`,
  });
}

const caret = (isOpen: boolean): string => (isOpen ? '▼' : '▶');

function groupRows({ rows }: Group): Html {
  const beyond = rows.length - rowsOfGroup;
  return html`${rows.slice(0, rowsOfGroup).map(_trackRowHtml)}${beyond > 0 && html`<p class="trk-line">+ ${beyond} more in this group</p>`}`;
}

export function _trackGroupHtml(group: Group, at: number): Html {
  const { subject, rows, opened, clicked, lastAt } = group;
  const isOpen = _trkState.opened.has(keyOf(group));
  return html`${row({
    mark: html`<span id="trkCaret${at}" class="muted sm" aria-hidden="true">${caret(isOpen)}</span>`,
    title: subject,
    detail: `${rows.length} sent · ${opened} opened · ${clicked} clicked`,
    detailFigure: _trackAgo(lastAt),
    press: call('_trkToggle', at),
  })}<div id="trkGrp${at}" class="trk-group" ${!isOpen && 'hidden'}>${isOpen && groupRows(group)}</div>`;
}

function groupsOf(all: readonly EmailTrack[]): Group[] {
  const groups = [...Map.groupBy(all, (one) => subjectOf(one).toLowerCase()).values()].map((met) => {
    const rows = met.toSorted(({ sentAt: a = '' }, { sentAt: b = '' }) => b.localeCompare(a));
    return {
      subject: subjectOf(met[0]!),
      rows,
      opened: opensIn(rows),
      clicked: clicksIn(rows),
      lastAt: rows[0]?.sentAt ?? '',
    };
  });
  return groups.toSorted((a, b) => b.lastAt.localeCompare(a.lastAt));
}

export function _trkPaint(): void {
  const { mount, contactId, flat, shownFlat, groups, shownGroups } = _trkState;
  const figures = `${opensIn(flat)} opened · ${clicksIn(flat)} clicked`;
  const [head, rows, left, words, press] = contactId
    ? [
        `${flat.length} tracked · ${figures}`,
        flat.slice(0, shownFlat).map(_trackRowHtml),
        Math.min(rowsAtOnce, flat.length - shownFlat),
        'more',
        call('_trkMoreFlat'),
      ]
    : [
        `${flat.length} tracked across ${counted(groups.length, 'subject')} · ${figures} · click a subject to see each send`,
        groups.slice(0, shownGroups).map(_trackGroupHtml),
        Math.min(groupsAtOnce, groups.length - shownGroups),
        'more subjects',
        call('_trkMoreGroups'),
      ];
  rewriteInto(
    mount,
    html`<p class="trk-line">${head}</p>${rows}${left > 0 && button({ label: `Show ${left} ${words}`, kind: 'quiet', press })}`,
  );
}

export async function _trackListRender(mount: string, contactId = ''): Promise<void> {
  const place = document.getElementById(mount);
  if (!place) return;
  const isOther = _trkState.mount !== mount || _trkState.contactId !== contactId;
  if (!place.childElementCount || isOther) rewriteInto(mount, empty({ text: 'Loading...' }));
  // How far the user looked into the same list stays.
  const state = (_trkState = isOther ? newList(mount, contactId) : { ..._trkState });
  const answer = await ask(trackingList, { contactId: contactId || undefined });
  if (state !== _trkState) return;
  if (!answer.ok)
    return rewriteInto(mount, empty({ text: answer.error, action: tryAgain(call('_trackListRender', mount, contactId)), alert: true }));
  if (!answer.rows.length)
    return rewriteInto(mount, empty({ text: 'No tracked sends yet. HTML emails you send are tracked automatically.' }));
  Object.assign(state, { flat: answer.rows, groups: contactId ? [] : groupsOf(answer.rows) });
  _trkPaint();
}

export function _trkMoreFlat(): void {
  _trkState.shownFlat += rowsAtOnce;
  _trkPaint();
}

export function _trkMoreGroups(): void {
  _trkState.shownGroups += groupsAtOnce;
  _trkPaint();
}

export function _trkToggle(at: number): void {
  const [box, group] = [document.getElementById(`trkGrp${at}`), _trkState.groups[at]];
  if (!box || !group) return;
  box.hidden = !box.hidden;
  if (box.hidden) _trkState.opened.delete(keyOf(group));
  else _trkState.opened.add(keyOf(group));
  if (!box.hidden) rewriteInto(box.id, groupRows(group));
  rewriteInto(`trkCaret${at}`, html`${caret(!box.hidden)}`);
}

registerSection({
  type: 'tracked_mail',
  label: 'Opens and clicks',
  desc: 'Each tracked mail to the person, and what became of it',
  category: 'people',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 3 },
  fits: ['contact'],
  tables: ['email_track'],
  headerActions: ({ record }) =>
    html`${_trackBadgeHtml(record as EngagementStamps)}${button({ label: 'Sync now', icon: 'refresh', small: true, press: call('_trackSync', element) })}`,
  renderEntity: ({ _idp = '' }) => html`<div id="${_idp}trkPerson"></div>`,
  afterRender: ({ id, _idp = '' }) => void on._trackListRender(`${_idp}trkPerson`, id),
});
