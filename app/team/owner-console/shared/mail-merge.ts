import { firstNameOf } from '#book/contacts/shared/called-name.ts';

/** Whom a mail is written to, as far as its placeholders name them. */
export interface Recipient {
  company?: string;
  orgName?: string;
  name?: string;
  email?: string;
}
export interface Message {
  subject?: string;
  html?: string;
  text?: string;
}

const placeholder = /\{\{\s*([a-z_]\w*)\s*\}\}/gi;
const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
export const escaped = (text: string): string => text.replace(/[&<>"]/g, (mark) => marks[mark] ?? mark);

function valueOf(key: string, { company, orgName, name = '', email = '' }: Recipient): string {
  const firm = (company?.trim() || orgName || '').trim();
  const values: Record<string, string> = {
    companyName: firm,
    company: firm,
    name: name.trim(),
    firstName: firstNameOf(name),
    email: email.trim(),
  };
  return Object.hasOwn(values, key) ? (values[key] ?? '') : '';
}

/** Puts the recipient's own words in place of `{{company}}` and the like; one that can't be filled stays as it is written. */
export function fill(text: string | undefined, to: Recipient = {}, asHtml = false): string {
  return (text ?? '').replace(placeholder, (written, key: string) => {
    const value = valueOf(key, to);
    return value ? (asHtml ? escaped(value) : value) : written;
  });
}

/** Whatever still stands in two braces, each once: a misspelt `{{first name}}` too. */
export function unfilled(...texts: (string | undefined)[]): string[] {
  return [...new Set(texts.flatMap((text) => (text ?? '').match(/\{\{[^{}]*\}\}/g) ?? []))];
}

export function forCustomer(message: Message, to: Recipient): Required<Message> & { missing: string[] } {
  const filled = { subject: fill(message.subject, to), text: fill(message.text, to), html: fill(message.html, to, true) };
  return { ...filled, missing: unfilled(filled.subject, filled.html, filled.text) };
}
