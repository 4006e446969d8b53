/** The box of the assign bar, which finds a company as its name is typed. The server searches: a book may hold a hundred thousand. */
import { ask } from '#core/page/ask.ts';
import { call, event } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { findAccounts, type AccountChoice } from '../../shared/routes.ts';
import { byId } from '../lists/frame.ts';

/** The company last picked; it counts only while the box shows its name. */
let _inboxCompChoice: AccountChoice | undefined;
let _inboxCompShown: AccountChoice[] = [];
let _inboxCompActive = -1;
let lookups = 0;

const box = (): HTMLInputElement | null => byId('inbAssignInput');
const plain = (text = ''): string => text.trim().toLowerCase();

function setShown(shown: boolean): void {
  byId('inbCompDD')?.toggleAttribute('hidden', !shown);
  box()?.setAttribute('aria-expanded', String(shown));
}

export function _inboxCompHide(): void {
  setShown(false);
}

export async function _inboxCompLookup(text: string): Promise<void> {
  const lookup = ++lookups;
  const q = text.trim();
  const answer = q ? await ask(findAccounts, { q }) : undefined;
  const list = byId('inbCompDD');
  if (!list || lookup !== lookups) return;
  _inboxCompShown = answer?.ok ? answer.companies : [];
  _inboxCompActive = _inboxCompShown.length ? 0 : -1;
  setShown(document.activeElement === box());
  if (_inboxCompShown.length) return _inboxCompRender();
  const note = answer ? (answer.ok ? 'No match' : answer.error) : 'Type to find a company…';
  list.innerHTML = html`<p class="muted">${note}</p>`.text;
}

export function _inboxCompRender(): void {
  const list = byId('inbCompDD');
  if (!list) return;
  const entries = _inboxCompShown.map(({ id, name }, at) => {
    const own = {
      id: `inbComp${at}`,
      'data-i': at,
      'data-cid': id,
      onmousedown: call('_inboxCompPick', id, event),
      onmouseenter: call('_inboxCompHover', at),
    };
    return html`<div class="inbCompItem cut" role="option"${attributes(own)}>${name}</div>`;
  });
  list.innerHTML = html`${entries}`.text;
  _inboxCompHover(_inboxCompActive);
  list.children[_inboxCompActive]?.scrollIntoView({ block: 'nearest' });
}

/** Moves the highlight in place: a new list would lose a click that has begun. */
export function _inboxCompHover(index: number): void {
  _inboxCompActive = index;
  document.querySelectorAll('.inbCompItem').forEach((entry, at) => entry.setAttribute('aria-selected', String(at === index)));
  box()?.setAttribute('aria-activedescendant', `inbComp${index}`);
}

export function _inboxCompKey(press: KeyboardEvent): void {
  if (press.key === 'Escape') return setShown(false);
  const active = _inboxCompShown[_inboxCompActive];
  if (byId('inbCompDD')?.hidden !== false || !active) return;
  if (press.key === 'Enter') return _inboxCompPick(active.id, press);
  const step = { ArrowDown: 1, ArrowUp: -1 }[press.key];
  if (!step) return;
  press.preventDefault();
  _inboxCompActive = Math.max(0, Math.min(_inboxCompShown.length - 1, _inboxCompActive + step));
  _inboxCompRender();
}

export function _inboxCompPick(id: string, press?: Event): void {
  // The box keeps the focus.
  press?.preventDefault();
  const [company, input] = [_inboxCompShown.find((one) => one.id === id), box()];
  if (!company || !input) return;
  _inboxCompChoice = company;
  input.value = company.name;
  input.focus();
  lookups += 1;
  setShown(false);
}

/** The company that the box names now, in whole; empty for a part of a name. */
export function _inboxResolveCompany(): string {
  const typed = plain(box()?.value);
  return (typed && [_inboxCompChoice, ..._inboxCompShown].find((company) => plain(company?.name) === typed)?.id) || '';
}
