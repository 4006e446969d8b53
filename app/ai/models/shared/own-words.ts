/** What a model writes for people outside, without what it says about it: "Here is the email:" and the like is for the user. */

import { rawLines } from '#core/shared/raw-lines.ts';

const kinds = rawLines`
  draft|e-?mail|mail|message|paragraph|reply|response|rewrite|version|follow-?up|connection (?:request|note)|note|section|post|
  entwurf|nachricht|antwort|courriel|réponse|brouillon|correo|mensaje|borrador|respuesta
`;
const about = '(?:for|to|that|which|you|based|in|with|under|written|as|about|für|an|auf|pour|à|para)';
const subjectLabel = '(?:subject|betreff|objet|asunto)';
/** "Here is the email address:" and "Here is a summary of our call:" are a mail's own words. */
const announced = new RegExp(
  rawLines`
    ^\**(?:[\p{L}’' ]{2,25}[,.!] +)?(?:here(?:['’]s| is| are)|below is|hier (?:ist|kommt)|voici|aquí (?:tienes?|está))\b[^\n:]{0,80}
    (?<!\p{L})(?:${kinds})(?!\p{L})(?=\s*[:(]| ${about}(?!\p{L}))[^\n]{0,120}: *\*{0,2}\n+
  `,
  'iu',
);
/** The text of somebody who never begins with "Here is the summary:" themselves. */
export const unannounced = (text: string): string =>
  text.replace(/^\s*\**(?:[\p{L}’' ]{2,25}[,.!] +)?(?:here(?:['’]s| is| are)|below is)\b[^.:\n]{0,120}: *\**\s*/iu, '');
const assent = new RegExp(
  rawLines`
    ^(?:sure|certainly|of course|absolutely|gladly|gerne|natürlich|bien sûr|claro)(?: thing)?[!.,:]*\s*\n+
    (?=
      [*"“]*(?:
        ${subjectLabel}|hi|hello|dear|hey|hallo|guten|lieber?|sehr geehrte[rn]?|bonjour|ch(?:er|ère)|madame|monsieur|hola|
        estimad[oa]|buen[oa]s
      )\b
    )
  `,
  'i',
);

