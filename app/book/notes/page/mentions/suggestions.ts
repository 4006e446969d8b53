import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { placeFor, topmost } from '#core/page/kit/float.ts';
import { tellMarked } from '#core/page/kit/marked-option.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { recordSearch, type RecordHit } from '#book/search/shared/record-search.ts';
import { _mentionRenderChips } from './chips.ts';
import { _mentionGet } from './lists.ts';

const mostShown = 10;

function secondLine({ sub, scoped, via }: RecordHit): Html {
  const near = scoped && via ? `via ${via}` : '';
  return html`<span class="${near ? 'near' : 'muted'}">${[sub !== via && sub, near].filter(Boolean).join(' · ')}</span>`;
}

function oneHit(hit: RecordHit, at: number): Html {
  const { entityType, id, name, entityLabel } = hit;
  const own = {
    type: 'button',
    role: 'option',
    tabindex: -1,
    'aria-selected': String(at === 0),
    onmousedown: call('_mentionSelect', entityType, id, name),
  };
  return html`<button${attributes(own)}><span class="grow"><span class="cut">${name}</span>${secondLine(hit)}</span><span class="kind">${entityLabel || entityType}</span></button>`;
}

export function _mentionGroupHead(text: string): Html {
  return html`<h3 role="presentation">${text}</h3>`;
}

function listOf(hits: RecordHit[]): Html {
  const firstNear = hits.findIndex(({ scoped }) => scoped);
  const firstFar = firstNear < 0 ? -1 : hits.findIndex(({ scoped }) => !scoped);
  return html`${hits.map((hit, at) => [
    at === firstNear && _mentionGroupHead('On this account and its records'),
    at === firstFar && _mentionGroupHead('Everywhere else'),
    oneHit(hit, at),
  ])}`;
}

const says = (text: string): Html => html`<p>${text}</p>`;

/** Looks for the records that are meant, and offers them. What was typed on meanwhile has a search of its own. */
export async function _mentionSearch(query: string): Promise<void> {
  const active = on._mentionActive;
  if (!active) return;
  const { scope } = active;
  if (query.length < 2 && !scope) return _mentionShowDD(says('Type 2+ letters to search…'));
  const answer = await ask(recordSearch, { q: query, ...(scope && { scope }) });
  if (on._mentionActive !== active || !answer.ok) return;
  const hits = answer.results.slice(0, mostShown);
  const none = query.length >= 2 ? 'No matches' : 'Nobody on this record yet — type 2+ letters to search everything';
  _mentionShowDD(hits.length ? listOf(hits) : says(none));
}

function dropdown(): HTMLElement {
  const known = document.getElementById('mentionDD');
  if (known) return known;
  const made = document.createElement('div');
  made.id = 'mentionDD';
  made.className = 'menu float';
  made.popover = 'manual';
  made.role = 'listbox';
  made.ariaLabel = 'Records to tag';
  // The box keeps the focus and the caret.
  made.addEventListener('mousedown', (press) => press.preventDefault());
  return made;
}

export function _mentionShowDD(content: Html): void {
  const box = document.getElementById(on._mentionActive?.elementId ?? '');
  if (!box) return;
  const shown = dropdown();
  if (shown.parentElement !== topmost()) topmost().append(shown);
  shown.innerHTML = content.text;
  tellMarked(box, shown);
  if (!shown.matches(':popover-open')) shown.showPopover();
  const { left, top } = placeFor(box.getBoundingClientRect(), shown.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
  shown.style.left = `${_zvZfix(left)}px`;
  shown.style.top = `${_zvZfix(top)}px`;
}

export function areSuggestionsOpen(): boolean {
  return document.querySelector('#mentionDD:popover-open') !== null;
}
export function hideSuggestions(): void {
  if (!areSuggestionsOpen()) return;
  document.getElementById('mentionDD')?.hidePopover();
  for (const box of document.querySelectorAll('[aria-controls=mentionDD]')) tellMarked(box, null);
}

/** Puts the chosen record into the text and among those that the box tags. */
export function _mentionSelect(type: string, id: string, label: string): void {
  const active = on._mentionActive;
  const box = document.getElementById(active?.elementId ?? '') as HTMLTextAreaElement | null;
  if (!active || !box) return;
  box.setRangeText(`@${label} `, active.at, box.selectionStart, 'end');
  box.focus();
  const tagged = _mentionGet(active.key);
  if (!tagged.some((one) => one.type === type && String(one.id) === String(id))) tagged.push({ type, id, label });
  on._mentionActive = null;
  hideSuggestions();
  _mentionRenderChips(active.key);
  // Whoever keeps what is typed hears of it.
  box.dispatchEvent(new Event('input', { bubbles: true }));
}

/** While suggestions show, arrows move along them, Enter and Tab take one, Escape puts them away. */
export function takeKey(press: KeyboardEvent): void {
  if (!areSuggestionsOpen()) return;
  const hits = [...document.querySelectorAll<HTMLElement>('#mentionDD [role=option]')];
  const now = hits.findIndex((hit) => hit.ariaSelected === 'true');
  const step = { ArrowDown: 1, ArrowUp: -1 }[press.key];
  if (step && hits.length) {
    for (const hit of hits) hit.ariaSelected = 'false';
    const next = hits[(now + step + hits.length) % hits.length];
    if (next) next.ariaSelected = 'true';
    next?.scrollIntoView({ block: 'nearest' });
    tellMarked(document.activeElement, document.getElementById('mentionDD'));
  } else if ((press.key === 'Enter' || press.key === 'Tab') && hits[now])
    hits[now].dispatchEvent(new MouseEvent('mousedown', { cancelable: true }));
  else if (press.key === 'Escape') hideSuggestions();
  else return;
  press.preventDefault();
  press.stopPropagation();
}
