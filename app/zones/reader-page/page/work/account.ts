// An account's tile, and its page.
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { DealCard, SharedDoc, WorkAccount, WorkFact } from '#zones/hub/shared/work.ts';
import { _linkDomain } from '../../shared/links.ts';
import { act, element } from '../base/act.ts';
import { busy } from '../base/controls.ts';
import { tellsPreview } from '../base/dialogs.ts';
import {
  _linkify,
  asLink,
  avatar,
  button,
  card,
  chip,
  dotted,
  figures,
  fold,
  inRow,
  labelledList,
  line,
  meter,
  noteLine,
  outLink,
  tally,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { redraw } from '../base/state.ts';
import { renderBlocks } from '../cards/blocks.ts';
import { personName } from '../cards/people.ts';
import { shareCard } from './partner.ts';
import { accountOf, heldWork, moneyIfAny, readerName, wzFmtD, wzSend, wzTabKey } from './send.ts';
import { colleagueSuggestions, demoPlanCard, ownDeals, pasteFold, transcriptOf } from './suggestions.ts';
import { stateChoice } from './targets.ts';
import { notesCard, todosCard } from './todos.ts';
import { wzAskHtml, wzDropHtml, wzLogHtml, wzProposeHtml } from './tools.ts';

export const isPrevious = ({ status }: WorkAccount): boolean => status === 'previous';
export const secureLogo = ({ logo = '' }: WorkAccount): string => (/^(?:https:|data:image\/)/i.test(logo) ? logo : '');
export const homeButton = (): Html => inRow(button('← Home', act('wzGo', 'tab-home'), asLink));

function standing({ headline, wonDeal, wonAt, openNext, stage, amount, closeDate }: WorkAccount): Html {
  if (headline === 'won')
    return dotted(
      chip('Won', 'good'),
      wonDeal,
      wzFmtD(wonAt),
      openNext && `next: ${[openNext.name, openNext.stage].filter(Boolean).join(', ')}`,
    );
  return dotted(stage, moneyIfAny(amount), wzFmtD(closeDate) && `closes ${wzFmtD(closeDate)}`);
}

/** The name's button covers the tile; the archive button stands above it. */
export function wzTileHtml(account: WorkAccount): Html {
  const { cid, name, why, next, nextLabel, deal, counts } = account;
  const previous = isPrevious(account);
  const coming = next
    ? `${nextLabel || 'Next meeting'} · ${wzFmtD(next, true)}`
    : counts?.lastTouch && `Last touch ${wzFmtD(counts.lastTouch)}`;
  return html`<div class="zp-box"${attributes({ 'data-key': cid, 'data-previous': previous })}>
    <div class="zp-person">${avatar(name, secureLogo(account), 'zp-avatar zp-square')}<div>${button(name, act('wzGo', wzTabKey(cid)), { class: 'zp-covering' })}</div>${deal && chip(deal.grade)}</div>
    <p>${standing(account)}</p>
    <div class="zp-title"><small>${previous ? why : coming}</small>${button(previous ? 'Restore' : 'Archive', act('wzArchive', cid, !previous, element), asLink)}</div>
  </div>`;
}

/** A manager's page can hold hundreds of accounts: so many more tiles come with each press. */
const tilesAtOnce = 48;
let mostTiles = tilesAtOnce;

export function wzMoreTiles(): void {
  mostTiles += tilesAtOnce;
  redraw();
}

export function tiles(label: string, accounts: readonly WorkAccount[]): Markup {
  if (!accounts.length) return '';
  const more = accounts.length > mostTiles && inRow(button(`Show more (${accounts.length - mostTiles})`, act('wzMoreTiles')));
  return html`<h4 class="zp-label">${label}</h4><div class="zp-grid" data-key="${label}">${accounts.slice(0, mostTiles).map(wzTileHtml)}</div>${more}`;
}

export async function wzArchive(accountId: string, archive: boolean, pressed: HTMLButtonElement): Promise<void> {
  if (tellsPreview()) return;
  if (!(await busy(pressed, archive ? 'Archiving…' : 'Restoring…', wzSend(archive ? 'wz_archive' : 'wz_restore', { accountId })))) return;
  Object.assign(
    accountOf(accountId) ?? {},
    archive ? { status: 'previous', why: `archived by ${readerName()}` } : { status: 'current', why: '' },
  );
  redraw();
  // The button went with its tile, which stands elsewhere now.
  if (document.activeElement === document.body)
    document.querySelector<HTMLElement>(`[data-key="${CSS.escape(accountId)}"] .zp-covering`)?.focus({ preventScroll: true });
}

function head(account: WorkAccount): Html {
  const { name, website = '', industry, address, tell, why, stageSince, deals, counts } = account;
  const site = wholeAddress(website);
  const numbers =
    counts &&
    figures([
      [`${counts.emailsIn ?? 0} / ${counts.emailsOut ?? 0}`, `emails in / out, ${counted(counts.threads ?? 0, 'thread')}`],
      tally(counts.calls ?? 0, 'call'),
      tally(counts.meetingsHeld ?? 0, 'meeting held', 'meetings held'),
      tally(counts.notes ?? 0, 'note'),
      [wzFmtD(counts.lastTouch) || '—', 'last touch'],
    ]);
  return html`<section class="zp-card">${homeButton()}
    <div class="zp-person">${avatar(name, secureLogo(account), 'zp-avatar zp-square zp-large')}<div><h2>${name}</h2><small>${dotted(industry, address, site && outLink(site, _linkDomain(site)))}</small></div>${stateChoice(account)}</div>
    <p>${dotted(standing(account).text && standing(account), stageSince && `in this stage since ${wzFmtD(stageSince)}`, deals && counted(deals, 'deal'))}</p>
    ${noteLine(isPrevious(account) ? dotted('Previous', why) : tell)}${numbers}
  </section>`;
}

function rating({ name, grade, word, score, note, why, factors = [], risk, qual = [], risks, nextSteps, flagged = 0 }: DealCard): Content {
  const parts = factors.map(
    ({ label, score: own, known }) => html`<div><b>${known ? own : '—'}</b><small>${label}</small>${meter(known ? own : 0)}</div>`,
  );
  return [
    html`<div class="zp-person"><span class="zp-avatar zp-large">${grade}</span><div><b>${dotted(name, word)}</b><small>${dotted(`${score} of 100`, risk?.level && `${risk.level} risk`, note)}</small></div></div>`,
    why && html`<p>${why}</p>`,
    html`<div class="zp-figures">${parts}</div>`,
    inRow(qual.map(({ label, value }) => chip(`${label}: ${value}`))),
    labelledList(
      'Risks',
      risks?.map((one, at) => (at < flagged ? html`<b>${one}</b>` : one)),
      'var(--late)',
    ),
    labelledList('Next steps', nextSteps, 'var(--good)'),
  ];
}

function dealsCard(account: WorkAccount): Markup {
  const { deal, opps = [], closed = [] } = account;
  const open = opps.filter(({ id }) => !closed.some((one) => one.id === id));
  return card('Deals', [
    deal && rating(deal),
    html`<div>${[
      open.map(({ name, stage, amount, closeDate }) =>
        line(dotted(html`<b>${name || 'Deal'}</b>`, stage), dotted(moneyIfAny(amount), wzFmtD(closeDate))),
      ),
      closed.map(({ name, won, amount, at }) =>
        line(html`<b>${name}</b> ${won ? chip('won', 'good') : chip('lost', 'late')}`, dotted(moneyIfAny(amount), wzFmtD(at))),
      ),
    ]}</div>`,
    ownDeals(account),
  ]);
}

function meetingsCard({ upcoming = [], held = [] }: WorkAccount): Markup {
  const past = held.map(({ label, at }) => line(label, wzFmtD(at)));
  return card('Meetings', [
    upcoming.map(({ label, at }) => line(html`<b>${label}</b>`, wzFmtD(at, true))),
    past.length > 0 && fold(`Held (${past.length})`, past),
  ]);
}

function teamCard({ cid, team = [], access = [] }: WorkAccount): Markup {
  return card('Account team', [
    team.map((member) =>
      line([dotted(personName(member), member.role), ' ', member.you && chip('you')], member.zone && outLink(member.zone, 'Their page')),
    ),
    noteLine(access.length > 0 && `On the pages of ${access.map(({ name, me }) => (me ? 'you' : name)).join(', ')}`),
    colleagueSuggestions(cid),
  ]);
}

function factsCard(title: string, facts: readonly WorkFact[] = []): Markup {
  return card(
    title,
    facts.map(({ title: what, text, at, url }) =>
      line(html`<b>${url ? outLink(url, what) : what}</b>`, wzFmtD(at), text && _linkify(text)),
    ),
  );
}

export function sharedDocument({ name, ext, at, about, digest, text }: SharedDoc): Html {
  const inside = digest
    ? [html`<p class="zp-lines">${digest.summary}</p>`, labelledList('Key points', digest.points)]
    : text
      ? html`<p class="zp-lines">${text}</p>`
      : noteLine('This one stays on the record; ask under Questions and it comes to you.');
  return fold(html`<b>${name}</b>${ext && chip(ext)}<span class="zp-side">${dotted(about, wzFmtD(at))}</span>`, inside);
}

export function accountPage(account: WorkAccount, blocks: readonly Block[]): Content {
  const { cid } = account;
  const { sharedDocs = [], lens } = heldWork();
  // A page that was cut to its size lacks these sections; then the newest of each stand here.
  const has = (title: string): boolean => blocks.some((block) => block.title === title);
  return [
    head(account),
    todosCard(account),
    factsCard('Before your next meeting', account.prep),
    dealsCard(account),
    demoPlanCard(account),
    renderBlocks(blocks, (call) => transcriptOf(cid, call)),
    meetingsCard(account),
    !has('Emails') && factsCard('Latest emails', account.mailTop),
    !has('Activity') && factsCard('Latest notes', account.noteTop),
    factsCard('Engagement', account.engagement),
    factsCard('Partners', account.partners),
    factsCard('Related', account.related),
    teamCard(account),
    lens === 'partner' && shareCard(cid),
    notesCard(account),
    wzAskHtml(account),
    wzLogHtml(account),
    wzProposeHtml(account),
    card('Files', [sharedDocs.filter((one) => one.cid === cid).map(sharedDocument), wzDropHtml(account), pasteFold(cid)]),
  ];
}
