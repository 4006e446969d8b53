/** Turns as bubbles: a chat with the oldest on top, or the threaded view's turns in their companies' colours. */
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html, trusted } from '#core/page/html.ts';
import { avatar } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { holdsPhoto } from '#mail/composer/shared/quoting.ts';
import { _zvBareAddr, domainOf } from '../../shared/turns/names.ts';
import { turnTime } from '../../shared/turns/turns.ts';
import { _inboxDomColor, _msgColorFor, _zvTurnPrimeDom, type Colours, pairInForce, ownColours } from './colours.ts';
import { _msgDisplayName, photoOf, userName } from './identity.ts';
import { _inboxBubbleStyle, _msgBubbleLook, _zvBubbleBorderCss, type BubbleLook } from './looks.ts';
import {
  _zvDropDeadDecor,
  _zvNoteIsRich,
  _zvRichNormalize,
  _zvStripEmbeddedHistoryHtml,
  holdsRows,
  lacksWords,
  linkWords,
  namesRemote,
} from './mail-html.ts';
import { _emailImgBar, showsPictures } from './trust.ts';
import type { NamedTurn } from './turns.ts';

/** A turn of the pipeline, or as much of one as another screen knows. */
export interface ShownTurn extends Partial<NamedTurn> {
  dir: 'in' | 'out';
  text: string;
  /** Who wrote a mail that went out, where it was not the user. */
  whoOut?: string;
  /** The address of the speaker's photograph. */
  picture?: string | undefined;
  /** Stands under the text: the files that came along. */
  files?: Html | false;
  /** Stands in the place of the time. */
  state?: string;
}

const longDay = localFormat('en', { weekday: 'long', month: 'short', day: 'numeric' });

export function _msgDayLabel(date: string | number): string {
  const day = new Date(date || NaN);
  if (Number.isNaN(day.getTime())) return '';
  const isDay = (time: number): boolean => new Date(time).toDateString() === day.toDateString();
  return isDay(Date.now()) ? 'Today' : isDay(inDays(-1)) ? 'Yesterday' : longDay.format(day);
}

export function _msgTime(date: string | number): string {
  const time = new Date(date || NaN);
  return Number.isNaN(time.getTime()) ? '' : _clock(time);
}

/** The label of a day, and its year where that is another than this. */
function dayOf(date: string | number): string {
  const [label, year] = [_msgDayLabel(date), new Date(date).getFullYear()];
  return /\d/.test(label) && year !== new Date().getFullYear() ? `${label}, ${year}` : label;
}
export const whenOf = (date: string | number): string => [dayOf(date), _msgTime(date)].filter(Boolean).join(', ');

/** The note under a turn that the server shortened. */
export function _turnCutHtml({ cut, mId }: Pick<ShownTurn, 'cut' | 'mId'>): Html {
  if (!cut) return html``;
  const way = mId
    ? html`<button type="button" class="text-link" onclick="${call('_inboxOpenOriginal', mId)}">open the full message</button>`
    : 'open the message to read the rest';
  return html`<div class="bub-cut">✂ Cut for length — ${way}</div>`;
}

function nameOf({ dir, who = '', whoOut, _name }: ShownTurn): string {
  if (dir !== 'out') return _name || _msgDisplayName(who) || 'Unknown';
  return whoOut || (who && who.toLowerCase() !== 'you' && userName()) || 'You';
}

interface Dress extends BubbleLook {
  /** Of the speaker's name. */
  ink: string;
  time: string;
  company?: string | undefined;
}

