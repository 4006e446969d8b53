/** What a single line of a signature, a list or a page is: a person, their post, a firm or its website. */
import { domOf } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { beforeCredentials } from '#book/contacts/shared/name-marks.ts';
import { _personNameStrip } from '#book/contacts/shared/person-name.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { greetsSomebody } from '#mail/mailbox/shared/reading/greeting.ts';
import { foreignRoles } from '#mail/mailbox/shared/reading/languages.ts';
import { _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';

const englishJobs =
  `chief|c[efimot]o|president|vp|director|manager|head of|lead(?! (?:from|via|form|source)\\b)|engineer|consultant|partner|founder|owner|buyer|sales|
  purchasing|procurement|analyst|officer|assistant|coordinator|specialist|representative|executive|supervisor|attorney|professor|editor|agent|
  broker|realtor|architect|developer|designer|secretary|treasurer`.replace(/\s*\n\s*/g, '');
const jobWords = new RegExp(`(?<!\\p{L})(?:${englishJobs}|${foreignRoles})(?!\\p{L})`, 'iu');
const person = /^\p{Lu}[\p{L}'’.-]*(?: (?:\p{Lu}[\p{L}'’.-]*|v[ao]n|de[lnrs]?|d[aiu]|dos|della|la|le|te[nr]|zu[mr]?|bin|al)){1,4}$/u;
/** "山田 太郎", but no department and no post. */
const eastern =
  /^(?!.*(?:会社|[部課室係長]$))[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]{1,4}[ \u3000][\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]{1,4}$/u;
/** What strokes and dots keep apart on one line: "Harlow GmbH | Am Hafen 12 | 27472 Cuxhaven". */
export const betweenStrokes = (line: string): string[] => line.split(/\s*[|·•]\s+/);

/** A firm's name ends in its legal form. */
export function isFirm(line: string): boolean {
  const canon = _coNameCanon(line);
  return (
    line.length <= 60 &&
    !/^["“„]/.test(line) &&
    canon !== '' &&
    canon.split(' ').length < comparable(line.replace(/[.,]/g, ' ')).split(' ').length &&
    !/[!?:]/.test(line) &&
    // Denver, CO is a place.
    !/,\s?CO$/.test(line)
  );
}

/** "Subject: New buyer" and "Attendees: Ann Lee (VP), Ben Orr" are nobody's post. */
export const isJob = (line: string): boolean => line.length <= 80 && jobWords.test(line) && !/\S@|[!?]|^[\p{L} ]{2,20}:/u.test(line);
/** What a page's menu leads to, and who wrote an article. */
export const ofMenu: RegExp = /\b(?:home|about|services|products|contact|login|support|privacy|careers)\b|^by /i;
export const isPerson = (line: string): boolean =>
  !ofMenu.test(line) &&
  !greetsSomebody(line) &&
  (person.test(line) || eastern.test(line)) &&
  !isJob(line) &&
  !isFirm(line) &&
  !_CAP_SIGNOFF_RE.test(line);

/** "Buyer, Harlow Marine", "Buyer at Harlow Marine", "Buyer | Harlow Marine" and "Harlow Marine Ltd | Purchasing" name both. */
export function jobAndFirm(line: string): { jobTitle: string; company: string } {
  const [, job = line, firm = ''] = /^(.+?)(?:\s+(?:at|@)\s+|\s*[|–—·]\s*|,\s+)(.+)$/.exec(line) ?? [];
  // A profile's line goes on behind the firm: "VP Operations at Harlow Marine | Speaker".
  const [company = ''] = firm.split(/\s+[|·•]\s+/);
  if (company && isFirm(job)) return { jobTitle: company, company: job };
  return jobWords.test(company) || !jobWords.test(job) ? { jobTitle: line, company: '' } : { jobTitle: job, company };
}

/** "Ann Lee, Buyer at Harlow Marine" and "Ann Lee (Buyer)" on one line are a name and a job. */
export function namedFirst(line: string): string[] {
  const [, name = '', job = ''] = /^(.+?) \(([^()]+)\)$/.exec(line) ?? /^(.+?)\s*[,|–—·-]\s+(.+)$/.exec(line) ?? [];
  return isPerson(name) && isJob(job) ? [name, job] : [line];
}

/** "Ann Lee, MBA" and "Ann (Annie) Lee" are a person, too. */
export function bareName(line: string): string {
  const hasMore = beforeCredentials(line) !== line || /^\S+ \([^()]*\) \S|\p{Extended_Pictographic}/u.test(line);
  const name = hasMore ? _personNameStrip(line) : line;
  return isPerson(name) ? name : line;
}

/** The website that a line consists of: "www.harlow.example", "W: harlow.example". */
export function siteOn(line: string): string {
  const [, site = ''] =
    /^(?:(?:w|web(?:site)?|internet|url)\s*:\s*)?((?:https?:\/\/)?[\p{L}\d-]+(?:\.[\p{L}\d-]+)*\.\p{L}{2,}(?:\/\S*)?)$/iu.exec(line) ?? [];
  return site;
}

/** A firm of a list: "1. Acme Plumbing – acmeplumbing.com – Boulder, CO". */
export function listedOn(line: string): { name: string; domain: string } | undefined {
  const [name = '', ...cells] = line
    .replace(/^\s*(?:\d+[.)]|[-•*])\s*/, '')
    .split(/\t|\s*[|;·•]\s*|\s+[–—-]\s+|,\s+|:\s+|\s*[()]\s*/)
    .map((cell) => cell.trim());
  // A person's line names their post or address, too.
  const isPersons = cells.some((cell) => isJob(cell) || cell.includes('@'));
  const domain = isPersons ? '' : cells.map((cell) => domOf(siteOn(cell))).find(Boolean);
  return domain && /^(?:(?:\p{Lu}[\p{L}'’.&-]*|\d+|&|of|and|the|und|de|et) ?){1,6}$/u.test(name) ? { name, domain } : undefined;
}
