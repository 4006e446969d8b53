/** A lead out of the person on a mail: the form of a new one, filled. */
import { setValue } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { _zvMsgPersonOf, accountNameOfDomain, ownAddresses, partsOfPerson } from '../conversation/identity.ts';
import { firmIn } from '../conversation/firm.ts';
import { _zvCtxMsgById } from './row-acts.ts';

export interface LeadPerson {
  email: string;
  name?: string;
  /** What was typed where the account is looked for. */
  company?: string;
  dom?: string;
  /** Mail of theirs, in which they may sign with their firm's name. */
  mail?: InboxMessage | undefined;
}

/** Whom a message is with; nothing where that is the user, or nobody with an address. */
export function leadPersonOf(message: InboxMessage | undefined): { email: string; name: string } | undefined {
  const { email, name } = message ? _zvMsgPersonOf(message) : { email: '', name: '' };
  return email && !ownAddresses().includes(email) ? { email, name: name || email } : undefined;
}

/** The company of a new lead: typed words that are more than the domain, else the domain's account, else what the domain's people call it. */
export function leadCompany({ company = '', email, dom = domainOf(email), mail }: LeadPerson): string {
  const [typed, domain] = [company.trim(), dom.toLowerCase()];
  const [root = ''] = domain.split('.');
  if (typed && ![root, domain].includes(typed.toLowerCase())) return typed;
  return !domain || isFreeMail(domain) ? '' : accountNameOfDomain(domain) || firmIn(mail ? [mail] : [], domain);
}

/** Opens the form of a new lead for a message's person, or for the one given. */
export async function _zvLeadFromMail(from: { msgId: string } | LeadPerson): Promise<void> {
  const mail = 'msgId' in from ? _zvCtxMsgById(from.msgId) : from.mail;
  const person: LeadPerson | undefined = 'msgId' in from ? leadPersonOf(mail) : from;
  if (!person) return;
  const { email, name = '' } = person;
  const { first, last } = partsOfPerson(name, email);
  await on.openNewLeadModal();
  const fields = { First: first, Last: last, Email: email, Company: leadCompany({ ...person, mail }), Source: 'email' };
  for (const [field, text] of Object.entries(fields)) setValue(`newLead${field}`, text);
}

export function _zvLeadOpen(type: string, id: string): Promise<void> {
  return on._openEntityPage(type, id);
}