function bubble(turn: ShownTurn, { bg, bd, tx, ink, time, company }: Dress): Html {
  const { dir, mId, si, text, files } = turn;
  const [name, address] = [nameOf(turn), turn._email || _zvBareAddr(turn.who)];
  const { bs, br } = _inboxBubbleStyle();
  const corners = dir === 'out' ? `${br} ${br} min(4px,${br}) ${br}` : `${br} ${br} ${br} min(4px,${br})`;
  const style = `--p:${ink};background:${bg};color:${tx};border-radius:${corners};${_zvBubbleBorderCss(bs, bd)}`;
  // Only the user's own mail is trusted, and no words that somebody else's mail puts into the user's mouth.
  const isOwn = dir === 'out' && !si;
  const rich = mId && !si && { 'data-msgrich': mId, 'data-from': turn.mFrom };
  // Tells the menu of a marked passage whose words it holds.
  const speaker = {
    'data-said-in': mId,
    'data-said-by': dir === 'in' && address ? `"${name.replaceAll('"', '')}" <${address}>` : undefined,
  };
  return html`<div${attributes({ class: dir === 'out' ? 'turn mine' : 'turn', ...speaker })}>
    ${avatar({ name, picture: turn.picture ?? photoOf(address) })}
    <div class="bub" style="${style}">
      <header><b${attributes({ title: address || undefined })}>${name}</b>${company && html`<span class="bub-org cut">${company}</span>`}<time>${turn.state ?? time}</time></header>
      <div${attributes({ class: 'bub-text', dir: 'auto', 'data-links-of': isOwn ? undefined : _zvBareAddr(turn.mFrom) || address, ...rich })}>${linked(text)}</div>${_turnCutHtml(turn)}${files}
    </div>
  </div>`;
}

export function _msgBubble(turn: ShownTurn): Html {
  const isMine = turn.dir === 'out';
  return bubble(turn, { ..._msgBubbleLook(isMine), ink: isMine ? '#5ed6a4' : _msgColorFor(nameOf(turn)), time: _msgTime(turnTime(turn)) });
}

/** A picked palette paints the thread's main counterparty; every other party wears its company's colour. */
function partyColours({ dir, _email = '', _company, who }: ShownTurn): Colours {
  const domain = domainOf(_email);
  if (dir === 'out') return ownColours();
  return (domain === _zvTurnPrimeDom && pairInForce()?.in) || _inboxDomColor(domain || _company || who || '?');
}

/** One turn of the threaded view. */
export function _inboxTurnHtml(turn: ShownTurn): Html {
  const { c, dim, bd } = partyColours(turn);
  const time = whenOf(turnTime(turn));
  const ink = turn.dir === 'out' ? c : _msgColorFor(nameOf(turn));
  return bubble(turn, { bg: dim, bd, tx: 'var(--text)', ink, time, company: turn.dir === 'out' ? '' : turn._company });
}

/** The column of a thread's bubbles, whose designed mails get their HTML once it stands in the page. */
export function column(hash: string, content: Html[]): Html {
  if (!content.length) return html`<p class="muted">No readable content.</p>`;
  setTimeout(() => void _msgRichUpgrade(hash));
  return html`<div class="convo" data-own-menu data-msgconvo="${hash}">${content}</div>`;
}

/** A conversation with its oldest turn first; `turns` come with the newest first. */
export function _msgConvoBodyHtml(turns: readonly ShownTurn[], hash: string): Html {
  let shown = '';
  const withDay = (turn: ShownTurn): Html => {
    const day = dayOf(turnTime(turn));
    const pill = day && day !== shown && html`<span class="day" data-msgday="${_msgDayLabel(turnTime(turn))}">${day}</span>`;
    shown = day || shown;
    return html`${pill}${_msgBubble(turn)}`;
  };
  return column(hash, turns.toReversed().map(withDay));
}

const longestRich = 120_000;

interface Design {
  markup: string;
  /** The user sent it. */
  mine: boolean;
  /** Its text says it all, but for where its links lead. */
  isPlain?: boolean;
}

/** A message's own part as HTML, where that shows more than its text does. `text` are its sender's words. */
async function designOf(id: string, text: string): Promise<Design | undefined> {
  const { html: fetched, own, mine = false } = await on._zvQuoteFetchHtmlX(id);
  const measured = fetched.replace(/data:image\/[\w.+-]+;base64,[\w+/=]+/g, '');
  if (measured.length > longestRich) return undefined;
  const isNote = own || mine;
  const mayBeDesigned = isNote || on._zvHtmlIsRich(fetched) || holdsPhoto(fetched) || holdsRows(fetched, text);
  const markup = mayBeDesigned && _zvDropDeadDecor(_zvStripEmbeddedHistoryHtml(fetched));
  // The history under the app's own mail is designed, whatever stands above it; and a link shows in plain words, too.
  const isDesigned = markup && (!isNote || _zvNoteIsRich(markup.replace(/<a\s/gi, '<span ')));
  if (isDesigned && !lacksWords(markup, fetched, text)) return { markup, mine };
  return /<a\s/i.test(fetched) ? { markup: fetched, mine, isPlain: true } : undefined;
}

