import { firstText } from './first-text.ts';

/** A person's two names; empty for who has neither. */
export function personName(record: object): string {
  const names = [firstText(record, 'firstName'), firstText(record, 'lastName')];
  // Chinese, Japanese and Korean names begin with the family's.
  return (names.every((name) => eastAsian.test(name)) ? names.toReversed() : names).join(' ').trim();
}
const eastAsian = /^[\p{scx=Han}\p{scx=Hangul}\p{scx=Hiragana}]+$/u;

/** What a record is called; empty for one without a name. A person goes by their own: the `title` on the record is a job. */
export function displayName(type: string, record: object): string {
  const person = personName(record);
  if (type === 'contact' || type === 'lead') return person || firstText(record, 'name', 'email');
  return firstText(record, 'companyName', 'name', 'title', 'label', 'filename') || person || firstText(record, 'subject');
}
