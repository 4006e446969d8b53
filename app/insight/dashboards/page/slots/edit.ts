import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, select, textArea, type Choice } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { slotStats, type SlotWidget } from '../../shared/slots.ts';
import { _dashSlots, fillSlot } from './map.ts';

/** What a kind has to type in beside its caption. An address is text: people leave its `https://` out. */
const ownFields: Readonly<Record<string, readonly (readonly [key: string, label: string, type?: string])[]>> = {
  feed: [
    ['feedUrl', 'Feed URL'],
    ['maxItems', 'Lines', 'number'],
  ],
  latest_emails: [['maxItems', 'Lines', 'number']],
  url_metric: [
    ['metricUrl', 'Address of the JSON'],
    ['metricPath', 'Path to the value, such as data.count'],
  ],
  iframe: [['iframeUrl', 'https:// URL']],
  daily_quote: [['author', 'Author']],
};
const valued: Readonly<Record<string, string>> = { note: 'Text', link: 'Icon', stat_tile: 'Value', daily_quote: 'Quote', html: 'HTML' };
/** The field that the value of a kind is stored in. */
const valueKeys: Readonly<Record<string, string>> = { note: 'text', link: 'icon', html: 'htmlContent' };
const look = ['fontSize', 'fontWeight', 'fontFamily', 'textAlign', 'verticalAlign', 'textColor', 'bgColor', 'clickPanel'];

const choices = (...given: (readonly [value: string, label: string])[]): Choice[] => [
  { value: '', label: 'As usual' },
  ...given.map(([value, label]) => ({ value, label })),
];

function lookPart(widget: SlotWidget): Html {
  const pick = (name: string, label: string, given: Choice[]): Html =>
    select({ label, name, value: String(widget[name] ?? ''), choices: given });
  const type = (name: string, label: string, placeholder: string): Html =>
    field({ label, name, value: String(widget[name] ?? ''), more: { placeholder } });
  const pages = on._navAvailableTargets().map(({ id, label }) => [id, label] as const);
  return html`${pick('clickPanel', 'Opens', choices(...pages))}
    ${type('fontSize', 'Text size', '14')}
    ${pick('fontWeight', 'Weight', choices(['400', 'Regular'], ['600', 'Strong'], ['700', 'Bold']))}
    ${pick('fontFamily', 'Letters', choices(['serif', 'Serif'], ['monospace', 'Typewriter'], ['system-ui', 'System']))}
    ${pick('textAlign', 'Aligned', choices(['left', 'Left'], ['center', 'Center'], ['right', 'Right']))}
    ${pick('verticalAlign', 'Stands', choices(['top', 'At the top'], ['middle', 'In the middle'], ['bottom', 'At the bottom']))}
    ${type('textColor', 'Text color', '#334155')}${type('bgColor', 'Background', '#f8fafc')}`;
}

function valuePart(widget: SlotWidget): Html {
  const { type } = widget;
  const value = String(widget[valueKeys[type] ?? 'value'] ?? (type === 'daily_quote' ? widget['quote'] : '') ?? '');
  const own = (ownFields[type] ?? []).map(([name, label, kind]) =>
    field({ label, name, value: String(widget[name] ?? ''), ...(kind && { type: kind }) }),
  );
  const line =
    type === 'note' || type === 'html'
      ? textArea({ label: valued[type]!, name: 'value', value, rows: 5 })
      : field({ label: valued[type] ?? '', name: 'value', value });
  const stats = choices(...Object.entries(slotStats));
  return html`${valued[type] && line}${type === 'stat_tile' && select({ label: 'Figure', name: 'query', value: String(widget['query'] ?? ''), choices: stats })}${own}`;
}

/** What the editor's fields change of a widget; an empty one unsets its field. */
export function updateOf(type: string, typed: ReadonlyMap<string, string>): Partial<SlotWidget> {
  const update: { [key: string]: string | null } = {};
  const set = (key: string, text: string | undefined): void => void (update[key] = text || null);
  for (const key of [...look, ...(ownFields[type] ?? []).map(([name]) => name)]) if (typed.has(key)) set(key, typed.get(key)?.trim());
  if (typed.has('caption')) for (const key of type === 'note' ? ['title', 'label'] : ['label']) set(key, typed.get('caption')?.trim());
  if (typed.has('value')) {
    const isLong = type === 'note' || type === 'html';
    set(valueKeys[type] ?? 'value', isLong ? typed.get('value') : typed.get('value')?.trim());
    if (!valueKeys[type]) update['query'] = null;
    // The chat puts its quotes there, and they would go before this one.
    if (type === 'daily_quote') update['quote'] = null;
  }
  const query = typed.get('query')?.trim();
  if (query) Object.assign(update, { query, value: null });
  return update;
}

const nameOf = (query: unknown): string | undefined => (slotStats as { [query: string]: string })[String(query)];

/** A tile that bears its figure's name goes by the name of another that is chosen. */
function newName({ query, label }: SlotWidget, typed: ReadonlyMap<string, string>): { label?: string } {
  const [now, isOwn] = [nameOf(typed.get('query')), label !== nameOf(query) || typed.get('caption')?.trim() !== label];
  return now && !isOwn ? { label: now } : {};
}

export function _dashSlotEdit(index: number): void {
  const widget = _dashSlots[index];
  if (!widget) return;
  let isTyped = false;
  const dialog = openDialog({
    id: 'dashSlotEditor',
    title: 'Edit the widget',
    width: 480,
    body: html`${field({ label: 'Caption', name: 'caption', value: String(widget.label ?? widget['title'] ?? '') })}${valuePart(widget)}
      <div class="section-head"><h3>Look</h3></div>${lookPart(widget)}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
    ],
    closed(how) {
      const controls = dialog.querySelectorAll<HTMLInputElement>('input, select, textarea');
      const typed = new Map([...controls].map(({ name, value }) => [name, value]));
      const now = _dashSlots[index];
      if (how === 'ok' && now) void fillSlot(index, { ...now, ...updateOf(now.type, typed), ...newName(now, typed) });
    },
  });
  dialog.addEventListener('input', () => (isTyped = true));
  keepsTyped(dialog, () => isTyped);
}