/** Those of the last conversations, so that one which is drawn again doesn't show its text first. */
const designs = new Map<string, Design>();
const mostDesigns = 40;

async function upgrade(id: string, bodies: HTMLElement[]): Promise<void> {
  const design = designs.get(id) ?? (await designOf(id, bodies[0]?.textContent ?? ''));
  if (!design) return;
  if (designs.size >= mostDesigns) designs.clear();
  designs.set(id, design);
  if (design.isPlain) return bodies.forEach((body) => linkWords(body, design.markup));
  const from = bodies[0]?.dataset['from'] ?? '';
  const pictures = design.mine || showsPictures({ id, from }) ? 'shown' : 'blocked';
  const bar = pictures === 'blocked' && namesRemote(design.markup) && _emailImgBar(id, from, '_inboxBubbleRepaint');
  const card = html`${bar}<div data-msgrichcard="1" tabindex="0">${trusted(_zvRichNormalize(design.markup, pictures))}</div>`;
  for (const body of bodies.filter(({ isConnected }) => isConnected)) {
    body.innerHTML = card.text;
    body.closest('.turn')?.classList.add('whole');
  }
}

/** Puts the HTML of a thread's designed messages in the place of their text. One that fails keeps its text. */
export async function _msgRichUpgrade(hash: string): Promise<void> {
  const bodies = document.querySelectorAll<HTMLElement>(`[data-msgconvo="${CSS.escape(hash)}"] [data-msgrich]`);
  const byMessage = Map.groupBy(bodies, ({ dataset }) => dataset['msgrich'] ?? '');
  await Promise.allSettled([...byMessage].map(([id, ofMessage]) => upgrade(id, ofMessage)));
}

export function _msgvScrollToEnd(scroller: Element): void {
  scroller.scrollTop = scroller.scrollHeight;
}

const pins = new WeakMap<Element, AbortController>();

/** Whether a column is held at its end. Before the next frame it doesn't stand there yet. */
export const isPinnedToEnd = (scroller: Element): boolean => pins.get(scroller)?.signal.aborted === false;

/** Holds a column at its end from the next frame on, while bodies and pictures land in it. The moment the user touches it, it is let go. */
export function _msgvPinToEnd(scroller: Element | null, holdMs = 2000): void {
  if (!scroller) return;
  pins.get(scroller)?.abort();
  const pin = new AbortController();
  pins.set(scroller, pin);
  const stop = (): void => pin.abort();
  for (const touch of ['wheel', 'touchstart', 'keydown', 'mousedown']) {
    scroller.addEventListener(touch, stop, { passive: true, signal: pin.signal });
  }
  const sizes = new ResizeObserver(() => _msgvScrollToEnd(scroller));
  for (const element of [scroller, ...scroller.children]) sizes.observe(element);
  const timer = setTimeout(stop, holdMs);
  pin.signal.addEventListener('abort', () => {
    sizes.disconnect();
    clearTimeout(timer);
  });
}

const quotedLabel = (isShown: boolean): string => `⋯ ${isShown ? 'hide' : 'show'} quoted history`;

/** What was trimmed off a message, behind a press, so that nothing is lost. */
export function _inboxQuotedHtml(id: string, quoted: string): Html {
  return html`<button type="button" class="quoted-toggle" id="qt_${id}" aria-expanded="false" onclick="${call('_inboxToggleQuoted', id)}">${quotedLabel(false)}</button>
    <div class="quoted-block" id="qh_${id}" hidden>${quoted}</div>`;
}

export function _inboxToggleQuoted(id: string): void {
  const [toggle, block] = [document.getElementById(`qt_${id}`), document.getElementById(`qh_${id}`)];
  if (!block || !toggle) return;
  block.hidden = !block.hidden;
  Object.assign(toggle, { textContent: quotedLabel(!block.hidden), ariaExpanded: String(!block.hidden) });
}
