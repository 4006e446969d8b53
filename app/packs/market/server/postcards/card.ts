// A postcard as a page: its front, and a back for each address.
import { xmlText as esc } from '#core/shared/xml-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { AgentCard } from '#packs/homes/shared/buyer-zone.ts';
import { _mlrToBlock, type MailingRow } from './audience.ts';
import {
  _mlrDay,
  _mlrDefaultMessage,
  _mlrHeadline,
  _mlrMonth,
  type CardContent,
  type ListingContent,
  type MarketContent,
} from './content.ts';

/** In inches. */
export const CARD_SIZE: { width: number; height: number } = { width: 9, height: 6 };

const MLR_CSS = `
@page { size: 9in 6in; margin: 0 }
* { box-sizing: border-box; margin: 0 }
html { print-color-adjust: exact; -webkit-print-color-adjust: exact }
body { font: 11pt/1.45 "Helvetica Neue", Helvetica, Arial, "Liberation Sans", sans-serif; color: #18211e; background: #fff }
.card { position: relative; width: 9in; height: 6in; overflow: hidden; break-after: page; background: #fff }
.card:last-child { break-after: auto }
h1, h2, .big, .price { font-family: Georgia, "Times New Roman", "Liberation Serif", serif; font-weight: 700; letter-spacing: -.01em }
.market { padding: .55in .6in .5in; display: flex; flex-direction: column; background: #f6f2ea }
.kicker { font-size: 9.5pt; font-weight: 700; letter-spacing: .12em; text-transform: uppercase; color: #0f5c4c }
.market h1 { margin: .12in 0 .14in; max-width: 7.6in; font-size: 38pt; line-height: 1.12; text-wrap: balance }
.lede { max-width: 6.6in; color: #4b5652 }
.tiles { margin-top: auto; display: grid; grid-template-columns: repeat(3, 1fr); border-top: 2.5pt solid #0f5c4c }
.tile { padding: .2in .25in 0 0 }
.tile + .tile { padding-left: .25in; border-left: .75pt solid #d5cfc2 }
.big { font-size: 33pt; line-height: 1.1; font-variant-numeric: lining-nums }
.tile b { display: block; margin-top: .04in }
.tile small, .source { font-size: 9pt; color: #5d6864 }
.source { margin-top: .22in }
.photo { width: 100%; height: 4.35in; display: block; object-fit: cover; background: linear-gradient(160deg, #0f5c4c, #18211e) }
.band { height: 1.65in; padding: .24in .5in; display: grid; align-content: center }
.tag { position: absolute; left: .5in; top: 4.12in; padding: .07in .2in; background: #c2402c; color: #fff; font-weight: 700; font-size: 12.5pt }
.band h1 { font-size: 24pt; line-height: 1.15; overflow-wrap: anywhere }
.band .row { display: flex; justify-content: space-between; align-items: baseline; gap: .3in; color: #4b5652 }
.price { font-size: 26pt; line-height: 1; color: #18211e }
.back { padding: .42in .45in }
.say { width: 4.05in; height: 4.88in; display: flex; flex-direction: column; gap: .13in }
.say h2 { font-size: calc(18pt * var(--fit)); line-height: 1.18; overflow-wrap: anywhere }
.say p { font-size: calc(10.5pt * var(--fit)); line-height: 1.4; white-space: pre-line; overflow-wrap: anywhere }
.say .gap { display: block; height: .5em }
.say ul { list-style: none; padding: 0; font-size: 9.5pt }
.say li { display: flex; gap: .12in; justify-content: space-between; padding: .04in 0; border-top: .5pt solid #d5d8d6 }
.say li span:first-child { flex: 1 }
.home { font-size: 10pt }
.agent { margin-top: auto; display: flex; gap: .14in; align-items: center; font-size: 9.5pt; line-height: 1.4 }
.agent b { font-size: 12pt }
.face { flex: none; width: .78in; height: .78in; border-radius: 50%; display: grid; place-items: center; background: #0f5c4c center / cover; color: #fff; font-size: 17pt; font-weight: 700 }
.say .fine { font-size: 6.5pt; line-height: 1.35; color: #5d6864 }
.postage { position: absolute; right: .4in; top: .4in; width: 1.15in; height: 1in; padding: .08in; font-size: 8pt; text-align: center; color: #5d6864 }
.to { position: absolute; left: 4.95in; top: 2.75in; width: 3.6in; font-size: 11.5pt; line-height: 1.35 }
.guides .postage { border: 1pt dashed #9aa39f }
.guides::before { content: ""; position: absolute; left: 4.7in; top: 2.55in; right: .3in; bottom: .75in; border: 1pt dashed #9aa39f }
.guides::after { content: ""; position: absolute; left: 4.25in; right: 0; bottom: 0; height: .625in; border: 1pt dashed #9aa39f; border-width: 1pt 0 0 1pt }
.note { position: absolute; left: 4.75in; right: 1.75in; top: .4in; font-size: 7.5pt; line-height: 1.35; color: #5d6864 }
@media screen {
  body { padding: .25in; display: grid; gap: .25in; justify-content: center; background: #e4e6e3 }
  .card { box-shadow: 0 1px 3px #0003, 0 8px 28px #0002 }
}
@media print { .guides::before, .guides::after, .note { display: none } .guides .postage { border: 0 } }
`;

