// The homes on the page of a buyer's household: what the agent lists, and what fits those who read it.
import { attributes, html, type Html } from '#core/page/html.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { HomeCard } from '#packs/homes/shared/home-card.ts';
import type { HomeMarks } from '#packs/homes/shared/zone-payload.ts';
import type { PastDay, SeenHome } from '#packs/homes/shared/past-day.ts';
import type { ComingDay } from '#packs/showings/shared/coming-day.ts';
import { dayLabel } from '#packs/showings/shared/day-mails.ts';
import { fitsCount } from '#zones/builder/shared/buyers.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { act, element } from '../base/act.ts';
import { busy, clear, say, sayDone, submitOf, typedIn } from '../base/controls.ts';
import { tell, tellsPreview } from '../base/dialogs.ts';
import { sendAct } from '../base/live.ts';
import {
  asLink,
  button,
  chip,
  dotted,
  errorLine,
  figures,
  firstName,
  fold,
  form,
  inRow,
  input,
  isPicture,
  line,
  mdHtml,
  meter,
  noteLine,
  outLink,
  picture,
  submit,
  textBox,
  type Content,
} from '../base/markup.ts';
import { _whoName, redraw, rememberName, whoAmI, zone } from '../base/state.ts';
import { pageEmbedHtml } from '../cards/media.ts';
import { reveal } from '../navigation.ts';

type Mark = HomeMarks[string];
const none: Mark = { starred: [], asked: [] };
const marksOf = (id: string): Mark => zone.HOMES[id] ?? none;
/** A reader without a link of their own is known by the name that they gave. */
const isOwn = (flag: true | undefined, names: readonly string[]): boolean =>
  flag === true || (!zone.REF && names.includes(whoAmI() || 'Prospect'));
const bands: Readonly<Record<string, string>> = { high: 'Strong fit', mid: 'Good fit', low: 'Worth a look' };
const weekMs = 7 * 86_400_000;
const isNew = ({ newAt = '' }: HomeCard): boolean => Date.now() - Date.parse(newAt) < weekMs;

/** The photo that each home shows, where the reader turned on. */
const turnedTo = new Map<string, number>();

function gallery({ id, label, photos = [], photo }: HomeCard): Html {
  const all = photos.length ? photos : [photo ?? ''];
  const at = (turnedTo.get(id) ?? 0) % all.length;
  const turn = (by: number, words: string, sign: string): Content =>
    all.length > 1 && button(sign, act('homeTurn', id, by), { class: 'zp-home-turn', 'aria-label': words });
  return html`<div class="zp-home-photo">
    ${isPicture(all[at]) ? picture(all[at], 'zp-cover', label) : html`<span class="zp-cover" aria-hidden="true" data-letter="⌂"></span>`}
    ${turn(-1, 'The photo before', '‹')}${turn(1, 'The next photo', '›')}${all.length > 1 && html`<small>${at + 1} / ${all.length}</small>`}
  </div>`;
}

const yearly = (dollars: number): string => `$${Math.round(dollars).toLocaleString('en-US')} a year`;

function costs({ priceNum, annualTax, taxRate, hoaMonthly }: SeenHome): [string, string][] {
  const tax = annualTax ? yearly(annualTax) : taxRate && priceNum ? `about ${yearly((priceNum * taxRate) / 100)}` : '';
  return [
    ...(tax ? [['Property tax', tax] as [string, string]] : []),
    ...(hoaMonthly ? [['HOA', `$${hoaMonthly.toLocaleString('en-US')} a month`] as [string, string]] : []),
  ];
}

function feedbackOf({ feedback }: HomeCard): Content {
  if (!feedback) return '';
  const cells = feedback.cells.map(({ label, options, counts }) => {
    const total = Object.values(counts).reduce((sum, count) => sum + count, 0);
    return html`<p class="zp-label">${label}</p>${options.flatMap((option) => (counts[option] ? line(option, counts[option], meter((counts[option] / total) * 100)) : []))}`;
  });
  return fold(html`<b>What others thought</b> <span class="zp-count">${feedback.n}</span>`, [
    cells,
    feedback.notes.map((note) => line(`“${note}”`)),
  ]);
}

function documentsOf({ docRows = [] }: HomeCard): Content {
  if (!docRows.length) return '';
  const rows = docRows.map(({ label, kind, when, text, more }) =>
    text
      ? fold(html`<b>${label}</b><span class="zp-side">${dotted(kind, when)}</span>`, [
          html`<div class="zp-lines">${text}</div>`,
          more && noteLine('The rest is in the document itself. Ask for it.'),
        ])
      : line(html`<b>${label}</b>`, dotted(kind, when)),
  );
  return fold(html`<b>Documents</b> <span class="zp-count">${docRows.length}</span>`, rows);
}

