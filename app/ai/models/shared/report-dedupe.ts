import { unannounced, unfenced } from './own-words.ts';

/** Small letters and digits of any script, single spaces between: the form in which two lines count as the same. */
export function plainForm(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();
}

/** A filter that lets each text through once; one without letters or digits always passes. */
function firstOnly(): (text: string) => boolean {
  const seen = new Set<string>();
  return (text) => {
    const key = plainForm(text);
    return !key || (!seen.has(key) && Boolean(seen.add(key)));
  };
}

function withoutRepeats(body: string): string {
  const isInvented = /\[company [a-z]\]/i.test(body) && !/\p{Lu}[\p{L}\p{N}&-]*,? (Inc|Corp|LLC|Co)\b/u.test(body);
  if (isInvented) return 'Nothing in the CRM data names a competitor on this account yet.';
  return body
    .split(/\n[ \t]*\n/)
    .filter(firstOnly())
    .join('\n\n');
}

/** The report alone, each thing in it once: models also loop, announce what comes, and put all of it into a fence. */
export function _reportDedupe(markdown: string): string {
  const sections = unfenced(unannounced(markdown)).split(/\n(?=## )/);
  const isNew = firstOnly();
  const kept = sections.flatMap((section, place) => {
    if (!section.startsWith('## ')) return [section];
    const [heading = '', ...lines] = section.split('\n');
    const body = lines.join('\n');
    const wasCutOff = place === sections.length - 1 && !plainForm(body);
    return isNew(heading) && !wasCutOff ? [`${heading}\n${withoutRepeats(body)}`] : [];
  });
  return kept
    .join('\n\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
