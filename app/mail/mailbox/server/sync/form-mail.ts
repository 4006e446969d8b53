import { _domainBrand } from '#core/shared/domain.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import { noAnswerAddress } from '../../shared/no-answer.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';

/** "Questions? Use our contact form" stands below what a shop writes of an order. */
const invites = '(?<!\\b(?:us(?:e|ing)|visit|complete|fill (?:in|out)|us (?:via|through|with|at|by)) (?:our|the|this) (?:online )?)';
const ofForm = new RegExp(
  [
    `${invites}\\b(?:contact|web(?:site)?|inquiry|enquiry|quote|request) form\\b|\\bform (?:submission|entry|response)`,
    '(?:message|inquiry|enquiry|submission) (?:from|through|via) (?:your|the|our) (?:web ?)?site',
    'kontaktformular|formulaire de contact|formulario de contacto|modulo di contatto|contactformulier|formulário de contato',
  ].join('|'),
  'i',
);
const named =
  /^[ \t]*(?:your |full |ihr |votre )?(?:name|from|von|nom|nombre|naam|nome)[ \t]*:[ \t]*(\p{L}[^<>@:\n]{1,60}?)[ \t]*(?:<|$)/imu;

export interface FormMail {
  /** As a From line. */
  visitor: string;
  /** The user's own website sent it, and no stranger who gives somebody else's address. */
  isOwnSite: boolean;
}

/** What a visitor wrote into a website's form: the site sends it as a mail of its own, and answers go to the visitor. */
export function formMailOf({ headers, body }: Pick<ParsedMessage, 'headers' | 'body'>, account: string): FormMail | undefined {
  const [sender, ...others] = ['from', 'reply-to'].flatMap((name) => _emailHeaderAddrs(headers.get(name)));
  const [visitor] = others;
  if (!sender || !visitor || others.length > 1 || headers.has('list-unsubscribe') || !ofForm.test(`${headers.get('subject')}\n${body}`))
    return undefined;
  const [site, own, theirs] = [sender.email, account, visitor.email].map(_domainFromEmail);
  // A shop's notices come from a subdomain of its own.
  if (_domainBrand(theirs ?? '').dom === _domainBrand(site ?? '').dom || theirs === own || noAnswerAddress(visitor.email)) return undefined;
  const name = (visitor.name || named.exec(body)?.[1] || '').replaceAll('"', '');
  return {
    visitor: name ? `"${name}" <${visitor.email}>` : visitor.email,
    isOwnSite: sender.email === account.toLowerCase() || (site === own && !isFreeMail(site ?? '')),
  };
}
