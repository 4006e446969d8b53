import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { newId } from '#core/shared/records.ts';
import { ToolRefusal, type AiTool } from '#ai/tools/server/door.ts';
import { anObject, aText, inputOf } from '#ai/tools/shared/tool.ts';
import { isEmpty } from '#ai/tools/shared/query.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import {
  cardTypes,
  isMetric,
  metrics,
  periods,
  pinCard,
  pinnedCards,
  removeCards,
  replaceCards,
  setCardData,
  type CardData,
  type HomeCard,
} from '../shared/cards.ts';
import { metricValues } from './door.ts';

const listId = 'home-cards';

const words = z.string().optional();
const data = z.looseObject({
  text: words,
  url: words,
  action: words,
  nav: words,
  rows: z.array(z.looseObject({})).optional(),
  columns: z.array(z.string()).optional(),
}) as z.ZodType<CardData>;
const card = z.looseObject({ id: z.string().min(1), cardType: z.string(), title: words, data: data.optional() }) as z.ZodType<HomeCard>;

const cardsOf = ({ store }: App): HomeCard[] => store.get('home_cards', listId)?.cards ?? [];

/** A card that is given twice stands once, in its first place. */
async function keep({ store }: App, given: readonly HomeCard[], actor = 'user'): Promise<{ ok: true }> {
  const cards = [...new Map(given.map((one) => [one.id, one])).values()];
  await store.put('home_cards', { id: listId, cards }, { actor, onlyChanges: true });
  return { ok: true };
}

export const answerCards: Answered[] = [
  answer(pinnedCards, {}, (_, app) => ({ ok: true, cards: cardsOf(app) })),
  answer(pinCard, card, (pinned, app) => keep(app, [...cardsOf(app), pinned])),
  answer(replaceCards, { cards: z.array(card) }, ({ cards }, app) => keep(app, cards)),
  answer(removeCards, {}, (_, app) => keep(app, [])),
  answer(setCardData, { data: z.record(z.string(), data) }, (sent, app) => {
    const fresh = new Map(Object.entries(sent.data));
    const cards = cardsOf(app).map((one) => (fresh.has(one.id) ? { ...one, data: fresh.get(one.id) ?? {} } : one));
    return keep(app, cards, 'system');
  }),
];

/** A table's rows may hold other columns than `label` and `value`: those that they have are shown, whatever the model called them. */
function withColumns(given: CardData): CardData {
  const [first] = given.rows ?? [];
  if (!first || 'label' in first || 'value' in first) return given;
  return { ...given, columns: given.columns?.every((column) => column in first) ? given.columns : Object.keys(first) };
}

/** What a row must have to show in a card of this type. */
const needed: { readonly [cardType: string]: string } = { bar: 'value', line: 'value', list: 'label' };

export const makeCard: AiTool = {
  name: 'make_card',
  description:
    'Shows a card under your answer, which the user can pin to the dashboard. Only when a card, a widget or a chart is asked for.',
  input_schema: inputOf(
    {
      title: aText('A few words.'),
      metric: aText(`Keeps the card up to date; then give no type and no data. One of: ${Object.keys(metrics).join(', ')}.`),
      period: aText(`Of a metric: ${periods.join(', ')}.`),
      card_type: aText(`One of: ${cardTypes.join(', ')}.`),
      data: anObject(
        'note: text. stat: value. bar, line, table, list: rows of {label, value}. quote: quotes, author. feed: url. action: action ("url" with url, "nav" with nav, "create_opportunity", "email").',
      ),
    },
    'title',
  ),
  async run(input, { app, actions }) {
    const [title, metric] = [firstText(input, 'title'), firstText(input, 'metric')];
    const period = periods.find((one) => one === input['period']) ?? 'all';
    const [cardType, given] = [cardTypes.find((one) => one === input['card_type']), data.safeParse(input['data'] ?? {})];
    const content = isMetric(metric)
      ? { cardType: metrics[metric].cardType, metric, period, data: await app.use(metricValues)(metric, period) }
      : cardType && given.success && { cardType, data: withColumns(given.data) };
    // Without them the card would be empty, and the answer above it speak of a chart.
    const { rows, value, text } = (content && content.data) || {};
    const key = needed[cardType ?? ''];
    const isDrawn = rows?.some((row) => (key ? key in row : Object.keys(row).length));
    if (!isMetric(metric) && /^(bar|line|table|list)$/.test(cardType ?? '') && !isDrawn)
      throw new ToolRefusal(`No card was made: the data of a ${cardType} is {"rows": [{"label": "Proposal", "value": 5}]}.`);
    if (!isMetric(metric) && ((cardType === 'stat' && isEmpty(value)) || (cardType === 'note' && !text)))
      throw new ToolRefusal(`No card was made: a ${cardType} needs its ${cardType === 'stat' ? 'value' : 'text'} in data.`);
    if (!content) throw new ToolRefusal('No card was made. Give one of the listed metrics, or a listed card_type with its data.');
    actions.push({ type: 'home_card', card: { id: newId('card'), title, span: 2, ...content } });
    return `The card "${title}" shows under your answer, and is not pinned yet. It holds: ${JSON.stringify(content.data).slice(0, 600)}`;
  },
};
