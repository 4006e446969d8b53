import { firstText } from '#book/records/shared/first-text.ts';
import { auditSaid, ToolRefusal, type AiTool } from '#ai/tools/server/door.ts';
import { aNumber, aText, inputOf } from '#ai/tools/shared/tool.ts';
import { slotCount, slotPlaces, slotStats, type SlotWidget } from '../shared/slots.ts';
import { isStat } from './stats.ts';
import { fillSlots } from './slots.ts';

/** The field that `content` goes to, by the kinds that the chat may choose. */
const contentOf: Readonly<Record<string, string>> = {
  clock: '',
  brief: '',
  daily_quote: 'quote',
  note: 'text',
  feed: 'feedUrl',
  stat_tile: 'query',
  link: 'clickPanel',
  inbox_unread: '',
  latest_emails: '',
  inboxed_today: '',
  reply_triage: '',
  forecast: '',
  suggestions: '',
  recently_viewed: '',
};

export const fillSlot: AiTool = {
  name: 'fill_dashboard_slot',
  description:
    'Puts a widget into one of the twelve slots of the home page, in place of what is there. Only when the user asks to fill a slot.',
  input_schema: inputOf(
    {
      slot: aNumber(`The slot, by its number: ${slotPlaces.map((place, at) => `${at} ${place}`).join(', ')}.`),
      type: aText(`One of: ${Object.keys(contentOf).join(', ')}.`),
      label: aText('Its caption, a few words.'),
      content: aText(
        `note: the text. feed: its address. link: the key of a page, such as inbox or pipeline. daily_quote: a quote. stat_tile: one of ${Object.keys(slotStats).join(', ')}.`,
      ),
    },
    'slot',
    'type',
  ),
  async run(input, { app }) {
    const [slot, type, content] = [Number(firstText(input, 'slot') || NaN), firstText(input, 'type'), firstText(input, 'content')];
    if (!Number.isInteger(slot) || slot < 0 || slot >= slotCount) throw new ToolRefusal('There are twelve slots, 0 to 11.');
    if (!Object.hasOwn(contentOf, type))
      throw new ToolRefusal(`There is no widget "${type}". Use one of: ${Object.keys(contentOf).join(', ')}.`);
    if (type === 'stat_tile' && !isStat(content)) throw new ToolRefusal(`Name a figure: ${Object.keys(slotStats).join(', ')}.`);
    const field = contentOf[type];
    const label = firstText(input, 'label') || (isStat(content) && type === 'stat_tile' ? slotStats[content] : '');
    const widget: SlotWidget = { type, ...(label && { label }), ...(field && content && { [field]: content }) };
    await fillSlots(app, { [slot]: widget });
    return auditSaid(app, 'dashboard', `✓ The slot at the ${slotPlaces[slot]} of the home page is filled.`);
  },
};
