// What a reader brings to the page or asks of its owner: colleagues, deals of their own, transcripts, a demo plan, pasted text.
import { html } from '#core/page/html.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import type { CallLogRow } from '#zones/hub/shared/blocks.ts';
import { longestPaste, pasteFields, planParts } from '#zones/hub/shared/work-forms.ts';
import type { WorkAccount, WorkRequest } from '#zones/hub/shared/work.ts';
import { act, element } from '../base/act.ts';
import { busy, resetSent, submitOf, typedIn } from '../base/controls.ts';
import { nowText } from '../base/dates.ts';
import { tell } from '../base/dialogs.ts';
import {
  asLink,
  button,
  card,
  chip,
  choice,
  dotted,
  fold,
  hidden,
  inRow,
  input,
  labelledList,
  line,
  mdHtml,
  noteLine,
  textBox,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { redraw } from '../base/state.ts';
import { accountLink, accountOf, heldWork, moneyIfAny, readerName, wzFmtD, wzKey, wzSend } from './send.ts';
import { addingFold, stageNames } from './tools.ts';

/** Sends what a folded form holds, in one or several parts. Once the service has all, `show` puts it on the page and the form is put away. */
export async function sendFolded(
  form: HTMLFormElement,
  formTitle: string,
  parts: Record<string, string>[],
  show: (key: string) => unknown,
): Promise<void> {
  const key = wzKey('f');
  const sent = new FormData(form);
  async function sendAll(): Promise<boolean> {
    for (const part of parts) if (!(await wzSend(formTitle, { ...part, key }))) return false;
    return true;
  }
  if (!(await busy(submitOf(form), 'Sending…', sendAll()))) return;
  show(key);
  if (resetSent(form, sent)) form.closest('details')?.removeAttribute('open');
  redraw();
}

function requestsOf(kind: WorkRequest['kind'], cid?: string): WorkRequest[] {
  return heldWork().requests?.filter((request) => request.kind === kind && (!cid || request.cid === cid)) ?? [];
}

export function colleagueSuggestions(cid: string): Content {
  const states = { open: 'suggested', done: 'added', closed: 'not added', own: '' };
  const boxes = [
    input('name', 'Name', { required: true, maxlength: 90 }),
    input('email', 'Email', { type: 'email' }),
    input('title', 'Title', { maxlength: 90 }),
  ];
  return [
    requestsOf('teammate', cid).map(({ name, title, status }) => line(dotted(html`<b>${name}</b>`, title), chip(states[status]))),
    addingFold(
      'Suggest a colleague',
      act('wzTeammate', element),
      [hidden('accountId', cid), inRow(boxes), input('note', 'Why they should join', { maxlength: 300 })],
      'Suggest',
    ),
  ];
}

export function wzTeammate(form: HTMLFormElement): Promise<void> {
  const typed = typedIn(form, 'accountId', 'name', 'email', 'title', 'note');
  return sendFolded(form, 'wz_teammate', [typed], (id) =>
    (heldWork().requests ??= []).push({ id, kind: 'teammate', cid: typed.accountId, name: typed.name, title: typed.title, status: 'open' }),
  );
}

/** The reader's own deals: on one account, or all. */
export function ownDeals(account?: WorkAccount): Content {
  const deals = requestsOf('deal', account?.cid).map(({ id, key, cid, deal, account: name, stage, amount, closeDate }) =>
    line(
      dotted(html`<b>${deal}</b>`, !account && accountLink(cid, name), stage, moneyIfAny(amount), wzFmtD(closeDate)),
      button('Remove', act('wzDealRemove', key || id), asLink),
    ),
  );
  const parts = [
    inRow(
      input('deal', 'Deal name', { required: true, maxlength: 120 }),
      account ? hidden('accountName', account.name) : input('accountName', 'Account', { required: true, maxlength: 120 }),
    ),
    inRow(
      choice('stage', 'Stage', stageNames()),
      input('amount', 'Amount', { maxlength: 40 }),
      input('closeDate', 'Close date', { type: 'date' }),
    ),
    input('note', 'Note', { maxlength: 300 }),
    hidden('accountId', account?.cid ?? ''),
  ];
  return [deals, addingFold('Add a deal of your own', act('wzDeal', element), parts, 'Add deal')];
}

export async function wzDeal(form: HTMLFormElement): Promise<void> {
  const typed = typedIn(form, 'deal', 'accountName', 'accountId', 'stage', 'amount', 'closeDate', 'note');
  const read = readAmount(typed.amount) ?? readAmount(typed.amount, ',');
  if (typed.amount && read === undefined) return tell(`“${typed.amount}” is no amount of money.`);
  const amount = Math.round(read ?? 0);
  const cid =
    typed.accountId || (heldWork().accounts?.find(({ name }) => name.toLowerCase() === typed.accountName.toLowerCase())?.cid ?? '');
  await sendFolded(form, 'wz_deal', [{ ...typed, amount: String(amount || ''), accountId: cid }], (id) =>
    (heldWork().requests ??= []).push({
      ...typed,
      id,
      kind: 'deal',
      cid,
      account: typed.accountName,
      amount,
      status: 'own',
    }),
  );
}

export async function wzDealRemove(id: string): Promise<void> {
  if (!(await wzSend('wz_deal_remove', { id }))) return;
  heldWork().requests = heldWork().requests?.filter((request) => (request.key || request.id) !== id);
  redraw();
}

const transcriptsAsked = new Set<string>();

export function transcriptOf(cid: string, { id = '', title = '', has, transcript }: CallLogRow): Content {
  if (transcript) return fold('Transcript', html`<p class="zp-lines">${transcript}</p>`);
  if (transcriptsAsked.has(id)) return noteLine('Asked — the rep will send you the transcript.');
  return has && inRow(button('Request the transcript', act('wzTranscript', element, cid, id, title)));
}

export async function wzTranscript(pressed: HTMLButtonElement, accountId: string, callId: string, title: string): Promise<void> {
  if (await busy(pressed, 'Sending…', wzSend('wz_transcript', { accountId, callId, title, key: wzKey('t') }))) transcriptsAsked.add(callId);
  redraw();
}

export function demoPlanCard({ cid, demoPlan }: WorkAccount): Markup {
  if (!demoPlan) return '';
  const { business, plan, by, at } = demoPlan;
  const box = textBox('plan', 'The demo plan', { rows: 14, required: true }, plan);
  return card('Demo plan', [
    labelledList('Their business', business),
    mdHtml(plan),
    noteLine(by && `Edited by ${by} · ${wzFmtD(at)}`),
    addingFold('Edit the plan', act('wzPlan', element), [hidden('accountId', cid), box], 'Save the plan'),
  ]);
}

export async function wzPlan(form: HTMLFormElement): Promise<void> {
  const { accountId, plan } = typedIn(form, 'accountId', 'plan');
  const parts = planParts(plan).map((part) => ({ ...part, accountId }));
  if (!parts.length) return tell(plan ? 'This plan is too long to send. Shorten it and try again.' : 'Write the plan first.');
  await sendFolded(form, 'wz_plan', parts, () =>
    Object.assign(accountOf(accountId)?.demoPlan ?? {}, { plan, by: readerName(), at: nowText() }),
  );
}

export function pasteFold(cid: string): Markup {
  const kinds = [
    ['note', 'A note'],
    ['call', 'A call'],
    ['meeting', 'A meeting'],
    ['email', 'An email'],
  ] as const;
  const parts = [
    hidden('accountId', cid),
    choice('kind', 'What it is', kinds),
    textBox('text', 'Paste it here…', { rows: 8, required: true }),
  ];
  return addingFold('Paste notes, a transcript or an email', act('wzPaste', element), parts, 'Add to the account');
}

export async function wzPaste(form: HTMLFormElement): Promise<void> {
  const { accountId, kind, text } = typedIn(form, 'accountId', 'kind', 'text');
  if (text.length > longestPaste) return tell(`Up to ${longestPaste.toLocaleString()} characters at a time — paste it in parts.`);
  if (!text) return;
  await sendFolded(form, 'wz_paste', [{ accountId, kind, ...pasteFields(text) }], (id) => {
    const account = accountOf(accountId);
    const entry = { id, text, by: readerName(), at: nowText() };
    if (account && kind === 'note') (account.notes ??= []).unshift(entry);
    else if (account) (account.logs ??= []).push({ ...entry, channel: kind });
  });
}
