// The zone's open conversation: anyone asks, anyone answers.
import { html, type Html } from '#core/page/html.ts';
import { asTyped } from '#core/shared/searched.ts';
import { hasAudience } from '#zones/hub/shared/blocks.ts';
import type { QaEntry, ZonePayload } from '#zones/hub/shared/payload.ts';
import { act, element, value } from '../base/act.ts';
import { busy, byId, clear, formOf, say, sayDone, submitOf, typedIn } from '../base/controls.ts';
import { fullDay, nowText } from '../base/dates.ts';
import { sendAct } from '../base/live.ts';
import {
  button,
  byline,
  choice,
  errorLine,
  fold,
  form,
  inRow,
  line,
  mdHtml,
  noteLine,
  submit,
  textBox,
  type Markup,
} from '../base/markup.ts';
import { blocksOf, rowsShown } from '../base/shown.ts';
import { _whoName, redraw, rememberName, zone } from '../base/state.ts';
import { signature } from './identity.ts';
import { exportMenu } from './menus.ts';

export interface Thread {
  id: string;
  q: string;
  name: string;
  at: string;
  answers: { text: string; name: string; at: string }[];
}

const orders = {
  newest: (a: Thread, b: Thread) => b.at.localeCompare(a.at),
  recent: (a: Thread, b: Thread) => lastAnswerOf(b).localeCompare(lastAnswerOf(a)),
  asked: (a: Thread, b: Thread) => a.at.localeCompare(b.at),
};
let order: keyof typeof orders = 'newest';

/** An answer without a time still counts for more than none. */
const lastAnswerOf = ({ answers }: Thread): string => answers.reduce((last, { at }) => (`@${at}` > last ? `@${at}` : last), '');
const normalised = (text: string = ''): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .replace(/[?!. ]{1,9}$/, '')
    .trim();

/** What tells one question from another. A phone writes "What’s", a computer "What's". */
const keyOf = (text?: string): string => asTyped(normalised(text));

/** The seller's own questions as this reader is shown them, and the answers to what readers asked. */
function published(): QaEntry[] {
  const { qa = [], ...payload }: ZonePayload = zone.PAYLOAD ?? {};
  const own = rowsShown(payload, 'qa')?.map(({ q, a }) => ({ q, a }));
  return own ? [...own, ...qa.filter(({ at }) => at)] : qa;
}

/** One thread for each distinct question, in the order that the reader chose. */
export function threadsShown(): Thread[] {
  const byText = new Map<string, Thread>();
  // A thread answers to every id that it has had.
  const byAnyId = new Map<string, Thread>();

  function ensureQ(text: string = '', name: string = '', at: string = '', id: string = ''): Thread | undefined {
    const key = keyOf(text);
    if (!key) return undefined;
    const seed = `seed:${normalised(text).slice(0, 200)}`;
    const thread = byText.get(key) ?? { id: seed, q: text, name, at, answers: [] };
    if (id && thread.id.startsWith('seed:')) Object.assign(thread, { id, name: thread.name || name, at: thread.at || at });
    byText.set(key, thread);
    byAnyId.set(seed, thread).set(id, thread);
    return thread;
  }
  function addAnswer(thread: Thread | undefined, text: string = '', name: string = '', at: string = ''): void {
    // An answer given in the app is both published and among the acts.
    if (text.trim() && !thread?.answers.some((one) => one.text.trim() === text.trim() && (one.name === name || !one.name)))
      thread?.answers.push({ text, name, at });
  }

  for (const entry of published()) {
    const thread = ensureQ(entry.q, entry.askedBy, entry.at, entry.at);
    for (const { a, name, at } of entry.answers?.length ? entry.answers : [{ ...entry, at: entry.answeredAt }])
      addAnswer(thread, a, name, at);
  }
  for (const { text, name, at, id } of zone.QLIST) ensureQ(text, name, at, id);
  for (const { qid, text, name, at } of zone.QANS) addAnswer(byAnyId.get(qid), text, name, at);
  return [...byText.values()].sort(orders[order]);
}

export function setQASort(mode: string): void {
  order = mode === 'asked' || mode === 'recent' ? mode : 'newest';
  redraw();
}

