import { rawLines } from '#core/shared/raw-lines.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { spelledOut } from '../sentence-end.ts';
import { norm, readCard } from './card.ts';
import { extractDate, type FoundDate } from './day.ts';
import { extractIntent, type About, type Intent } from './intent.ts';
import {
  companyName,
  contactName,
  findCompanyInText,
  findContactInText,
  matchCompany,
  matchContact,
  plain,
  spokenName,
  type KnownCompany,
  type KnownContact,
} from './names.ts';

/** What a note names: records that the book holds, and ones that it lacks. */
export interface ParsedNote extends About {
  person: { id?: string; name: string };
  company: { id?: string; name: string };
  newPerson?: { name: string; title: string; companyName: string };
  newCompany?: { name: string };
  date: FoundDate | null;
  intent: Intent | null;
}

const word = String.raw`(?!I\b|\p{L}*day\b)\p{Lu}[\p{L}\p{N}'’-]*`;
const firm = String.raw`(?:St\. )?${word}(?: (?:& )?${word}){0,3}`;
/** "Weber Bau GmbH" and "Smith & Sons" are called too, and are nobody's name. */
const legalForm = '(?:GmbH|AG|KG|OHG|UG|SE|Inc|Corp|Corporation|LLC|LLP|Ltd|Limited|PLC|plc|BV|SA|SARL|Srl)';
const legalFirm = String.raw`${word}(?: (?:& )?${word}){0,3}? (?:${legalForm}|& (?:Co|Sons|Söhne|Partners?|Associates)(?:\.? ${legalForm})?)(?![\p{L}\p{N}])`;
const fullName = String.raw`${word}(?: (?:(?:al|bin|da|de|del|den|der|di|dos|du|la|le|ter|van|von) ){0,2}${word}){0,2}`;
/** Whoever is one is of a firm; a director may be of sales. */
const headOfFirm = String.raw`(?:\bC[A-Z]O|\b(?:[Oo]wner|[Ff]ounder|(?<![Vv]ice[ -])[Pp]resident))`;
/** "Met Dana Whitfield, head of purchasing at Harbor Foods". */
const metSomebody = new RegExp(
  rawLines`
    \b(?:
      [Mm]et(?: with)?|(?<!\b(?:deal|opportunity|opp|account|company|firm|project|is|are|was) )[Cc]alled|
      (?:[Cc]all|[Cc]offee|[Ll]unch|[Dd]inner|[Bb]reakfast|[Cc]hat) with|[Rr]an into|(?:[Ss]poke|[Tt]alked) (?:to|with)|
      [Ii]ntroduced to|[Nn]ew (?:lead|contact|client|customer|buyer|prospect):?
    ) (?:
      (?<firm>${legalFirm})|
      (?:(?:Dr|Mrs?|Ms|Prof|Herr|Frau)\.? )?(?<person>${fullName})(?<other> (?:and|&) ${word} ${word})?
      (?:(?:(?:,| \(| [-–—]) ?(?<title>[^,.()\n]{2,40}?),?)? (?:at|from|(?<=${headOfFirm} )of) (?<company>${firm}))?
    )
  `,
  'u',
);
const metFirm = new RegExp(String.raw`\b(?:[Mm]eeting|[Dd]emo|[Vv]isit) (?:with|at|to) (?<name>${firm})`, 'u');
const wentSomewhere = new RegExp(String.raw`\b(?:[Vv]isited|[Ss]topped by|[Nn]ew account:?) (?<company>${firm})`, 'u');

/** "Call with Legal" and "spoke to the CEO of Acme" name a place in a firm, and "met Lisa's boss" somebody else. */
const noPerson = new RegExp(
  rawLines`
    ^(?:
      (?:customer )?(?:support|service|success)|legal|finance|accounting|accounts payable|billing|hr|it|sales|marketing|procurement|
      purchasing|operations|ops|engineering|reception|c[a-z]o|vp|mom|dad|.*['’]s
    )$
  `,
  'i',
);

interface Written {
  person: string;
  title: string;
  company: string;
  /** Of "Tom and Lisa Miller" Tom alone is the person, and has no last name. */
  couple: string;
}

/** The person, title and firm as the note writes them: on a card at its top, else in its sentences. */
function writtenIn(given: string, selfNames: readonly string[]): Written {
  const text = spelledOut(given);
  const card = readCard(text, { selfNames });
  const said = { person: '', title: '', company: '', ...wentSomewhere.exec(text)?.groups };
  const { firm: called, other, ...met } = metSomebody.exec(text)?.groups ?? {};
  if (called) said.company = called;
  if (noPerson.test(met['person'] ?? '')) delete met['person'];
  if (!selfNames.map(norm).includes(norm(met['person']))) Object.assign(said, onlyFilled(met));
  const couple = other && !card.person && said.person && !said.person.includes(' ') ? said.person + other : '';
  return { person: card.person || said.person, title: card.title || said.title, company: card.company || said.company, couple };
}

/** "Nordwind wants a quote" is about Nordwind GmbH, where no other firm is called so. */
function calledInShort(text: string, companies: readonly KnownCompany[]): KnownCompany | null {
  const short = companies.map((one) => ({ id: one.id, name: withoutLegalForm(companyName(one), 1) }));
  return matchCompany(findCompanyInText(text, short)?.name, companies);
}

/**
 * Reads a note against the records that it may be about. `contacts` holds everybody whose first name it writes, or two of
 * them where there are more: that is enough to tell that nobody alone is meant.
 */
export function parseNote(
  text: string,
  now: Date,
  companies: readonly KnownCompany[],
  contacts: readonly KnownContact[],
  selfNames: readonly string[] = [],
): ParsedNote {
  const written = writtenIn(text, selfNames);
  const named = matchCompany(written.company, companies);
  const found = named ?? findCompanyInText(text, companies);
  const likely = found ?? calledInShort(text.replace(written.person, ' '), companies);
  const person = matchContact(written.person, contacts, likely?.id) ?? findContactInText(text, contacts, likely?.id);
  const heard = written.person || (metFirm.exec(spelledOut(text))?.groups?.['name'] ?? '');
  const isKnown = contacts.some((contact) => {
    const [one, other] = [plain(spokenName(contact)), plain(heard)];
    return `${one} `.startsWith(`${other} `) || `${other} `.startsWith(`${one} `) || one.endsWith(` ${other}`);
  });
  const isFirm = companies.some((company) => matchCompany(written.person, [company]));
  // "Called Harlow" is about the one firm whose name begins so, unless somebody is called so too.
  const spoken = isKnown || written.company ? null : matchCompany(heard, companies);
  const isShort = spoken && norm(companyName(spoken)).startsWith(norm(heard));
  const company = found ?? companies.find(({ id }) => id === person?.companyId) ?? likely ?? (isShort ? spoken : undefined);
  return {
    person: { ...(person && { id: person.id }), name: person ? contactName(person) : '' },
    company: { ...(company && { id: company.id }), name: company ? companyName(company) : '' },
    ...(written.person &&
      !isKnown &&
      !isFirm && {
        newPerson: { name: (!person && written.couple) || written.person, title: written.title, companyName: written.company },
      }),
    ...(written.company && !named && { newCompany: { name: written.company } }),
    date: extractDate(text, now),
    intent: extractIntent(text),
  };
}
