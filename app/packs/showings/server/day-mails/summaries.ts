// The day behind them, for each buyer who came along.
import type { App } from '#core/server/app.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { buyers, forDays, homeAreas, listings, personKeys } from '#packs/homes/server/door.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { asked } from '#packs/homes/shared/listing.ts';
import { standingOffer, type OfferRead } from '#packs/values/shared/home-reads.ts';
import { dayLabel, money } from '../../shared/day-mails.ts';
import type { RatedShowing } from '../ratings/pool.ts';
import { scoreOf } from '../ratings/pool.ts';
import { filledBar, quoted } from './bars.ts';
import type { DayMail } from './send.ts';
import { _sdGroupStamp, answersOf, type RatedDay, type StopSaid } from './rated-day.ts';

export interface Reader {
  id: string;
  name: string;
  email: string;
  zone: string;
}

/** Who came along and can be written to. */
export function readersOf(app: App, dayId: string): Reader[] {
  return app
    .use(buyers)
    ._bzBuyers(dayId)
    .filter(({ email }) => email)
    .map(({ id, name, email }) => ({ id, name, email, zone: app.use(forDays).zoneLink(id)?.url ?? '' }));
}

/** The ways back into a Rudi Zadu, each with the kind of section that it leads to. */
const boxes = { 'The homes you saw': 'bz_history', 'Homes that fit you': 'bz_fits', 'Your favorites': 'bz_fits', 'Ask a question': 'qa' };

/** What the agent worked out of a home, and where it lies. */
export interface HomeExtras {
  /** As a data address, or where it lies on the web. */
  picture?: string;
  offer?: OfferRead;
  area?: { name: string; text: string };
}
const mostPictures = 4;
const longestArea = 420;

function areaOf(app: App, home: Listing): HomeExtras['area'] {
  const { _areaAll, _areaForHome } = app.use(homeAreas);
  const written = _areaAll().filter(({ overview }) => text(overview));
  const area = _areaForHome(home, written);
  const words = text(area?.overview);
  const cut = words.length > longestArea ? `${words.slice(0, words.lastIndexOf(' ', longestArea))}…` : words;
  return area && cut ? { name: text(area.name), text: cut } : undefined;
}

/** By stop. Few homes have their picture in the mail, so that it stays light. */
export async function readExtras(app: App, { stops }: RatedDay): Promise<ReadonlyMap<string, HomeExtras>> {
  const found = new Map<string, HomeExtras>();
  let pictures = 0;
  // A town is told of once, on its first home.
  const towns = new Set<string>();
  for (const { stop } of stops) {
    const listing = stop.listingId ? app.use(listings)._bzFindListing(stop.listingId) : undefined;
    const isWanted = pictures < mostPictures;
    const own = /^https:\/\/|^data:image\//i.test(text(stop.photo)) ? text(stop.photo) : '';
    const picture = isWanted ? own || (listing ? await app.use(forDays).cover(listing._type, listing.id) : '') : '';
    if (picture) pictures += 1;
    const lies = listing && areaOf(app, listing);
    const area = lies && !towns.has(lies.name) ? lies : undefined;
    if (area) towns.add(area.name);
    const offer = listing && standingOffer(listing);
    found.set(stop.id, { ...(picture && { picture }), ...(offer && { offer }), ...(area && { area }) });
  }
  return found;
}

function pctOf(percent: number): string {
  if (!percent) return 'at the list price';
  return `${Math.abs(percent)}% ${percent < 0 ? 'under' : 'over'} the list price`;
}

const hands = { buyer: 'the buyer has the upper hand', even: 'an even match', seller: 'the seller has the upper hand' } as const;

export function offerHtml(offer: OfferRead | undefined, isForAgent: boolean): string {
  if (!offer?.target) return '';
  const { stance, headline, opening, openingPct, target, targetPct, walkAway, walkAwayPct, listPrice, why = [], confidence, at } = offer;
  const figures: [label: string, amount: number, below: string][] = [
    ['Open at', opening, pctOf(openingPct)],
    ['Aim for', target, pctOf(targetPct)],
    ['Walk away above', walkAway, pctOf(walkAwayPct)],
    ...(listPrice ? [['List price', listPrice, ''] as [string, number, string]] : []),
  ];
  const cells = figures.map(
    ([label, amount, below]) =>
      `<td valign="top" style="padding:4px 12px 4px 0"><div style="font-size:12px;color:#55607a">${label}</div><b>${xmlText(money(amount) || '—')}</b><div style="font-size:12px;color:#55607a">${below}</div></td>`,
  );
  const sure = isForAgent && confidence ? `${confidence} read${phrase(' · ', text(at).slice(0, 10))}` : '';
  return [
    `<div style="border-top:1px solid #e6e9f0;margin-top:12px;padding-top:10px"><p style="margin:0"><b>What to offer</b>${isForAgent ? '' : ' · from your agent'}${stance ? ` <span style="color:#55607a">${hands[stance]}</span>` : ''}</p>`,
    headline && `<p style="margin:4px 0">${xmlText(headline)}</p>`,
    `<table cellspacing="0" cellpadding="0"><tr>${cells.join('')}</tr></table>`,
    why.length > 0 && `<p style="margin:4px 0;font-size:13px">${why.map(xmlText).join(' · ')}</p>`,
    sure && `<p style="margin:4px 0;font-size:12px;color:#55607a">${xmlText(sure)}</p>`,
    '</div>',
  ]
    .filter(Boolean)
    .join('');
}

