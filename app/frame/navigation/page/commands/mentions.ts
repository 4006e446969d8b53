import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _zvUiMode } from '../mode.ts';
import { finders } from '../palette/cache.ts';
import { lineHtml } from '../palette/row.ts';

/** A record that can be named after an @. */
export interface Mention {
  /** The name as it is put into the command. */
  value: string;
  type: 'contact' | 'company' | 'opportunity';
  companyId?: string;
  contactId?: string;
  email?: string;
  domain?: string;
  oppId?: string;
  /** Tells apart two of one name: where somebody works, whose a deal is. */
  at?: string | undefined;
}

export let _cmdMentionItems: Mention[] = [];
/** The highlighted one, −1 for none. */
export let _cmdMentionIdx = -1;
export let _cmdSearchTimer: ReturnType<typeof setTimeout> | undefined;
/** The last one chosen: a command that names it doesn't search again. */
export let _cmdSelectedEntity: Mention | null = null;

/** A command word after the name ends the mention. */
const ending = /^(change|set|update|note|activity)$/i;
const icons: Record<Mention['type'], IconKey> = { contact: 'user', company: 'building', opportunity: 'handshake' };

const list = (): HTMLElement | null => document.getElementById('cmdMentionList');
const input = (): HTMLInputElement | null => document.querySelector('#cmdInput');

/** Follows what is typed after the last @ with a search, 200 ms after the last change. */
export function followMention(typed: string): void {
  clearTimeout(_cmdSearchTimer);
  const at = typed.lastIndexOf('@');
  const query = typed.slice(at + 1).trim();
  if (at < 0 || !query || query.split(/\s+/).some((word) => ending.test(word))) return hideCmdMentions();
  _cmdSearchTimer = setTimeout(() => void searchCmdMentions(query), 200);
}

export async function searchCmdMentions(query: string): Promise<void> {
  const answer = await ask(contactSearch, { page: 1, pageSize: 5, includePartner: 1, q: query, sort: 'name', mode: _zvUiMode() });
  const people = 'contacts' in answer ? answer.contacts : [];
  // a later key has moved on
  if (!input()?.value.includes(query)) return;
  _cmdMentionItems = [
    ...people.map((contact): Mention => ({
      value: displayName('contact', contact) || contact.id,
      type: 'contact',
      contactId: contact.id,
      email: contact.email ?? '',
      companyId: contact.companyId ?? '',
      at: contact.company || contact.email,
    })),
    ...finders.companies
      .best(query, 4, 2)
      .map(({ id, name, domain }): Mention => ({ value: name, type: 'company', companyId: id, domain })),
    ...finders.opps.best(query, 3, 2).map(({ id, name, companyId, company }): Mention => ({
      value: name ?? id,
      type: 'opportunity',
      oppId: id,
      companyId: companyId ?? '',
      at: company,
    })),
  ];
  _cmdMentionIdx = -1;
  drawMentions();
}

function drawMentions(): void {
  const place = list();
  if (!place) return;
  const one = ({ value, type, at: whose }: Mention, at: number) =>
    html`<div${attributes({ role: 'option', id: `cmdMention-${at}`, onclick: call('selectCmdMention', at) })}>
      ${lineHtml(icon(icons[type]), value, whose || type)}
    </div>`;
  place.innerHTML = html`${_cmdMentionItems.map(one)}`.text;
  place.hidden = !_cmdMentionItems.length;
  highlightCmdMention();
}

export function hideCmdMentions(): void {
  _cmdMentionItems = [];
  _cmdMentionIdx = -1;
  const place = list();
  if (place) place.hidden = true;
  input()?.removeAttribute('aria-activedescendant');
}

export function highlightCmdMention(): void {
  list()
    ?.querySelectorAll('[role=option]')
    .forEach((row, at) => {
      row.classList.toggle('on', at === _cmdMentionIdx);
      row.ariaSelected = String(at === _cmdMentionIdx);
    });
  input()?.setAttribute('aria-activedescendant', `cmdMention-${_cmdMentionIdx}`);
}

/** Puts the name in place of what was typed after the @. */
export function selectCmdMention(index: number): void {
  const chosen = _cmdMentionItems[index];
  const field = input();
  if (!chosen || !field) return;
  field.value = `${field.value.slice(0, field.value.lastIndexOf('@') + 1)}${chosen.value} `;
  field.focus();
  hideCmdMentions();
  _cmdSelectedEntity = chosen;
}

/** The keys that belong to the list while it shows; true when one was used. */
export function mentionKey(key: string): boolean {
  if (!_cmdMentionItems.length || list()?.hidden !== false) return false;
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    _cmdMentionIdx = Math.max(0, Math.min(_cmdMentionItems.length - 1, _cmdMentionIdx + (key === 'ArrowDown' ? 1 : -1)));
    highlightCmdMention();
    return true;
  }
  if ((key !== 'Enter' && key !== 'Tab') || _cmdMentionIdx < 0) return false;
  selectCmdMention(_cmdMentionIdx);
  return true;
}