function askForm({ id }: SeenHome): Html {
  const who = !_whoName() && input('name', 'Your name', { autocomplete: 'name', maxlength: 120 });
  const parts = [
    textBox('text', 'Ask about this home…', { maxlength: 2000 }),
    inRow(who, submit('Ask', { class: 'zp-button' })),
    errorLine(),
  ];
  return form(act('homeAsk', element, id), parts, { 'data-home': id });
}

function askedBefore({ faq = [] }: SeenHome): Content {
  return (
    faq.length > 0 &&
    fold(
      html`<b>Asked before</b> <span class="zp-count">${faq.length}</span>`,
      faq.map(({ q, a }) => line(html`<b>${q}</b>`, '', a)),
    )
  );
}

function details(home: HomeCard): Html {
  const { facts, description, insights, marketRead, site } = home;
  const parts = [
    mdHtml(description),
    facts.length > 0 && figures([...facts, ...costs(home)].map(([label, value]) => [value, label])),
    marketRead?.html
      ? fold(html`<b>${marketRead.headline}</b>`, pageEmbedHtml({ title: 'A buyer’s read of it', html: marketRead.html, height: 320 }))
      : marketRead?.headline && html`<p><b>${marketRead.headline}</b></p>`,
    insights && fold(html`<b>Around this home</b>`, pageEmbedHtml({ title: 'Around this home', html: insights, height: 520 })),
    askedBefore(home),
    feedbackOf(home),
    documentsOf(home),
    site && html`<p>${outLink(site, 'See the listing →')}</p>`,
    askForm(home),
  ];
  return fold(html`<b>More about this home</b>`, parts, { 'data-about': home.id });
}

/** Its size and its rooms. */
const isMeasure = (reason: string): boolean => /^[\d.,]+ (?:beds?|baths?|sq ft)$/.test(reason);

/** Why it fits: what speaks for it, without what is missing or stands over it already. */
const reasonsOf = ({ why = [], town, sub }: HomeCard): string[] =>
  why
    .filter((reason) => !/^not |over budget|short$|deal-breaker|^under their/.test(reason))
    .filter((reason) => !isMeasure(reason) && reason !== `in ${town}` && !sub.split(' · ').includes(reason))
    .map((reason) => reason.replace(/^has: /, ''))
    .slice(0, 4);

function homeTile(home: HomeCard, isFits: boolean): Html {
  const { id, label, town, state, price, sub, status, fit = '' } = home;
  const { starred, asked, iStarred, iAsked } = marksOf(id);
  const [isStarred, isAsked] = [isOwn(iStarred, starred), isOwn(iAsked, asked)];
  const others = starred.filter((name) => name !== zone.VIEWER?.name);
  const chips = [
    isNew(home) && chip('New', 'good'),
    (isFits || fit !== 'low') && bands[fit] && chip(bands[fit]),
    !/^active$/i.test(status) && status && chip(status, 'soon'),
  ];
  return html`<article class="zp-home" data-key="${id}" data-home="${id}">
    ${gallery(home)}
    <div class="zp-home-words">
      <div class="zp-row"><b class="zp-home-price">${price || 'Price on request'}</b>${chips}</div>
      <h4>${label}</h4>
      ${noteLine(dotted([town, state].filter(Boolean).join(', '), sub))}
      ${noteLine(dotted(...reasonsOf(home)))}
      ${others.length > 0 && noteLine(`★ ${others.join(', ')}`)}
      <div class="zp-row">
        ${button(isStarred ? '★ Starred' : '☆ Star', act('homeMark', element, 'star', id, !isStarred), { 'aria-pressed': String(isStarred) })}
        ${button(isAsked ? '✓ Asked to see it' : 'Ask to see it', act('homeMark', element, 'see', id, !isAsked), { 'aria-pressed': String(isAsked) })}
        ${isFits && button('Not for us', act('homeMark', element, 'hide', id, true), asLink)}
      </div>
      ${details(home)}
    </div>
  </article>`;
}

const grid = (homes: readonly HomeCard[], isFits = false): Html =>
  html`<div class="zp-homes">${homes.map((home) => homeTile(home, isFits))}</div>`;