function threadHtml({ id, q, name, answers }: Thread): Html {
  const said = answers.map(({ text, name: who, at }) => html`<div class="zp-answer">${mdHtml(text)}${byline(who, fullDay(at))}</div>`);
  const box = [
    textBox('text', 'Add an answer…', { maxlength: 2000 }),
    inRow(signature('Answering'), submit('Answer', { class: 'zp-button' })),
    errorLine(),
  ];
  return html`<article class="zp-thread" data-key="${keyOf(q)}">
    <p><b class="zp-lines">${q}</b>${byline(name)}</p>
    <div class="zp-stack">${said.length ? said : noteLine('No answer yet — be the first to answer.')}</div>
    ${form(act('answerQuestion', element), box, { 'data-qid': id })}
  </article>`;
}

/** The readers' questions that are neither published nor answered on the page. */
export function renderPendingQs(threads: Thread[] = threadsShown()): Markup {
  const known = new Set(published().map(({ q }) => keyOf(q)));
  const pending = threads.filter(({ q, answers }) => !answers.length && !known.has(keyOf(q)));
  const lines = pending.map(({ q, name }) => line([q, byline(name)], '', 'Awaiting answer — it will appear here.'));
  return lines.length ? fold(html`Still open <span class="zp-count">${lines.length}</span>`, lines) : '';
}

export function questionsCard(): Html {
  const threads = threadsShown();
  const sorts = [
    ['newest', 'Recently asked'],
    ['recent', 'Recently answered'],
    ['asked', 'Oldest first'],
  ] as const;
  const tools = [
    choice('sort', 'Order the questions', sorts, order, { title: 'Order the questions', onchange: act('setQASort', value) }),
    button('Send this to me', act('emailMe', 'qa'), { id: 'qaEmailBtn', title: 'Get these questions and answers emailed to you' }),
    exportMenu('qaExport', button('↓ Export ▾', act('toggleExportMenu'), { title: 'Download every question and answer' }), [
      ['Formatted page (HTML)', act('exportQA', 'html')],
      ['Markdown (.md)', act('exportQA', 'md')],
      ['Spreadsheet (.csv)', act('exportQA', 'csv')],
      ['Plain text (.txt)', act('exportQA', 'txt')],
    ]),
  ];
  const team = zone.PAYLOAD?.sharedBy?.company || 'the team';
  const askBox = [
    html`<label for="askText"><b>Ask a question here</b></label>`,
    textBox('text', 'Type your question — pricing, timelines, security, anything…', {
      id: 'askText',
      'aria-label': undefined,
      maxlength: 2000,
    }),
    inRow(signature('Asking'), submit('Ask a question')),
    errorLine(),
    noteLine(
      `Questions go to ${team} — any team member can answer, and a question can collect several answers. They all land right here. Ask as many as you need.`,
    ),
    blocksOf(zone.PAYLOAD ?? {}).some(hasAudience) &&
      noteLine(
        html`Everybody who reads this page sees them. What is only between you and ${team}, such as a section that is just for you, goes into <b>Make a request</b>.`,
      ),
  ];
  return html`<section class="zp-card" id="qaCard"><h3>Questions & answers</h3><div class="zp-row zp-tools">${tools}</div>
    ${form(act('askQuestion'), askBox, { id: 'askBox' })}
    <div id="qaList">${threads.length ? threads.map(threadHtml) : noteLine('No questions yet — ask the first one above.')}</div>${renderPendingQs(threads)}
  </section>`;
}

/** Sends what stands in an ask or answer box; nothing comes back unless the service took it. */
async function sendBox(
  control: Element,
  withoutText: string,
  kind: 'question' | 'answer',
  qid?: string,
): Promise<{ text: string; name: string; at: string } | void> {
  const { text, name: typed } = typedIn(control, 'text', 'name');
  const name = typed || _whoName();
  if (!text) return say(control, withoutText, 'text');
  if (!name) return say(control, 'Add your name first.', 'name');
  say(control, '');
  const answer = await busy(submitOf(control), 'Sending…', sendAct({ kind, qid, name, text }));
  if (!answer.ok) return say(control, answer.error);
  rememberName(name);
  clear(control, { text });
  return { text, name, at: answer.at || nowText() };
}

export async function askQuestion(): Promise<void> {
  const box = byId('askBox');
  const asked = await sendBox(box, 'Type your question first.', 'question');
  if (!asked) return;
  zone.QLIST.push({ ...asked, id: asked.at });
  redraw();
  sayDone(box, 'Sent — answers land right here.', 4000);
}

export async function answerQuestion(control: HTMLElement): Promise<void> {
  const qid = formOf(control).dataset['qid'] ?? '';
  const answered = await sendBox(control, 'Type an answer first.', 'answer', qid);
  if (!answered) return;
  zone.QANS.push({ ...answered, qid });
  redraw();
}