const areaMailHtml = ({ name, text: words }: NonNullable<HomeExtras['area']>): string =>
  `<div style="border-top:1px solid #e6e9f0;margin-top:12px;padding-top:10px"><p style="margin:0"><b>${xmlText(name)}</b></p><p style="margin:4px 0;font-size:13px">${xmlText(words)}</p></div>`;

export function card({ label, stop, said }: StopSaid, isForAgent: boolean, { picture, offer, area }: HomeExtras = {}): DrawnHome {
  const { score } = scoreOf(said);
  const whoLabel = ({ buyer }: RatedShowing): string => (isForAgent ? text(buyer) || 'A buyer' : 'You said');
  const people = said.map((one) => ({
    who: whoLabel(one),
    answers: answersOf(one),
    note: text(one.feedback),
  }));
  const sub = text(stop.sub);
  const drawn = people.map(
    ({ who, answers, note }) =>
      `<p style="margin:8px 0 2px"><b>${xmlText(who)}</b></p>${answers.map(([question, answer]) => `<div>${xmlText(`${asked(question)} ${answer}`)}</div>`).join('')}${note && `<p style="margin:4px 0">${quoted(note)}</p>`}`,
  );
  const percent = score === null ? '' : `${score}%`;
  const offered = offer?.target
    ? `- Aim for ${money(offer.target)}, open at ${money(offer.opening)}, walk away above ${money(offer.walkAway)}`
    : '';
  return {
    html: [
      '<div style="border:1px solid #e6e9f0;border-radius:8px;padding:14px;margin:10px 0">',
      picture && `<img src="${xmlText(picture)}" alt="" width="100%" style="border-radius:6px;max-width:560px">`,
      `<h3 style="margin:6px 0 0">${xmlText(label)} ${percent}</h3>`,
      sub && `<div>${xmlText(sub)}</div>`,
      score !== null && filledBar(score, 6),
      ...drawn,
      offerHtml(offer, isForAgent),
      area && areaMailHtml(area),
      '</div>',
    ]
      .filter(Boolean)
      .join(''),
    text: [
      [label, percent].filter(Boolean).join(' · '),
      ...people.flatMap(({ who, answers, note }) => [
        ...(isForAgent ? [who] : []),
        ...answers.map(([question, answer]) => `- ${asked(question)} ${answer}`),
        ...(note ? [`- “${note}”`] : []),
      ]),
      ...(offered ? [offered] : []),
    ].join('\n'),
  };
}
interface DrawnHome {
  html: string;
  text: string;
}
/** What all mails about one day have in common. */
export interface DayWords {
  from: string;
  recap?: string;
  extras?: ReadonlyMap<string, HomeExtras>;
}

/** With a reader, only their own words; without one it is the agent's copy, with everybody's. */
export function _sdBuyerSummaryMail(app: App, { day, stops }: RatedDay, { from, recap = '', extras }: DayWords, reader?: Reader): DayMail {
  const key = reader ? app.use(personKeys)._zevirPersonKey(reader.id) : '';
  const isOwn = ({ buyerKey, buyerRef }: RatedShowing): boolean => buyerKey === key || buyerRef === `contact:${reader?.id}`;
  const shown = reader ? stops.map((one) => ({ ...one, said: one.said.filter(isOwn) })) : stops;
  const cards = shown.map((one) => card(one, !reader, extras?.get(one.stop.id)));
  // A day that was begun by hand may have no date.
  const when = phrase(' on ', dayLabel(text(day.date).slice(0, 10)));
  const opening = `Here are the homes we saw${when}.`;
  const hello = `Hi ${firstNameOf(reader?.name ?? '') || firstNameOf(from) || 'there'},`;
  const paragraphs = recap.split(/\n+/).flatMap((words) => (words ? `<p>${xmlText(words)}</p>` : []));
  const links = Object.entries(boxes).map(
    ([label, section]) =>
      `<a href="${xmlText(`${reader?.zone}#section=${section}`)}" style="display:inline-block;border:1px solid #7c3aed;border-radius:8px;padding:10px;margin:4px">${label}</a>`,
  );
  return {
    key: reader?.id ?? '',
    // A home that nobody rated may leave the day, as when it is sold: that is no reason to write again.
    stamp: _sdGroupStamp(shown.filter(({ said }) => said.length)),
    to: reader?.email ?? text(app.loadConfig().userEmail),
    subject: reader ? `The homes we saw${when}` : `Your copy: ${text(day.name) || `the showing day${when}`}`,
    text: [hello, opening, recap, ...cards.map((one) => one.text), reader?.zone && `Your page: ${reader.zone}`, from]
      .filter(Boolean)
      .join('\n\n'),
    html: `<div style="max-width:600px"><p>${xmlText(hello)}</p><p>${xmlText(opening)}</p>${paragraphs.join('')}${cards.map((one) => one.html).join('')}${reader?.zone ? `<p>${links.join('')}</p>` : ''}<p>${xmlText(from)}</p></div>`,
  };
}
