// The partnership itself, on a partner's page: wins together, coming events, and the partner in their own words.
import { html, type Html } from '#core/page/html.ts';
import { inThree } from '#zones/hub/shared/work-forms.ts';
import type { PartnerEvent, Partnership, PartnerWin } from '#zones/hub/shared/work.ts';
import { _linkDomain } from '../../shared/links.ts';
import { act, element } from '../base/act.ts';
import { typedIn } from '../base/controls.ts';
import { agrees, tellsPreview } from '../base/dialogs.ts';
import {
  asLink,
  button,
  card,
  chip,
  dotted,
  fold,
  hidden,
  inRow,
  input,
  line,
  mdHtml,
  noteLine,
  outLink,
  textBox,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { redraw } from '../base/state.ts';
import { accountLink, heldWork, readerName, wzFmtD, wzSend } from './send.ts';
import { colleagueSuggestions, sendFolded } from './suggestions.ts';
import { addingFold } from './tools.ts';

const partnership = (): Partnership => (heldWork().partner ??= {});
const removal = (id: string): Html => button('Remove', act('wzEntryRemove', id), asLink);
const webBox = (value?: string): Html => input('url', 'Link (https://…)', { type: 'url', maxlength: 300, value });

/** Short of 900, since the pieces end between words. */
const longText = { rows: 4, maxlength: 850 };

function winLine({
  id,
  cid,
  customer,
  title,
  summary,
  industry,
  platform,
  products,
  kind,
  rep,
  year,
  url,
  source,
  like = [],
  rp = '',
}: PartnerWin): Html {
  const report = partnership().reports?.[rp];
  return line(dotted(html`<b>${accountLink(cid, customer)}</b>`, title), dotted(year, source === 'page' && removal(id)), [
    summary,
    noteLine(dotted(kind, industry, platform, products, rep, url && outLink(url, 'Read it'))),
    like.length > 0 && noteLine(['Looks like: ', dotted(...like.map((one) => [accountLink(one.cid, one.name), ` (${one.why})`]))]),
    report && fold('How it was won', mdHtml(report.md)),
  ]);
}

function eventLine({ id, name, date, end = '', where, url, note }: PartnerEvent): Html {
  const days = [date, end > date && end]
    .filter(Boolean)
    .map((day) => wzFmtD(String(day)))
    .join(' – ');
  return line(dotted(html`<b>${url ? outLink(url, name) : name}</b>`, where), dotted(days, removal(id)), note);
}

export function partnerCards(): Content {
  const { wins = [], events = [], about = {} } = partnership();
  const win = [
    inRow(input('customer', 'Customer', { required: true, maxlength: 120 }), input('title', 'What was won', { maxlength: 160 })),
    textBox('summary', 'What happened', longText),
    inRow(
      input('industry', 'Industry', { maxlength: 80 }),
      input('platform', 'Platform', { maxlength: 160 }),
      input('year', 'Year', { pattern: '\\d{4}', inputmode: 'numeric' }),
    ),
    webBox(),
  ];
  const event = [
    inRow(input('name', 'Event', { required: true, maxlength: 120 }), input('where', 'Where', { maxlength: 120 })),
    inRow(input('date', 'First day', { type: 'date', required: true }), input('end', 'Last day', { type: 'date' })),
    webBox(),
    input('note', 'Note', { maxlength: 300 }),
  ];
  const own = [
    textBox('text', 'Who you are and what you do best', { ...longText, minlength: 10, required: true }, about.text),
    webBox(about.url),
  ];
  return [
    card('Wins together', [wins.map(winLine), addingFold('Add a win', act('wzWin', element), win, 'Add the win')]),
    card('Events', [events.map(eventLine), addingFold('Add an event', act('wzEvent', element), event, 'Add the event')]),
    card('Who reads this page', colleagueSuggestions('')),
    card('About', [
      html`<p class="zp-lines">${about.text}</p>`,
      noteLine(
        dotted(
          about.type && chip(about.type),
          about.url && outLink(about.url, _linkDomain(about.url)),
          about.mine && about.by && `Written by ${about.by}`,
        ),
      ),
      addingFold(about.text ? 'Change the text' : 'Say it in your own words', act('wzAbout', element), own, 'Save'),
    ]),
  ];
}

export function wzWin(form: HTMLFormElement): Promise<void> {
  const { summary, ...typed } = typedIn(form, 'customer', 'title', 'summary', 'industry', 'platform', 'year', 'url');
  return sendFolded(form, 'wz_win', [{ ...typed, ...inThree('s', summary) }], (id) =>
    (partnership().wins ??= []).push({ ...typed, id, summary, source: 'page' }),
  );
}

export function wzEvent(form: HTMLFormElement): Promise<void> {
  const typed = typedIn(form, 'name', 'date', 'end', 'where', 'url', 'note');
  return sendFolded(form, 'wz_event', [typed], (id) => (partnership().events ??= []).push({ ...typed, id }));
}

export function wzAbout(form: HTMLFormElement): Promise<void> {
  const { text, url } = typedIn(form, 'text', 'url');
  return sendFolded(form, 'wz_about', [{ ...inThree('a', text), url }], () =>
    Object.assign((partnership().about ??= {}), { text, url, mine: true, by: readerName() }),
  );
}

export async function wzEntryRemove(id: string): Promise<void> {
  if (tellsPreview() || !(await agrees('Take this off the page?')) || !(await wzSend('wz_entry_remove', { id }))) return;
  const { wins, events } = partnership();
  Object.assign(partnership(), { wins: wins?.filter((win) => win.id !== id), events: events?.filter((event) => event.id !== id) });
  redraw();
}

/** The accounts about which something was shared from this page. */
const shared = new Set<string>();

export function shareCard(accountId: string): Markup {
  const parts = [
    hidden('accountId', accountId),
    textBox('text', 'Who you know there, what you have done for them, what you have heard', { rows: 3, maxlength: 1000, required: true }),
  ];
  return card('What you know', [
    noteLine(shared.has(accountId) && 'Sent — the rep has it.'),
    addingFold('Share something about this account', act('wzShare', element), parts, 'Share'),
  ]);
}

export function wzShare(form: HTMLFormElement): Promise<void> {
  const typed = typedIn(form, 'accountId', 'text');
  return sendFolded(form, 'wz_share', [typed], () => shared.add(typed.accountId));
}