function fitsHtml({ fits: others = [], listings = [], blocks, stage }: ZonePayload, count: unknown): Content {
  // The agent's own homes are judged like any other, and each shows once: among the listings, where the page has them.
  const own = listings.filter(({ fit }) => fit === 'high' || fit === 'mid');
  const showsListings = blocks?.some(({ kind }) => kind === 'bz_listings');
  const fits = showsListings ? others : [...others, ...own].toSorted((a, b) => (b.score ?? 0) - (a.score ?? 0));
  const shown = fits.filter(({ id }) => !marksOf(id).iHid);
  const hidden = fits.filter(({ id }) => marksOf(id).iHid);
  if (!fits.length && stage === 'closing') return noteLine('You have found your home.');
  if (!fits.length && own.length)
    return noteLine(`What fits is among the listings on this page: ${own.map(({ label }) => label).join(', ')}.`);
  if (!fits.length) return noteLine('No home fits yet. The next one that does appears here by itself.');
  const me = firstName(zone.VIEWER?.name).toLowerCase();
  const isMine = ({ forWho = [] }: HomeCard): boolean => !me || forWho.some((name) => name.toLowerCase() === me);
  const best = shown.filter((home) => isMine(home) && home.fit !== 'low').slice(0, fitsCount(count));
  const rest = shown.filter((home) => !best.includes(home));
  return [
    best.length > 0 && grid(best, true),
    rest.length > 0 &&
      fold(html`<b>More homes that fit</b> <span class="zp-count">${rest.length}</span>`, grid(rest, true), { open: !best.length }),
    hidden.length > 0 &&
      fold(
        html`Not for you <span class="zp-count">${hidden.length}</span>`,
        hidden.map(({ id, label, price }) => line(label, button('Bring back', act('homeMark', element, 'hide', id, false), asLink), price)),
      ),
  ];
}

function stepsHtml({ steps = [], stage }: ZonePayload): Html {
  const now = steps.findIndex(({ key }) => key === stage);
  const items = steps.map(
    ({ label, blurb }, at) =>
      html`<li${attributes({ 'data-state': at < now ? 'done' : at === now ? 'now' : undefined, 'aria-current': at === now ? 'step' : undefined })}><b>${label}</b>${noteLine(blurb)}</li>`,
  );
  return html`<ol class="zp-way">${items}</ol>`;
}

function agentHtml({ agent }: ZonePayload, block: Block): Content {
  if (!agent) return '';
  const own = (field: string): string => String(block[field] ?? '').trim();
  const phone = own('phone') || agent.phone;
  const site = own('site');
  const facts = dotted(
    phone && html`<a href="${telOf(phone)}">${phone}</a>`,
    agent.email && html`<a href="mailto:${agent.email}">${agent.email}</a>`,
    site && outLink(wholeAddress(site), site),
  );
  const photo =
    picture(own('photo') || agent.photo, 'zp-avatar zp-large') ||
    html`<span class="zp-avatar zp-large" aria-hidden="true">${agent.initials}</span>`;
  return [
    html`<div class="zp-person">${photo}<div><b>${agent.name}</b><small>${dotted(own('role') || agent.title, agent.firm)}</small><small>${facts}</small></div></div>`,
    own('license') && noteLine(`License ${own('license')}`),
    mdHtml(block.body),
  ];
}

function areasHtml({ areas = [] }: ZonePayload): Content {
  return areas.map(({ name, hero, credit, more = [], parts }) =>
    fold(html`<b>${name}</b>`, [
      picture(hero, 'zp-cover', name),
      hero && noteLine(credit),
      parts.map(([label, text]) => html`<h4 class="zp-label">${label}</h4>${mdHtml(text)}`),
      more.map((one) => [picture(one.src, 'zp-cover', name), noteLine(one.credit)]),
    ]),
  );
}

/** A day on which homes are shown, with its times and breaks. */
function comingHtml({ date, range, rows }: ComingDay): Content {
  return [
    html`<h4 class="zp-label">${dayLabel(date)}${range && html` · ${range}`}</h4>`,
    rows.map((row) =>
      row.kind === 'break'
        ? html`<p><small>${dotted(row.time, row.label)}</small></p>`
        : html`<p><b>${row.addr}</b><br /><small>${dotted(row.time, row.town, row.price, row.facts)}</small></p>`,
    ),
  ];
}

/** A home that was seen, opened like one on the page. */
function seenHtml(home: SeenHome): Html {
  const facts = [...(home.price ? [['Price', home.price]] : []), ...(home.status ? [['Status', home.status]] : []), ...costs(home)];
  return fold('More about this home', [
    facts.length > 0 && figures(facts.map(([label = '', value = '']) => [value, label])),
    askedBefore(home),
    askForm(home),
  ]);
}

