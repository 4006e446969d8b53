import { rawLines } from '#core/shared/raw-lines.ts';

const heads = ['topic', 'title', 'label', 'heading', 'name', 'subject'];
const bodies = ['detail', 'text', 'description', 'summary', 'content', 'note', 'action', 'step', 'value'];
const owners = ['owner', 'owners', 'assignee', 'who'];

function firstOf(item: Record<string, unknown>, names: readonly string[]): string {
  const found = names.map((name) => item[name]).find((value) => value !== undefined && value !== null && value !== '');
  return found === undefined ? '' : typeof found === 'object' ? _flatItem(found) : String(found).trim();
}

function fromObject(item: Record<string, unknown>): string {
  const said = [firstOf(item, heads), firstOf(item, bodies)].filter(Boolean).join(': ');
  const owner = firstOf(item, owners);
  if (said) return owner && !said.includes(owner) ? `${said} (${owner})` : said;
  const isStructure = (value: unknown): boolean => typeof value === 'object' && !Array.isArray(value);
  return Object.values(item)
    .filter((value) => !isStructure(value))
    .map((value) => (Array.isArray(value) && value.some(isStructure) ? _flatItem(value) : String(value).trim()))
    .filter(Boolean)
    .join(' — ');
}

/** One item of an AI's list in one line, also where the AI gave a structure in place of a sentence. */
export function _flatItem(item: unknown): string {
  if (item === null || item === undefined) return '';
  if (Array.isArray(item)) return item.map(_flatItem).filter(Boolean).join(' — ');
  if (typeof item === 'object') return fromObject(item as Record<string, unknown>);
  return ['string', 'number', 'boolean'].includes(typeof item) ? String(item).trim() : '';
}

/** The page's name for the same rule, by which it shows items that were stored as structures. */
export const _noteEvalItemText: typeof _flatItem = _flatItem;

export function itemTexts(items: unknown): string[] {
  return Array.isArray(items) ? items.map(_flatItem).filter(Boolean) : [];
}

/** What an AI made of a call as one text: its summary, then each list under its label. Objections, which also stand among the highlights, are told only under a label of their own. */
export function labelledSummary(
  summary: string = '',
  { highlights, objections, nextSteps }: { highlights?: unknown; objections?: unknown; nextSteps?: unknown },
  tellsObjections: boolean = false,
): string {
  const against = itemTexts(objections);
  const lists = [
    ['Highlights:', itemTexts(highlights).filter((item) => !against.includes(item))],
    ['Objections:', tellsObjections ? against : []],
    ['Next steps:', itemTexts(nextSteps)],
  ] as const;
  const parts = lists.flatMap(([label, items]) => (items.length ? [label, ...items.map((item) => `- ${item}`)] : []));
  return [summary.trim(), ...parts].filter(Boolean).join('\n');
}

const pairs = ['[]', '()', '{}', '<>', ['**', '**'], '**', '__', '``', '""', "''", '“”', '‘’'] as const;

function unwrapped(label: string): string {
  for (const [open = '', close = ''] of pairs) {
    const inner = label.slice(open.length, -close.length).trim();
    const isWhole = label.length > open.length + close.length && label.startsWith(open) && label.endsWith(close);
    if (isWhole && inner && !inner.includes(close)) return inner;
  }
  return label;
}

/** A label without the brackets, quotes and marks that an AI put around the whole of it. */
export function _noteEvalHeadClean(label: string): string {
  return unwrapped(unwrapped(unwrapped(label.trim())));
}

const nothingOpen = new RegExp(
  rawLines`
    ^(?:none|n/a|no\b|nothing)|
    (?:did not|didn['’]t|does not|was not|were not|wasn['’]t|not) (?:address|discuss|cover|mention|raise)(?:ed)?[^.]{0,40}
    (?:pricing|price|quote|commercial)|
    (?:pricing|price|quote|commercial)[^.,]{0,20} (?:not|never) (?:address|discuss|cover|mention|raise)|
    \bno (?:open )?(?:pricing|quote)
  `,
  'i',
);

/** Whether what a reading says of the price is only that it was not talked about. */
export const leavesPriceOut = (said: string): boolean => nothingOpen.test(said);