const part = (tag: string, className: string, inside: string): string =>
  inside ? `<${tag}${className && ` class="${className}"`}>${inside}</${tag}>` : '';
const joined = (...parts: (string | false)[]): string => parts.filter(Boolean).join(' · ');
const number = (value: number): string => value.toLocaleString('en-US');

function marketFront({ label, county, at, soldYear, soldQuarter, medianSold, priced, perSqft, perSqftN, trend }: MarketContent): string {
  const tile = (big: string, caption: string, small: string): string =>
    `<div class="tile"><div class="big">${esc(big)}</div><b>${caption}</b>${part('small', '', esc(small))}</div>`;
  const change = trend
    ? `${trend > 0 ? 'Up' : 'Down'} ${Math.abs(trend)}% in the last 90 days`
    : perSqft
      ? `from ${number(perSqftN)} sales`
      : '';
  return `<section class="card market"><div class="kicker">Market update · ${esc(_mlrMonth(at))}</div>
<h1>What homes in ${esc(label.replaceAll(' ', '\u00A0'))} sold for this year</h1>
${soldQuarter > 0 ? `<p class="lede">${number(soldQuarter)} of them in the last 90 days — every figure here from a recorded deed, not an estimate.</p>` : ''}
<div class="tiles">${tile(number(soldYear), 'Homes changed hands', 'in the last 12 months')}${tile(
    medianSold ? fullMoney(medianSold) : '—',
    'Median sale price',
    medianSold ? `from ${number(priced)} recorded prices` : 'too few recorded prices',
  )}${tile(perSqft ? fullMoney(perSqft) : '—', 'Per square foot', change)}</div>
<p class="source">From ${esc(county)} public records, read ${esc(_mlrDay(at))}.</p></section>`;
}

function listingFront({ kind, photo, address, town, facts, price, priceKnown }: ListingContent): string {
  return `<section class="card listing">${photo ? `<img class="photo" alt="" src="${esc(photo)}">` : '<div class="photo"></div>'}
<div class="tag">${kind === 'just_sold' ? 'Just sold' : 'Just listed'}</div>
<div class="band"><h1>${esc(address)}</h1>${part('div', '', esc(town))}
<div class="row">${part('span', '', esc(facts))}${priceKnown ? `<span class="price">${fullMoney(price)}</span>` : ''}</div></div></section>`;
}
export const _mlrFront = (content: CardContent): string => (content.kind === 'market' ? marketFront(content) : listingFront(content));

const isPicture = (photo: string): boolean => /^data:image\/[\w.+-]+;base64,[\w+/=]+$/.test(photo);

const agentLines = ({ name, title, firm, phone, email }: AgentCard, license: string): string[] =>
  [name || 'Your name', joined(title, firm), joined(phone, email), license].filter(Boolean);

/** The photo stands once in the style sheet, however many backs there are. */
export function _mlrAgentBlock(agent: AgentCard, license: string): string {
  const [name = '', ...lines] = agentLines(agent, license).map(esc);
  const face = isPicture(agent.photo) ? '<span class="face own"></span>' : `<span class="face">${esc(agent.initials || '·')}</span>`;
  return `<div class="agent">${face}<div>${[`<b>${name}</b>`, ...lines].join('<br>')}</div></div>`;
}

export interface CardOptions {
  /** The agent's own words; empty for the usual ones. */
  message: string;
  headline: string;
  license: string;
  orResident: boolean;
  /** Shows where the shop prints the address and the postage. */
  guides?: boolean;
  sample?: MailingRow | undefined;
  /** One back each. */
  recipients?: readonly MailingRow[];
}

