import { capital } from '#core/shared/capital.ts';

/** A template file's name as the title of a step: `Emails/q.lighthouse2.eml` is "Lighthouse 2". */
export function parseTitle(path: string): string {
  const name = path
    .trim()
    .replace(/^.*\//, '')
    .replace(/\.eml$/i, '');
  const words = (name.split('.').findLast(Boolean) ?? '').replaceAll('_', ' ').trim();
  return capital(words.replace(/(\p{L})(\d+)$/u, '$1 $2')) || path;
}

/** Which of five steps a title names; the first when it names none. */
export function titleToStep(title: string): number {
  if (/outlook|initial/i.test(title)) return 1;
  const ordinals = ['2nd', '3rd', '4th', '5th'];
  return ordinals.findIndex((ordinal, at) => new RegExp(`\\b${at + 2}\\b|step *${at + 2}|${ordinal}`, 'i').test(title)) + 2;
}
