import { rawLines } from '#core/shared/raw-lines.ts';
import { foreignDevices, foreignEndings, foreignRoles } from './languages.ts';

const roles =
  `chief|ceo|cfo|cto|coo|cmo|cio|president|vice president|vp|svp|evp|founder|co-founder|owner|partner|principal|director|head|manager|
  lead|supervisor|coordinator|specialist|analyst|engineer|developer|architect|designer|consultant|advisor|adviser|agent|broker|realtor|
  representative|rep|executive|associate|assistant|administrator|officer|accountant|controller|buyer|planner|strategist|scientist|
  technician|attorney|lawyer|counsel|paralegal|nurse|physician|doctor|professor|teacher|editor|writer|producer|recruiter|trainer|intern|
  sales|marketing|operations|procurement|purchasing|finance|engineering|product`.replace(/\s*\n\s*/g, '');
/** Words that stand in job titles. */
export const _SIG_TITLE_RE: RegExp = new RegExp(`(?<!\\p{L})(?:${roles}|${foreignRoles})(?!\\p{L})`, 'iu');

const streets = /\b(?:road|rd|street|st|suite|ste|floor|fl|avenue|ave|blvd|boulevard|drive|dr|lane|ln|way|p\.?o\.? box)\b/i;
const contactLabel = /^(?:office|mobile|cell|tel|phone|fax|direct|[motpew]) *[:.]/i;
const webAddress = /@|https?:|www\.|\.(?:com|net|org)\b/i;

const endings = [
  '(?:with )?(?:(?:best|kind(?:est)?|warm(?:est)?|many)\\s*)?(?:regards|rgds|wishes|thanks)|br|kr',
  rawLines`
    thanks(?: again| so much| in advance)?|thank you|thx|cheers|sincerely(?: yours)?|(?:all the )?best|warmly|
    yours (?:truly|sincerely|faithfully)|respectfully
  `,
  'have a (?:great|good|nice|lovely) (?:day|evening|week|weekend|one)',
];
const programs = 'outlook|yahoo|proton|samsung|gmail|aol|spark|superhuman|mailspring|edison|bluemail|canary|airmail|icloud|thunderbird';
const devices = [
  `sent (?:from|with|via) (?:(?:my|mail) \\w|(?:${programs})\\b)[^\\n]*|get +outlook for [^\\n]*|yahoo mail: search[^\\n]*`,
  foreignDevices,
].join('|');
/** The line by which a telephone or a mail program names itself. */
export const _DEVICE_RE: RegExp = new RegExp(`^\\s*(?:${devices})$`, 'iu');
const ending = `(?:${endings.join('|')}|${foreignEndings})`;
const and = '(?:and|und|et|y|e|en|och|og|&|/|\\|)';
/**
 * A line that ends a letter, by one phrase or by more: "Thanks and kind regards". No blank in it can be taken in two ways: a
 * line full of them would hold the reader up. The phrases stand in it once, or it would take four times as long to compile.
 */
export const _CAP_SIGNOFF_RE: RegExp = new RegExp(
  `^(?:(?=\\s*[^\\s,.!])(?:(?:^\\s*|(?!^),? ${and} )${ending})*\\s*(?:[,.!]\\s*)?|\\s*(?:${devices}))$`,
  'iu',
);
const _CAP_LABEL_RE =
  /^(?:office|mobile|cell|tel|telephone|phone|fax|direct|main|email|e-mail|web|website|linkedin|address|[motpefw])\b\s*[:.|]/i;

/** Whether a line of a signature reads as a job title. */
export function _sigTitleLine(line: string): boolean {
  const text = line.trim();
  if (text.length < 3 || text.length > 90 || !/^[\p{L}(]/u.test(text)) return false;
  if (webAddress.test(text) || contactLabel.test(text) || /\d{3}/.test(text)) return false;
  return !(/\d/.test(text) && streets.test(text)) && _SIG_TITLE_RE.test(text);
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}']+/gu) ?? [];
const namedRow = /^((?:\p{Lu}[\p{L}'’.-]+\s+){1,2}\p{Lu}[\p{L}'’.-]+)\s*[\u00b7|]\s*\S/u;

/** Whether a title found in a mail is a remark with the contact's name in it, or another person's, and must not be stored. */
export function _titleNotTheirs(title: string, contact: { firstName?: string; lastName?: string; name?: string }): boolean {
  const names = [contact.firstName, contact.lastName, ...(contact.name ?? '').split(/\s+/)].map((name) => wordsOf(name ?? '').join(''));
  const words = new Set(wordsOf(title));
  if (!title.trim() || names.some((name) => name.length >= 3 && words.has(name))) return true;
  const other = namedRow.exec(title.trim())?.[1];
  return other !== undefined && !_SIG_TITLE_RE.test(other);
}

const forms = `inc|llc|ltd|limited|gmbh|corp|corporation|company|co|group|partners|associates|holdings|plc|ag|s\\.?a|b\\.?v|university|bank|
  agency|realty|properties`.replace(/\s*\n\s*/g, '');
const organisation = new RegExp(`\\b(?:${forms})\\b`, 'i');

/** Whether a line of a signature reads as an organisation; `isOrg` knows those on file. */
export function _capIsOrgLine(line: string, isOrg: (line: string) => boolean = () => false): boolean {
  return isOrg(line) || organisation.test(line);
}

/** The title and the organisation among the lines between a person's name and what the name was found by. */
export function _capPickTitleOrg(
  given: readonly string[],
  titleShaped: (line: string) => boolean,
  isOrg: (line: string) => boolean,
): { title: string; org: string } {
  const lines = given.map((line) => line.trim()).filter(Boolean);
  const isOrgLine = (line: string): boolean => _capIsOrgLine(line, isOrg);
  const isOther = (line: string): boolean => _CAP_SIGNOFF_RE.test(line) || _CAP_LABEL_RE.test(line);
  let title = lines.find(_sigTitleLine);
  let org = lines.find((line) => line !== title && isOrgLine(line));
  title ??= lines.find((line) => line !== org && titleShaped(line) && !isOrgLine(line) && !isOther(line));
  org ??= lines.find(
    (line) => line !== title && line.length <= 60 && /^\p{Lu}/u.test(line) && !/\d|@|https?:\/\//.test(line) && !isOther(line),
  );
  return { title: title?.slice(0, 140) ?? '', org: org?.slice(0, 120) ?? '' };
}

const footerStart = /^(?:>\s*)*people on this email$/i;
const footerEnd = /(?:threaded|threading provided|messages) by zovira/i;

/** A mail's text without the list of people that the app adds: it repeats the user's own records, so nothing is learned from it. */
export function _zvFooterless(body: string): string {
  let isFooter = false;
  const kept = body.split('\n').filter((line) => {
    if (footerStart.test(line.replace(/[\u00a0\u200b-\u200d\ufeff]/g, ' ').trim())) isFooter = true;
    const isDropped = isFooter;
    if (footerEnd.test(line)) isFooter = false;
    return !isDropped;
  });
  return kept.join('\n');
}
