/** "From the documents": what each document of an account says, below its brief. */
import { ask } from '#core/page/ask.ts';
import { call, checked } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, figure, iconButton, pill } from '#core/page/kit.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import {
  buildDigest,
  digestList,
  hideDigest,
  statuses,
  type CleanDigest,
  type DigestList,
  type DigestRow,
  type Status,
} from '../../shared/doc-digest.ts';

const chips: { readonly [status in Status]: readonly [label: string, tone: 'green' | 'amber' | 'red' | 'muted'] } = {
  fit: ['Fit', 'green'],
  partial: ['Partly', 'amber'],
  gap: ['Gap', 'red'],
  unknown: ['Not stated', 'muted'],
};
function chip(status: Status, count?: number): Html {
  const [label, tone] = chips[status] ?? chips.unknown;
  return pill(count === undefined ? label : `${count} ${label}`, tone);
}

/** The record page and the Deep Dive each have a place for the list: the one that was left stays in the window, hidden. */
const places = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('#zvDocDg')];
const accountIn = (place?: HTMLElement): string => place?.dataset['cid'] ?? '';
const accountShown = (): string => accountIn(places().find((place) => place.checkVisibility()));

const underWay = 'Reading…';
/** What was said last of the reading of an account's documents; it stands until another account is opened. */
const said = new Map<string, string>();
/** The list that was drawn last. A card that is drawn anew has it at once, so that its reader is left where they are. */
let drawn = { companyId: '', list: html`` };
const standing = new WeakMap<Element, string>();

/** A place for the list of an account, which follows. */
export function _zvDocDigestSlot(companyId: string): Html | '' {
  if (!companyId) return '';
  for (const [id, note] of said) if (id !== companyId && note !== underWay) said.delete(id);
  setTimeout(() => void _zvDocDigestLoad(companyId));
  return html`<div id="zvDocDg" data-cid="${companyId}">${drawn.companyId === companyId && drawn.list}</div>`;
}

/** Draws only into places of this very account. */
export async function _zvDocDigestLoad(companyId: string): Promise<void> {
  if (!places().some((place) => accountIn(place) === companyId)) return;
  const answer = await ask(digestList, { companyId });
  if (answer.ok) _zvDocDigestDraw(answer, said.get(companyId), companyId);
}

export function _zvDocDigestDraw({ docs, ai }: DigestList, note = '', companyId: string = accountShown()): void {
  const list = html`${_zvDocDigestHtml(docs, ai, note)}`;
  for (const place of places().filter((one) => accountIn(one) === companyId)) {
    const given = drawn.companyId === companyId && place.firstChild ? drawn.list.text : undefined;
    const stands = standing.get(place) ?? given;
    standing.set(place, list.text);
    if (stands === list.text) continue;
    const unfoldAgain = rememberFolds(place);
    place.innerHTML = list.text;
    unfoldAgain();
  }
  drawn = { companyId, list };
}

function contentOf({ summary, points, rows, counts, total }: CleanDigest): Html {
  const table = rows.map(({ need, status, how }) => html`<li>${chip(status)} <b>${need}</b>${how && ` · ${how}`}</li>`);
  const tally = statuses.filter((status) => counts[status] > 0).map((status) => chip(status, counts[status]));
  const more = total > rows.length && html`<p class="muted">${counted(total - rows.length, 'more requirement')} in the document</p>`;
  return html`${summary && html`<p>${summary}</p>`}${points.length > 0 && html`<ul>${points.map((point) => html`<li>${point}</li>`)}</ul>`}
    ${total > 0 && html`<details class="story"><summary>${counted(total, 'requirement')} ${tally}</summary><ul>${table}</ul>${more}</details>`}`;
}

function _zvDocDigestOne({ id, name, at, digest, readable, prepared, stale, hidden }: DigestRow, isReading: boolean): Html {
  const unreadable = prepared ? 'Written by zovira from the brief.' : 'No text in it to read.';
  const why = !readable ? unreadable : digest ? stale && 'Its text has changed since it was read.' : 'Not read yet.';
  const tick = { type: 'checkbox', class: 'chk', checked: hidden, onchange: call('_zvDocDigestHide', id, checked) };
  return html`<div class="doc-digest"><header><b class="cut grow">${name}</b>${figure(nearDay(at), 'muted')}
      ${readable && iconButton({ label: digest ? 'Read it again' : 'Read it', icon: 'refresh', small: true, press: call('_zvDocDigestBuild', id, true), more: { disabled: isReading } })}</header>
    ${digest && contentOf(digest)}${why && html`<p class="muted">${why}</p>`}
    <label class="tick muted"><input${attributes(tick)} />Keep out of Work Zones</label></div>`;
}

export function _zvDocDigestHtml(docs: readonly DigestRow[], ai: boolean, note = ''): Html | '' {
  if (!docs.length) return '';
  const count = docs.filter(({ readable, digest, stale }) => readable && (!digest || stale)).length;
  const isReading = note === underWay;
  const label = isReading ? underWay : count === 1 ? 'Read the document' : `Read the ${count} documents`;
  const read = ai
    ? button({ label, small: true, press: call('_zvDocDigestBuild', '', false), more: { id: 'zvDocDgBtn', disabled: isReading } })
    : html`<span class="muted">Set up AI to have these read.</span>`;
  return html`<div class="doc-digest-head"><h4>From the documents</h4><span class="grow"></span>${count > 0 && read}</div>
    <p id="zvDocDgNote" class="muted" role="status">${note}</p>${docs.map((one) => _zvDocDigestOne(one, isReading))}`;
}

/** Says how the reading of an account's documents stands, and shows them as they are by now. */
async function say(companyId: string, note: string): Promise<void> {
  said.set(companyId, note);
  await _zvDocDigestLoad(companyId);
}

/** Reads one document, or with an empty id the next ones of the account that were not read yet. */
export async function _zvDocDigestBuild(id: string, force: boolean): Promise<void> {
  const companyId = accountShown();
  if (said.get(companyId) === underWay) return;
  void say(companyId, underWay);
  const answer = await ask(buildDigest, id ? { id, force } : { companyId, force: false });
  if (!answer.ok) return say(companyId, `Could not read: ${answer.error || 'no answer'}`);
  const { read, left, failed } = answer;
  const all = [`${read} read`, left && `${left} still to read — press again`, failed && `${failed} could not be read`];
  await say(companyId, id ? 'Read.' : all.filter(Boolean).join(', '));
}

export async function _zvDocDigestHide(id: string, on: boolean): Promise<void> {
  const answer = await ask(hideDigest, { id, on });
  if (answer.ok) return;
  showToast({ kind: 'error', title: 'Not changed', msg: answer.error });
  // The tick goes back to what is stored.
  for (const place of places()) standing.set(place, '');
  await _zvDocDigestLoad(accountShown());
}
