// What a reader keeps of a zone without the service: its questions and answers, or the whole room.
import { handOver } from '#core/page/download.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { systemMark, toCsv } from '#book/records/shared/sheet-files.ts';
import { act } from '../base/act.ts';
import { withoutMarks } from '../../shared/markdown.ts';
import { _fmtDate, nowText } from '../base/dates.ts';
import { button, card, dotted, mdHtml, noteLine, type Content } from '../base/markup.ts';
import { zone } from '../base/state.ts';
import { deckSheets } from '../cards/documents.ts';
import { allHighlights } from '../cards/highlights.ts';
import { partiesOf, partyHead, personName } from '../cards/people.ts';
import { closeMenus, exportMenu, toggleMenu } from './menus.ts';
import { threadsShown, type Thread } from './questions.ts';

export { _fmtDate };

interface QaExport {
  title: string;
  company: string;
  when: string;
  rows: { q: string; asker: string; answers: Thread['answers'] }[];
}

const zoneTitle = (): string => zone.PAYLOAD?.title || 'Shared workspace';

/** What nobody has answered yet stands last. */
export function _qaExportModel(): QaExport {
  const threads = threadsShown().toSorted((a, b) => Number(!a.answers.length) - Number(!b.answers.length));
  const rows = threads.map(({ q, name, answers }) => ({ q, asker: name, answers }));
  return { title: zoneTitle(), company: zone.PAYLOAD?.companyName ?? '', when: nowText(), rows };
}

export function _safeName(title: string = ''): string {
  return (
    title
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
      .replace(/^-|-$/g, '')
      .toLowerCase() || 'room'
  );
}

export function _dl(name: string, type: string, data: string): void {
  handOver(name, new Blob([data], { type }));
}

/** A document that needs nothing else, in the page's own look. */
function standalone(title: string, body: Content): string {
  const styles = Array.from(document.querySelectorAll('style'), ({ outerHTML }) => trusted(outerHTML));
  const head = html`<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${title}</title>${styles}`;
  const facts = dotted(zone.PAYLOAD?.companyName, `Exported ${_fmtDate(nowText())}`);
  return html`<!doctype html><html lang="en"><head>${head}</head><body><main class="zp-paper"><h1>${title}</h1>${noteLine(facts)}${body}</main></body></html>`
    .text;
}

const signed = (text: string, name: string, at?: string): string =>
  [text, [name, _fmtDate(at)].filter(Boolean).join(' · ')].filter(Boolean).join(' — ');
const noAnswer = 'No answer yet.';

function asText({ title, company, when, rows }: QaExport, marks: { title: string; question: string; answer: string }): string {
  const threads = rows.map(({ q, asker, answers }) => {
    const lines = answers.map(({ text, name, at }) => marks.answer + signed(text, name, at).replaceAll('\n', '\n  '));
    return `${marks.question}${signed(q, asker)}\n\n${lines.join('\n') || noAnswer}`;
  });
  return `${[`${marks.title}${title} — questions & answers`, signed(company, '', when), ...threads].join('\n\n')}\n`;
}

const writers = {
  html: [
    'text/html',
    ({ title, rows }) =>
      standalone(
        `${title} — questions & answers`,
        rows.map(({ q, asker, answers }) =>
          card(
            signed(q, asker),
            answers.length ? answers.map(({ text, name, at }) => [mdHtml(text), noteLine(signed('', name, at))]) : noteLine(noAnswer),
          ),
        ),
      ),
  ],
  md: ['text/markdown', (model) => asText(model, { title: '# ', question: '## ', answer: '- ' })],
  txt: ['text/plain', (model) => withoutMarks(asText(model, { title: '', question: 'Q: ', answer: 'A: ' }))],
  csv: [
    'text/csv',
    ({ title, rows }) =>
      toCsv(
        {
          name: title,
          headings: ['Question', 'Asked by', 'Answer', 'Answered by', 'Answered on'],
          rows: rows.flatMap(({ q, asker, answers }) =>
            answers.length
              ? answers.map(({ text, name, at }) => [q, asker, withoutMarks(text), name, _fmtDate(at)])
              : [[q, asker, '', '', '']],
          ),
        },
        systemMark(),
      ),
  ],
} satisfies Record<string, [type: string, write: (model: QaExport) => string]>;

export function exportQA(format: 'html' | 'md' | 'csv' | 'txt'): void {
  const [type, write] = writers[format];
  closeMenus();
  _dl(`qa-${_safeName(zone.PAYLOAD?.title)}.${format}`, `${type};charset=utf-8`, write(_qaExportModel()));
}

/** What the page shows, with every fold open and nothing left that could be pressed. */
function shownContent(): Html {
  const shown = Array.from(document.querySelectorAll('.zp-plan, #zrPanes'), ({ innerHTML }) => trusted(innerHTML));
  const { content } = Object.assign(document.createElement('template'), { innerHTML: html`${allHighlights()}${shown}`.text });
  for (const video of content.querySelectorAll<HTMLIFrameElement>('.zp-player iframe'))
    video.replaceWith(Object.assign(document.createElement('a'), { href: video.src, textContent: video.src }));
  for (const deck of content.querySelectorAll<HTMLElement>('.zp-deck')) {
    deck.querySelector('small')?.remove();
    deck.querySelector('.zp-turn')!.outerHTML = deckSheets(Number(deck.dataset['deck'])).text;
  }
  const controls =
    '.zp-panel:has(> form), #commentsCard:not(:has(.zp-line)), [data-hint], .zp-embed:not(:has(a)), form, iframe, .zp-tools, .zp-arrow, button.zp-button';
  for (const control of content.querySelectorAll(controls)) control.remove();
  for (const pane of content.querySelectorAll('.zp-pane:not(:has(.zp-pane-body .zp-card > :not(h3)))')) pane.remove();
  for (const one of content.querySelectorAll('*')) {
    for (const name of one.getAttributeNames()) if (/^on|^hidden$|^loading$/.test(name)) one.removeAttribute(name);
    if (one.localName === 'details') one.setAttribute('open', '');
  }
  return trusted(Array.from(content.children, ({ outerHTML }) => outerHTML).join(''));
}

function roomPage(): string {
  const parties = zone.PAYLOAD?.showContacts === false ? [] : partiesOf(zone.PAYLOAD ?? {});
  const groups = parties.map(({ org, logo, people }) => [
    partyHead(org, logo),
    people.map((person) => html`<p>${dotted(personName(person), person.jobTitle)}</p>`),
  ]);
  return standalone(zoneTitle(), [shownContent(), card('Contacts', groups)]);
}

export function exportRoom(mode: string): void {
  closeMenus();
  const page = roomPage();
  const printed = mode === 'print' ? open('', '_blank') : null;
  try {
    if (printed) return printIn(printed, page);
  } catch {
    // From a sandboxed frame the new window can't be written to.
    printed?.close();
  }
  _dl(`room-${_safeName(zone.PAYLOAD?.title)}.html`, 'text/html;charset=utf-8', page);
}

function printIn(printed: Window, page: string): void {
  printed.document.write(page);
  printed.document.close();
  setTimeout(() => {
    printed.focus();
    printed.print();
  }, 400);
}

export function toggleExportMenu(): void {
  toggleMenu('qaExport');
}

export function toggleRoomExportMenu(): void {
  toggleMenu('roomExport');
}

export function roomExportMenu(): Html {
  return exportMenu('roomExport', button('Export ▾', act('toggleRoomExportMenu'), { title: 'Print or download this room' }), [
    ['Print or save as PDF', act('exportRoom', 'print')],
    ['Download the page (HTML)', act('exportRoom', 'html')],
  ]);
}
