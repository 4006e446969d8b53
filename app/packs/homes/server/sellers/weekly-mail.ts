// A seller's week in a mail, from what their page shows and nothing else.
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { asked } from '../../shared/listing.ts';
import type { SellerContent } from '../../shared/seller-content.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _sdMoney } from '../../shared/zone-content.ts';
import { cameWords, shortDay } from './page.ts';

const weekMs = 7 * 86_400_000;
const mostLines = 5;
const marks: { readonly [mark: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const escaped = (given: unknown): string => String(given ?? '').replaceAll(/[&<>"']/g, (mark) => marks[mark]!);
const list = new Intl.ListFormat('en-GB');
const number = (given: unknown): number => (Number.isFinite(Number(given)) ? Number(given) : 0);

interface Section {
  title: string;
  lines: string[];
}

/** Each day once, with how often the home was shown on it: a new home may be seen ten times on its first Saturday. */
function daysOf(showings: readonly { date: string }[]): string {
  const byDay = Map.groupBy(showings, ({ date }) => date);
  return [...byDay].map(([date, all]) => `${shortDay(date)}${all.length > 1 ? ` (${all.length})` : ''}`).join(', ');
}

function sectionsOf(content: SellerContent): { news: Section[]; more: Section[] } {
  const { at, showings = [], openHouses = [], feedback, questions = [], nearby = [], sold = [], steps, deal } = content;
  const since = new Date(Date.parse(at) - weekMs).toISOString();
  const seen = showings.filter(({ date }) => date > localDay(new Date(since)));
  const answers = seen.reduce((sum, one) => sum + number(one.answers), 0);
  const thisWeeks = questions.filter((one) => one.at >= since);
  const words = (feedback?.cells ?? []).flatMap(({ label, key, counts }) => {
    const given = Object.entries(counts)
      .filter(([, count]) => number(count) > 0)
      .toSorted(([, a], [, b]) => number(b) - number(a));
    return given.length ? [`${asked(label || key)} ${given.map(([answer, count]) => `${answer} (${number(count)})`).join(', ')}`] : [];
  });
  const homes = (list: typeof nearby): string[] =>
    list.slice(0, mostLines).map(({ address, price, sub }) => `${address}${phrase(': ', price)}${phrase(' · ', sub)}`);
  const section = (title: string, lines: string[]): Section[] => (lines.length ? [{ title, lines }] : []);
  const now = steps.filter(({ state }) => state === 'now' || state === 'done' || state === 'waived');
  const dealStands = section(
    'Where the deal stands',
    deal
      ? [
          ...(number(deal.salePrice) ? [`Sale price ${_sdMoney(deal.salePrice)}`] : []),
          ...(deal.closingDate ? [`Closing ${shortDay(deal.closingDate)}`] : []),
          ...now.map(({ label, state, detail }) =>
            state === 'waived' ? `${label}: ${detail}` : `${label}: ${state === 'now' ? 'under way' : state}${phrase(' (', detail, ')')}`,
          ),
        ]
      : [],
  );
  const hasMoved = steps.some(({ state, date }) => state === 'done' && date > localDay(new Date(since)) && date <= localDay(new Date(at)));
  return {
    news: [
      ...(hasMoved ? dealStands : []),
      ...section('Showings this week', seen.length ? [`${counted(seen.length, 'showing')}: ${daysOf(seen)}`] : []),
      ...section(
        'Open house',
        openHouses.flatMap(({ date, came }) =>
          came !== undefined && date > localDay(new Date(since)) ? [`${shortDay(date)}: ${cameWords(came)}`] : [],
        ),
      ),
      ...section('What buyers said', answers ? [...words, ...(feedback?.notes ?? []).map((note) => `“${note}”`)] : []),
      ...section(
        'Buyers asked',
        thisWeeks.map(({ q, a }) => (a ? `${q} — ${a}` : q)),
      ),
    ],
    more: [
      ...section(
        'Coming open houses',
        openHouses.flatMap(({ date, time, came }) => (came === undefined ? [`${shortDay(date)}${phrase(', ', time)}`] : [])).toReversed(),
      ),
      ...section('Asking nearby', homes(nearby)),
      ...section('Sold nearby', homes(sold.map((home) => ({ ...home, sub: home.sub && shortDay(home.sub) })))),
      ...(hasMoved ? [] : dealStands),
    ],
  };
}

/** Says only of what the page shows that there was none. */
function quietWords({ home, showings, questions }: SellerContent): string {
  const none = [...(showings ? ['no showings', 'no new feedback'] : []), ...(questions ? ['no questions'] : [])];
  if (!none.length) return `Here is how things stand at ${home.address}.`;
  return `It was a quiet week at ${home.address}: ${list.format(none)}.`;
}

export function sellerWeek(content: SellerContent): { subject: string; text: string; html: string } {
  const { home, agent } = content;
  const { news, more } = sectionsOf(content);
  const opening = news.length ? `Here is the week at ${home.address}.` : quietWords(content);
  const sections = [...news, ...more];
  return {
    subject: `Your week at ${home.address}`,
    text: [opening, ...sections.map(({ title, lines }) => [title, ...lines.map((line) => `- ${line}`)].join('\n')), agent]
      .filter(Boolean)
      .join('\n\n'),
    html: [
      `<p>${escaped(opening)}</p>`,
      ...sections.map(
        ({ title, lines }) => `<h3>${escaped(title)}</h3><ul>${lines.map((line) => `<li>${escaped(line)}</li>`).join('')}</ul>`,
      ),
      agent && `<p>${escaped(agent)}</p>`,
    ].join(''),
  };
}