const offerOf = ({ kind, price, priceKnown }: ListingContent): string =>
  priceKnown ? `${kind === 'just_sold' ? 'Sold for' : 'Offered at'} ${fullMoney(price)}` : '';
const shownSales = ({ recent }: MarketContent): MarketContent['recent'] => recent.slice(0, 3);

function subjectOf(content: CardContent): string {
  if (content.kind === 'market') {
    const rows = shownSales(content).map(
      ({ address, at, price }) => `<li><span>${esc(address)}</span><span>${esc(at)}</span><b>${fullMoney(price)}</b></li>`,
    );
    return part('ul', '', rows.join(''));
  }
  const { address, town, facts } = content;
  return `<div class="home">${[`<b>${esc(address)}</b>`, esc(joined(town, facts)), offerOf(content)].filter(Boolean).join('<br>')}</div>`;
}

/** An empty line takes half the room of another. */
const withGaps = (words: string): string => esc(words).replaceAll(/\s*\n\s*\n\s*/g, '<span class="gap"></span>');

const sum = (heights: readonly number[]): number => heights.reduce((all, one) => all + one, 0);
/** About how high a text becomes; all in points. */
function heightOf(text: string, size: number, width = 290): number {
  const letters = width / (size * 0.56);
  const lines = text.split('\n').map((line) => Math.ceil(line.trim().length / letters) || 0.5);
  return text ? sum(lines) * size * 1.42 : 0;
}

/** How large the heading and the words may be, so that the agent, their license and the fine print stay on the card. */
function sizeThatFits(heading: string, words: string, content: CardContent, agent: readonly string[], fine: string): number {
  const subject =
    content.kind === 'market'
      ? shownSales(content).map(({ address }) => heightOf(address, 9.5, 150) + 6.5)
      : [content.address, joined(content.town, content.facts), offerOf(content)].map((line) => heightOf(line, 10));
  const besideFace = Math.max(56, sum(agent.map((line, at) => heightOf(line, at ? 9.5 : 12, 220))));
  const room = 351 - 4 * 9.4 - sum(subject) - besideFace - heightOf(fine, 6.5);
  const sizes = [1, 0.95, 0.9, 0.85, 0.8, 0.75, 0.7, 0.65, 0.6];
  return sizes.find((size) => heightOf(heading, 18 * size) + heightOf(words, 10.5 * size) <= room) ?? 0.55;
}

export function _mlrBack(content: CardContent, agent: AgentCard, options: CardOptions, row?: MailingRow): string {
  const { message, headline, license, orResident, guides } = options;
  const [heading, words] = [headline || _mlrHeadline(content), message || _mlrDefaultMessage(content)];
  const sentences = [
    content.kind === 'market' &&
      `Figures from ${content.county} public records, read ${_mlrDay(content.at)}. Sales with no recorded price are counted but not priced.`,
    'If your home is currently listed with a broker, please disregard — this is not a solicitation of that listing.',
    'Equal Housing Opportunity.',
  ];
  const fine = sentences.filter(Boolean).join(' ');
  const size = sizeThatFits(heading, words, content, agentLines(agent, license), fine);
  return `<section class="card back${guides ? ' guides' : ''}"><div class="say" style="--fit:${size}"><h2>${esc(heading)}</h2>
<p>${withGaps(words)}</p>${subjectOf(content)}
${_mlrAgentBlock(agent, license)}<p class="fine">${esc(fine)}</p></div>
<div class="postage">${guides ? 'Postage / permit<br>from your print shop' : ''}</div>${_mlrToBlock(row, orResident)}
${guides ? '<p class="note">Preview only: the dashed guides do not print. The shop prints each address here from mailing-list.csv, and postage or its permit top right.</p>' : ''}</section>`;
}

export function _mlrHtml(content: CardContent, agent: AgentCard, options: CardOptions): string {
  const { recipients = [], sample } = options;
  const backs = recipients.length
    ? recipients.map((row) => _mlrBack(content, agent, options, row))
    : [_mlrBack(content, agent, options, sample)];
  const face = isPicture(agent.photo) ? `.own { background-image: url(${agent.photo}) }` : '';
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Postcard</title><style>${MLR_CSS}${face}</style></head><body>${_mlrFront(content)}${backs.join('')}</body></html>`;
}
