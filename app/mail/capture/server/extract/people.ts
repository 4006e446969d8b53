import { capital } from '#core/shared/capital.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { CapturedContact } from '../../shared/capture.ts';

const jobWords =
  /\b(?:chief|c[efimot]o|president|vp|director|manager|head of|lead|engineer|consultant|partner|founder|owner|buyer|sales|purchasing|procurement|analyst|officer|assistant|coordinator|specialist|representative|executive|supervisor|attorney|professor|editor|agent|broker|architect|developer|designer|secretary|treasurer)\b/i;
const person = /^\p{Lu}[\p{L}'’.-]*(?: (?:\p{Lu}[\p{L}'’.-]*|de|van|von|der|la|di|da|bin|al)){1,4}$/u;
const phone = /(?<![\d./-])\+?\(?\d[\d ().-]{6,17}\d(?![\d/-])/;
const linkedIn = /(?:https?:\/\/)?(?:[\w-]+\.)?linkedin\.com\/in\/[\w%-]+/i;

/** A firm's name ends in its legal form. */
export function isFirm(line: string): boolean {
  const canon = _coNameCanon(line);
  return (
    line.length <= 60 &&
    canon !== '' &&
    canon.split(' ').length < comparable(line.replace(/[.,]/g, ' ')).split(' ').length &&
    !/[!?:]/.test(line)
  );
}

const isJob = (line: string): boolean => line.length <= 80 && jobWords.test(line) && !/[@!?]/.test(line);
const isPerson = (line: string): boolean => person.test(line) && !isJob(line) && !isFirm(line);

/** "Buyer, Harlow Marine", "Buyer at Harlow Marine" and "Buyer | Harlow Marine" name both. */
function jobAndFirm(line: string): { jobTitle: string; company: string } {
  const [, job = line, firm = ''] = /^(.+?)(?:\s+(?:at|@)\s+|\s*[|–—·]\s*|,\s+)(.+)$/.exec(line) ?? [];
  return jobWords.test(firm) || !jobWords.test(job) ? { jobTitle: line, company: '' } : { jobTitle: job, company: firm };
}

/** "Ann Lee, Buyer at Harlow Marine" on one line is a name and a job. */
function namedFirst(line: string): string[] {
  const [, name = '', job = ''] = /^(.+?)\s*[,|–—·-]\s+(.+)$/.exec(line) ?? [];
  return isPerson(name) && isJob(job) ? [name, job] : [line];
}

function nameFromAddress(email: string): string {
  const words = email
    .slice(0, email.indexOf('@'))
    .split(/[._-]/)
    .filter((word) => /^[a-z]{2,}$/i.test(word));
  return words.length > 1 ? words.map(capital).join(' ') : '';
}

export function workDomain(email = ''): string {
  const domain = email.slice(email.indexOf('@') + 1);
  return email && !isFreeMail(domain) ? _domainBrand(domain).dom : '';
}

/** "Harlow Marine" over an address at harlowmarine.com is the firm. */
function isNamedLike(line: string, domain: string): boolean {
  return domain !== '' && comparable(line).replace(/[^\p{L}\p{N}]/gu, '') === domain.slice(0, domain.indexOf('.')).replaceAll('-', '');
}

function phoneIn(block: string): string {
  const found = phone.exec(block)?.[0].trim() ?? '';
  const digits = found.replace(/\D/g, '').length;
  return digits >= 8 && digits <= 15 ? found : '';
}

/** The people of a block of lines: a list of addresses, or the signature of one person. */
export function peopleIn(given: readonly string[]): CapturedContact[] {
  const lines = given.flatMap(namedFirst);
  const addressed = lines.flatMap((line) => _emailHeaderAddrs(line.replace(/^\s*(?:e-?mail|from|to|cc|m|e)\s*:\s*/i, '')));
  if (addressed.length > 1)
    return addressed.map(({ email, name }) => ({ email, name: name && person.test(name) ? name : nameFromAddress(email) || email }));
  const [address] = addressed;
  const domain = workDomain(address?.email);
  // A firm's name often stands over that of its person, and reads like one.
  const whole = lines.filter(isPerson);
  // "Ann Lee | +47 22 33 44 55 | ann@lee.example" has all on one line.
  const names = whole.length ? whole : lines.flatMap((line) => line.split(/\s*\|\s*|\s+[·–—-]\s+/)).filter(isPerson);
  const named =
    names.find((line) => !isNamedLike(line, domain)) ?? names[0] ?? (address?.name && person.test(address.name) ? address.name : '');
  const job = lines.find((line) => line !== named && isJob(line)) ?? '';
  const others = lines.filter((line) => line !== named && line !== job);
  const firm = others.find(isFirm) ?? others.find((line) => isNamedLike(line, domain)) ?? '';
  if (!address && !(named && (job || firm))) return [];
  const { jobTitle, company } = jobAndFirm(job);
  const block = lines.join('\n');
  const found = {
    name: named || nameFromAddress(address?.email ?? '') || (address?.email ?? ''),
    email: address?.email ?? '',
    phone: phoneIn(block),
    jobTitle,
    company: firm || company,
    linkedIn: linkedIn.exec(block)?.[0] ?? '',
  };
  return [Object.fromEntries(Object.entries(found).filter(([, value]) => value)) as unknown as CapturedContact];
}