/** A day behind them, with what each of them thought. */
function pastHtml({ date, name, summary, isOld, stops }: PastDay): Content {
  return [
    html`<h4 class="zp-label">${dayLabel(date)}${name && html` · ${name}`}</h4>`,
    summary && html`<p class="zp-lines">${summary}</p>`,
    zone.PREVIEW && isOld && noteLine('The day in words is written anew when you publish.'),
    stops.map(
      ({ label, sub, said, home }) =>
        html`<p><b>${label}</b>${sub && html` <small>${sub}</small>`}${said.map(({ who, answers, note }) => html`<br /><small>${dotted(who, ...answers.map(([question, answer]) => html`${question} <b>${answer}</b>`), note && `“${note}”`)}</small>`)}</p>${home && seenHtml(home)}`,
    ),
  ];
}

/** What a section of a buyers' page shows; undefined for a section that other zones have too. */
export function homesSection(block: Block): Content | undefined {
  const payload = zone.PAYLOAD ?? {};
  switch (block.kind) {
    case 'bz_listings':
      return [payload.listings?.length ? grid(payload.listings) : noteLine('No listings at the moment.'), areasHtml(payload)];
    case 'bz_fits':
      return [fitsHtml(payload, block['count']), !payload.blocks?.some(({ kind }) => kind === 'bz_listings') && areasHtml(payload)];
    case 'bz_steps':
      return payload.steps?.length ? stepsHtml(payload) : '';
    case 'bz_agent':
      return agentHtml(payload, block);
    case 'bz_history':
      return historyHtml(payload);
    case 'bz_inspections':
      return block.rows?.length ? undefined : noteLine('No inspection yet.');
    default:
      return undefined;
  }
}

export function homeTurn(id: string, by: number): void {
  const home = [...(zone.PAYLOAD?.fits ?? []), ...(zone.PAYLOAD?.listings ?? [])].find((one) => one.id === id);
  const count = home?.photos?.length || 1;
  turnedTo.set(id, ((turnedTo.get(id) ?? 0) + by + count) % count);
  redraw();
}

/** A page that was last published before a day still holds it as one to come. */
function historyHtml({ comingDays = [], pastDays = [] }: ZonePayload): Content {
  const today = _zvTodayLocal();
  const coming = comingDays.filter(({ date }) => date >= today);
  return coming.length || pastDays.length
    ? [...coming.map(comingHtml), ...pastDays.map(pastHtml)]
    : noteLine('The homes that you see together, and what you thought of them, come here.');
}

/** Stars a home, asks to see it or puts it aside, or takes that back. The page shows it once the service has it. */
export async function homeMark(pressed: HTMLButtonElement, kind: 'star' | 'see' | 'hide', id: string, done: boolean): Promise<void> {
  if (tellsPreview()) return;
  const name = whoAmI();
  const answer = await busy(pressed, '', sendAct({ kind, about: `listing:${id}`, done, ...(name && { name }) }));
  if (!answer.ok) return tell(answer.error);
  const { starred, asked, ...own } = marksOf(id);
  const toggled = (names: readonly string[]): string[] => [
    ...names.filter((one) => one !== (name || 'Prospect')),
    ...(done ? [name || 'Prospect'] : []),
  ];
  const flag = done || undefined;
  zone.HOMES = {
    ...zone.HOMES,
    [id]: {
      ...own,
      starred: kind === 'star' ? toggled(starred) : starred,
      asked: kind === 'see' ? toggled(asked) : asked,
      ...(kind === 'star' && { iStarred: flag }),
      ...(kind === 'see' && { iAsked: flag }),
      ...(kind === 'hide' && { iHid: flag }),
    },
  };
  redraw();
}

export async function homeAsk(box: HTMLFormElement, id: string): Promise<void> {
  const { text, name = '' } = typedIn(box, 'text', 'name');
  const who = name || _whoName();
  if (zone.PREVIEW) return say(box, 'This is a preview — nothing here posts.');
  if (!text) return say(box, 'Type your question first.', 'text');
  if (!who) return say(box, 'Add your name so they know who’s asking.', 'name');
  const answer = await busy(submitOf(box), 'Sending…', sendAct({ kind: 'question', text, name: who, about: `listing:${id}` }));
  if (!answer.ok) return say(box, answer.error);
  rememberName(who);
  clear(box, { text });
  sayDone(box, 'Sent — the answer comes to this page.');
}

/** A link from a mail leads to one home. */
export function openAddressedHome(): void {
  const id = new URLSearchParams(location.hash.slice(1)).get('home');
  const target = id && document.querySelector(`[data-home="${CSS.escape(id)}"]`);
  if (target) reveal(target, 'start');
}
