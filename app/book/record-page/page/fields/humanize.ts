import { _EDT_WORDS } from '#book/records/shared/columns.ts';
import { capital } from '#core/shared/capital.ts';

/** A field's key as a label: `winRate` is "Win Rate", `hqLocation` "HQ Location". */
export function _edtHumanize(key: string): string {
  const words = key
    .replaceAll('linkedIn', 'Linkedin')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/([A-Z])([A-Z][a-z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .trim();
  if (!words) return '';
  return words
    .split(/\s+/)
    .map((word) => {
      const known = word.toLowerCase();
      if (/^[A-Z]{2,}$/.test(word)) return word;
      return (Object.hasOwn(_EDT_WORDS, known) && _EDT_WORDS[known]) || capital(word);
    })
    .join(' ');
}
