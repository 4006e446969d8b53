// The seller's content as the sections of a page.
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { hm } from '#packs/showings/shared/day-mails.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { LI_PAL_ZONE } from '../cards/pieces.ts';
import { _szFeedbackHtml } from './feedback-look.ts';

/** The forms by which a seller writes back. */
export const noteForm = 'seller-note';
export const answerForm = 'seller-answer:';

const stateWords = { done: 'Done', waived: 'Waived', now: 'Now', next: 'To come' };

export function shortDay(day: string): string {
  const noon = new Date(`${day.slice(0, 10)}T12:00`);
  return Number.isNaN(noon.getTime()) ? day : noon.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
}

export const cameWords = (came: number): string => (came ? `${counted(came, 'visitor')} signed in` : 'Nobody signed in');

function table(id: string, title: string, columns: string[], rows: string[][], more: Partial<Block> = {}): Block[] {
  if (!rows.length) return [];
  const item = { id, kind: 'table' as const, title, provider: '', generatedAt: '', summary: '', data: { columns, rows } };
  return [{ id, kind: 'component', items: [item], ...more }];
}

/** As a narrow column holds it: on one line. */
const day = (date: string): string => (date ? shortDay(date).replace(' ', '\u00a0') : '');

/** What is agreed of a sale that runs, in one line. */
function dealLine({ salePrice, closingDate, closesIn }: NonNullable<SellerContent['deal']>): string {
  const parts = [
    salePrice && `Sale price **${_sdMoney(salePrice)}**`,
    closingDate && `Closing **${shortDay(closingDate)}**`,
    closesIn !== undefined && closesIn >= 0 && (closesIn ? `${counted(closesIn, 'day')} to go` : 'today'),
  ];
  return parts.filter(Boolean).join(' · ');
}

function whereItStands({ home, steps, deal, note, agent }: SellerContent): Block[] {
  const tab = 'Where it stands';
  const facts = [home.town, home.price && `**${home.price}**`, home.status].filter(Boolean).join(' · ');
  const isClosing = deal || steps.every(({ state }) => state === 'done');
  const hasBegun = steps.some(({ state }) => state !== 'next');
  return [
    { id: 'sz-home', kind: 'section', title: home.address, body: [facts, deal && dealLine(deal)].filter(Boolean).join('\n\n'), tab },
    ...(note ? [{ id: 'sz-note', kind: 'section', title: `From ${agent || 'your agent'}`, note: day(note.at), body: note.text, tab }] : []),
    ...table(
      'sz-steps',
      isClosing ? 'The way to closing' : 'What comes next',
      ['Step', 'State', 'Date', 'What happens'],
      steps.map(({ label, state, detail, date, what }) => [
        label,
        hasBegun ? `${stateWords[state]}${phrase(' · ', detail)}` : detail,
        day(date),
        what,
      ]),
      { title: 'Where the sale stands', tab },
    ),
  ];
}

function showingBlocks({ showings, coming = [], openHouses = [], feedback }: SellerContent): Block[] {
  const tab = 'Showings';
  const chart = _szFeedbackHtml(feedback, LI_PAL_ZONE);
  return [
    ...(showings && !showings.length ? [{ id: 'sz-showings', kind: 'section', title: 'Showings', body: 'No showing yet.', tab }] : []),
    ...table(
      'sz-showings',
      counted(showings?.length ?? 0, 'showing'),
      ['Day', 'What buyers said'],
      (showings ?? []).map(({ date, answers }) => [day(date), answers ? counted(answers, 'answer') : 'Nothing yet']),
      { title: 'Showings', tab },
    ),
    ...table(
      'sz-coming',
      counted(coming.length, 'showing'),
      ['Day', 'Hour'],
      coming.map(({ date, at }) => [day(date), hm(at)]),
      { title: 'Coming showings', tab },
    ),
    ...table(
      'sz-open',
      counted(openHouses.length, 'open house'),
      ['Day', 'Hours', 'Who came'],
      openHouses.map(({ date, time, came }) => [day(date), time, came === undefined ? 'Coming up' : cameWords(came)]),
      { title: 'Open houses', tab },
    ),
    ...(chart
      ? [
          {
            id: 'sz-feedback',
            kind: 'embed',
            title: 'What buyers said',
            html: `<!doctype html><meta charset="utf-8"><title>What buyers said</title><body style="margin:0;padding:14px;background:${LI_PAL_ZONE.surface};font-family:system-ui,sans-serif">${chart}`,
            // As tall as the bars are, three beside each other, with the words under them.
            height: 60 + 110 * Math.ceil((feedback?.cells.length ?? 0) / 3) + 32 * (feedback?.notes.length ?? 0),
            tab,
          },
        ]
      : []),
  ];
}

function questionBlocks({ questions = [], canAnswer }: SellerContent): Block[] {
  const tab = 'Buyers’ questions';
  const waiting = canAnswer ? questions.filter(({ a, key }) => !a && key) : [];
  return [
    ...table(
      'sz-questions',
      counted(questions.length, 'question'),
      ['Question', 'Answer'],
      questions.map(({ q, a }) => [q, a || 'Waits for an answer']),
      { title: 'Buyers’ questions', tab },
    ),
    ...waiting.map(({ key, q }) => ({
      id: `sz-answer-${key}`,
      kind: 'form',
      title: q,
      note: 'The buyer reads your answer, signed “the seller”.',
      fields: ['Your answer'],
      prose: true,
      submitLabel: 'Answer',
      once: true,
      ref: `${answerForm}${key}`,
      tab,
    })),
  ];
}

function nearbyBlocks({ nearby = [], sold = [] }: SellerContent): Block[] {
  const tab = 'Nearby';
  return [
    ...table(
      'sz-nearby',
      'For sale in your town',
      ['Home', 'Asking', ''],
      nearby.map(({ address, price, sub }) => [address, price, sub]),
      { title: 'What is asking nearby', tab },
    ),
    ...table(
      'sz-sold',
      'The latest first',
      ['Home', 'Sold for', 'When'],
      sold.map(({ address, price, sub }) => [address, price, day(sub)]),
      { title: 'What sold nearby', tab },
    ),
  ];
}

function noteBlocks({ thread, agent }: SellerContent): Block[] {
  if (!thread) return [];
  const tab = 'Notes';
  const said = thread.map(({ from, text, at }) => `**${from === 'seller' ? 'You' : agent || 'Your agent'}** · ${day(at)}\n\n${text}`);
  return [
    ...(said.length ? [{ id: 'sz-thread', kind: 'section', title: 'Notes', body: said.toReversed().join('\n\n---\n\n'), tab }] : []),
    {
      id: 'sz-write',
      kind: 'form',
      title: `A note to ${agent || 'your agent'}`,
      fields: ['Your note'],
      prose: true,
      submitLabel: 'Send',
      ref: noteForm,
      tab,
    },
  ];
}

export function sellerBlocks(content: SellerContent): Block[] {
  const docs = (content.docs ?? []).map(({ h, name, at }) => ({ h, name, at }));
  return [
    ...whereItStands(content),
    ...showingBlocks(content),
    ...questionBlocks(content),
    ...nearbyBlocks(content),
    ...(docs.length ? [{ id: 'sz-docs', kind: 'section', title: 'Documents', docs, tab: 'Documents' }] : []),
    ...noteBlocks(content),
  ];
}
