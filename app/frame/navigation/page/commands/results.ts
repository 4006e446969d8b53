import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { lineHtml } from '../palette/row.ts';
import { closeCmdBar } from './open-bar.ts';
import { activateContactsPanel } from './record-chips.ts';

/** One record that a command found. */
export interface Result {
  type: string;
  id: string;
  name?: string;
  email?: string;
  jobTitle?: string;
  company?: string;
  companyId?: string;
  industry?: string;
  location?: string;
}

function place(): HTMLElement | null {
  return document.getElementById('cmdResults');
}

/** Lines that only say something: hints while typing, and how a command went. */
export function showLines(lines: (string | Html)[], alert = false): void {
  const results = place();
  if (results)
    results.innerHTML = html`${lines.map((line) => html`<p${attributes({ class: 'none', role: alert && 'alert' })}>${line}</p>`)}`.text;
}

/** Adds a record to the results; a press opens it. */
export function addResult(result: Result): void {
  const person = result.type === 'contact';
  const beside = person ? [result.jobTitle, result.company] : [result.industry, result.location];
  const own = { type: 'button', class: 'cmd-result', onclick: call('_cmdOpenResult', result) };
  const words = lineHtml(icon(person ? 'user' : 'briefcase'), result.name || result.email, beside.filter(Boolean).join(' · '));
  place()?.insertAdjacentHTML('beforeend', html`<button${attributes(own)}>${words}</button>`.text);
}

export function _cmdOpenResult(result: Result): void {
  closeCmdBar();
  const { id, name = '', email = '', company = '', companyId = '' } = result;
  if (result.type !== 'contact') return void on.openCompanyById(id);
  const [firstName = '', ...rest] = name.split(' ');
  activateContactsPanel();
  on.openEntity('contact', { contactId: id, firstName, lastName: rest.join(' '), email, company, companyId });
}