const offer =
  /^(?:[-*_]{3,}\s*\n)?[*_(]*(?:let me know|feel free|would you like|want me to|if you(?:['’]d| would) like|i can also|i(?:['’]ve| have) kept)\b/i;
const ofTheText = new RegExp(
  rawLines`
    \b(?:
      tone|wording|phrasing|placeholders?|(?:short|long)er version|more (?:formal|casual|concise)|
      (?:adjust|tweak|revise|edit|rewrite|refine|customi[sz]e|personali[sz]e) (?:the|this) (?:draft|e-?mail|message|text)
    )\b
  `,
  'i',
);
const count = /^[[(*_ ]*(?:(?:word|character)s?(?: count)?: *~?\d+|~?\d+ (?:words|characters))[^\n]{0,12}$/i;
const rules = /^(?:-{3,}|\*{3,})\s*\n|\n\s*(?:-{3,}|\*{3,})$/g;

/** Whether the last paragraph is the model's own remark. */
const isRemark = (paragraph: string): boolean =>
  /^[-*_]{3,}$/.test(paragraph) || count.test(paragraph) || (offer.test(paragraph) && ofTheText.test(paragraph));

/** What a model wrote that put all of it into one fence, which a cut-off answer never closes. */
export const unfenced = (text: string): string => /^```[\w-]*\r?\n((?:(?!```)[^])*)(?:```)?$/.exec(text.trim())?.[1]?.trim() ?? text;

export function ownWords(answer: string): string {
  const paragraphs = answer
    .replaceAll('\r', '')
    .trim()
    .replace(announced, '')
    .replace(assent, '')
    .trim()
    .split(/\n\s*\n/);
  while (paragraphs.length > 1 && isRemark(paragraphs.at(-1)!.trim())) paragraphs.pop();
  const text = paragraphs.join('\n\n').trim().replace(rules, '').trim();
  const [, inQuotes] = /^["“]([^"“”]*)["”]$/.exec(text) ?? [];
  return (inQuotes ?? unfenced(text)).trim();
}

const labelled = new RegExp(String.raw`^[\s*]*${subjectLabel}\s?:\**(.*)\n([^]*)$`, 'i');

/** An answer that is shown as it stands, without the marks that models write though they were asked for plain text. */
export const withoutMarks = (answer: string): string =>
  answer
    .replace(/^ *#{1,6} +|\*\*/gm, '')
    .replace(/^( *)\* +/gm, '$1- ')
    .trim();

/** The same for where nothing can be set slanted or followed: a link gives its address. */
export const plainWords = (answer: string): string =>
  withoutMarks(answer)
    .replace(/(?<![\p{L}\p{N}*])\*(?=[^\s*])([^*\n]*[^\s*])\*(?![\p{L}\p{N}*])/gu, '$1')
    .replace(/\[([^[\]\n]+)\]\((https?:\/\/[^\s()]+)\)/gi, (_, label: string, url: string) =>
      url.includes(label) ? url : `${label} (${url})`,
    );

/** The subject that a model put above a mail, which may be empty, and the mail as plain text. */
export function mailIn(text: string): { subject: string; body: string } {
  const [, subject = '', body = text] = labelled.exec(text) ?? [];
  return { subject: withoutMarks(subject), body: withoutMarks(body) };
}

const refused = '(?:(?:assist|help)(?: you)? with (?:that|this)|write|draft|comply|create|generate|fulfil)';
/** What a model says in place of a text that it won't write. "Sorry that this draft comes late" is a seller's own. */
export const declined: RegExp = new RegExp(
  rawLines`
    ^(?:[^.!?\n]{0,20}\b(?:sorry|afraid|apologi[sz]e)\b[^.!?\n]{0,12}\b|unfortunately,? )?(?:i(?:['’]m| am)? )?
    (?:can(?:['’]t|not)|won['’]t|(?:un|not )able to) ${refused}|
    \bas an? (?:(?:large )?language model|ai(?: language)?(?: model| assistant)?),? i\b
  `,
  'i',
);

const yours = '(?:ihr|dein|mein)(?:e[nrs]?)?|votre|vos|tu|su|mi';
const blanks = rawLines`
  (?:your|insert|add|enter|confirm|specify|recipient|${yours})\b[^\]\n<>]{0,60}|
  (?:name|nom|nombre) (?:de[rsl]?|du|ihre[rs]|deine[rs])\b[^\]\n<>]{0,40}|(?:vor|nach|firmen)name|datum|uhrzeit|betrag|preis|
  (?:pr[ée])?nom|montant|nombre|fecha|importe|(?:(?:the )?(?:first|last|full|company|client|customer|product|contact)[ _-]?)?name|
  company|date|time|day|link|url|amount|price|phone number|answer|(?:PERSON|EMAIL|PHONE)_\d+
`;
const blank = new RegExp(String.raw`\[(?:${blanks})\](?!\()`, 'gi');

/** What a text leaves for its writer to fill in, such as "[Your Name]" and "[confirm: the price]". */
export const leftBlank = (text: string): string[] => [...new Set(text.match(blank))];

const ofSender = String.raw`\[(?:your|my|(?:the )?sender(?:['’]s)?|${yours})`;
const nameOfSender = new RegExp(
  String.raw`${ofSender} (?:(first |vor|pr[ée](?=nom))|full |vollständiger )?(?:name|nom|nombre)(?: complet| completo)?\]`,
  'gi',
);
const firmOfSender = new RegExp(
  String.raw`${ofSender} (?:company|organi[sz]ation|firm|firma|firmenname|unternehmen|entreprise|société|empresa)(?:['’]s)?(?: name)?\]`,
  'gi',
);
const ofSignature = new RegExp(
  rawLines`
    ^[ *_]*(?:
      ${ofSender} (?:job )?(?:
        title|position|role|phone|e-?mail|contact|website|signature|linkedin|titel|funktion|telefon|kontakt|webseite|signatur|poste|
        fonction|titre|téléphone|numéro|coordonnées|cargo|puesto|teléfono|correo
      )[^\]\n]{0,30}\]|
      \[(?:contact information|phone number|signature)\]
    )[ *_]*(?:\n|$)
  `,
  'gim',
);

/** Puts the sender's name and firm where a model left them open; the rest of a signature is added to every mail. */
export function signed(text: string, { name, company }: { name: string; company: string }): string {
  return text
    .replace(ofSignature, '')
    .replace(nameOfSender, (left, first?: string) => (first ? name.split(' ')[0] : name) || left)
    .replace(firmOfSender, (left) => company || left)
    .trimEnd();
}

/** The argument of a tool in which a model wrote its line breaks as signs. A path such as C:\\new holds none. */
export const withBreaks = (text: string): string =>
  text.includes('\n') ? text : text.replace(/(?<=[,!?]|\p{L}\.|\\n)\\n|\\n(?=\\n|[-*•] |\d+[.)] )/gu, '\n');
