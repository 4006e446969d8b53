import { _domainBrand } from '#core/shared/domain.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import { noAnswerAddress } from '../../shared/no-answer.ts';
import { typedAs, typedIn } from '../../shared/reading/form-fields.ts';
import { subjectPrefixes } from '../../shared/reading/languages.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';

/** "Questions? Use our contact form" stands below what a shop writes of an order. */
const invites = '(?<!\\b(?:us(?:e|ing)|visit|complete|fill (?:in|out)|us (?:via|through|with|at|by)) (?:our|the|this) (?:online )?)';
const ofForm = new RegExp(
  [
    `${invites}\\b(?:contact|web(?:site)?|inquiry|enquiry|quote|request) form\\b|\\bform (?:submission|entry|response)`,
    rawLines`
      (?:message|inquiry|enquiry|submission|lead) (?:from|through|via) (?:your|the|our) (?:web ?)?site|
      ^website (?:inquiry|enquiry|message)$|
      ^(?:this is an enquiry e-?mail|dies ist eine (?:anfrage|e-mail)[-\w]*) (?:via|über|von) http
    `,
    'sent (?:you )?a message (?:using|through|via) (?:your|the|our) contact form',
    // Portals pass on what somebody asks about a home or an offer there.
    rawLines`
      \bnew (?:buyer |seller |property |sales )?(?:lead|inquiry|enquiry)\b|
      \b(?:wants? to|requests?|requested)(?: an?)? (?:tour|showing|viewing|visit)\b
    `,
    'kontaktformular|formulaire de contact|formulario de contacto|modulo di contatto|contactformulier|formulário de contato',
    'formularz\\p{L}* kontaktow|форм\\p{L}+ обратной связи|заявка с сайта',
  ].join('|'),
  'imu',
);
const asked = typedAs(
  'message|comments?|questions?|nachricht|mensaje|messaggio|bericht|anfrage|wiadomość|сообщение|(?:お問い?合わ?せ)?内容|ご質問|留言|内容',
  String.raw`\S`,
);
/** Which sender is a site, and no colleague who passes a visitor's words on. */
const ofSite = new RegExp(
  rawLines`
    ^(?:
      wordpress|web\w*|www|sites?|forms?(?:[-_.]\w+)*|formular|contact|kontakt|info|admin|office|mail|mailer|leads?|
      notifications?|(?:e|i)nquir(?:y|ies)
    )$
  `,
  'i',
);
/** Whether an address is a site's, or that of a service which passes on what visitors write. */
export const isSiteAddress = (address: string): boolean => ofSite.test(address.replace(/@.*/, '')) || noAnswerAddress(address);

/** A shop lists its customer in the same way. */
const ofOrder = /\b(?:order|invoice|receipt|payment|bestellung|rechnung|commande|facture|pedido)\b/i;

export interface FormMail {
  /** As a From line. */
  visitor: string;
  /** The user's own website sent it, and no stranger who gives somebody else's address. */
  isOwnSite: boolean;
}

const isSameFirm = (one = '', other = ''): boolean => !isFreeMail(one) && _domainBrand(one).dom === _domainBrand(other).dom;

/** Whether the mail lists what its visitor typed. A newsletter may name its writer in the same way, but nobody typed a message there. */
function listsVisitor(body: string, typed: ReturnType<typeof typedIn>, answered: string | undefined, isList: boolean): boolean {
  if (!typed.name || !typed.email || (answered && typed.email !== answered)) return false;
  return (answered !== undefined && !isList) || asked.test(body);
}

/** What a visitor wrote into a website's form: the site sends it as a mail of its own, and answers go to the visitor. */
export function formMailOf({ headers, body }: Pick<ParsedMessage, 'headers' | 'body'>, account: string): FormMail | undefined {
  const [[sender], answers] = [_emailHeaderAddrs(headers.get('from')), _emailHeaderAddrs(headers.get('reply-to'))];
  const subject = headers.get('subject') ?? '';
  if (!sender || subjectPrefixes.test(subject)) return undefined;
  const [answered] = answers.filter(({ email }) => email !== sender.email);
  const own = account.toLowerCase();
  // Most mail ends here, before its text is looked through.
  if (!answered && sender.email !== own && !isSiteAddress(sender.email)) return undefined;
  const typed = typedIn(body);
  // Some type two addresses into one field.
  if (answers.length > 1 && answers[0]?.email !== typed.email) return undefined;
  const isList = headers.has('list-unsubscribe');
  const isForm =
    (!ofOrder.test(subject) && listsVisitor(body, typed, answered?.email, isList)) || (!isList && ofForm.test(`${subject}\n${body}`));
  // Many sites name the visitor only among what was typed, and some visitors give no name there but their address once more.
  const isLetter = Boolean(typed.name) || (ofForm.test(subject) && asked.test(body));
  const visitor = answered ?? { name: '', email: isLetter ? typed.email : '' };
  if (!isForm || !visitor.email || visitor.email === own || noAnswerAddress(visitor.email)) return undefined;
  const [site, home, theirs] = [sender.email, account, visitor.email].map(_domainFromEmail);
  // A shop's notices come from a subdomain of its own.
  if (isSameFirm(theirs, site) || isSameFirm(theirs, home)) return undefined;
  const name = (visitor.name || typed.name).replaceAll('"', '');
  return {
    visitor: name ? `"${name}" <${visitor.email}>` : visitor.email,
    isOwnSite: sender.email === own || (site === home && !isFreeMail(site ?? '')),
  };
}
