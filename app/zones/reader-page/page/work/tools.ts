// The tools with which a reader works an account together with its rep.
import { html, type Call, type Html } from '#core/page/html.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { telOf } from '#book/records/shared/phone-number.ts';
import { OPP_STAGES } from '#book/deals/shared/stages.ts';
import type { Sender, WorkAccount } from '#zones/hub/shared/work.ts';
import { act, element, event } from '../base/act.ts';
import { sendOnce } from '../base/api.ts';
import { busy, clear, resetSent, submitOf, typedIn } from '../base/controls.ts';
import { nowText } from '../base/dates.ts';
import { tell, tellsPreview } from '../base/dialogs.ts';
import { bumpLive, sendAct } from '../base/live.ts';
import {
  _linkify,
  byline,
  card,
  chip,
  choice,
  dotted,
  firstName,
  fold,
  form,
  hidden,
  inRow,
  input,
  line,
  mailAddress,
  mark,
  mdHtml,
  noteLine,
  submit,
  textBox,
  type Content,
  type Markup,
} from '../base/markup.ts';
import { redraw, zone } from '../base/state.ts';
import { accountOf, readerName, sendText, showMeanwhile, wzFmtD, wzKey, wzSend } from './send.ts';

const repOf = ({ sender }: WorkAccount): string => firstName(sender?.name) || 'the rep';
const foot = (words: string, label: string): Html => inRow(noteLine(words), submit(label));

export function wzReachHtml(rep?: Sender, accountId: string = '', accountName: string = ''): Markup {
  const { name, email, phone, slack } = rep ?? {};
  if (!email && !phone) return '';
  const encoded = encodeURIComponent;
  const greeting = encoded(`Hi ${firstNameOf(name ?? '') || 'there'}${accountName && `, about ${accountName}`} — `);
  const link = (label: string, address: string): Html =>
    html`<a class="zp-button" href="${address}" target="${address.startsWith('https:') ? '_blank' : '_self'}" rel="noopener" onclick="${act('wzReach', event, label.toLowerCase(), accountId, name || email || '')}">${label}</a>`;
  return inRow(
    email && link('Teams', `https://teams.microsoft.com/l/chat/0/0?users=${encoded(email)}&message=${greeting}`),
    slack?.team && slack.user && link('Huddle', `slack://user?team=${encoded(slack.team)}&id=${encoded(slack.user)}`),
    phone && link('Text', `${telOf(phone).replace('tel:', 'sms:').split(',')[0]}?&body=${greeting}`),
    email && link('Email', mailAddress(email, accountName || 'Quick question')),
  );
}

/** The link opens whatever becomes of its record. */
export function wzReach(click: Event, channel: string, accountId: string, to: string): void {
  click.stopPropagation();
  void sendAct({
    kind: 'form',
    formTitle: 'wz_reach',
    fields: { channel, accountId, to, key: `r${Date.now().toString(36)}` },
    name: readerName(),
  });
}

export function wzAskHtml({ cid, name }: WorkAccount): Markup {
  const asked = zone.QLIST.filter(({ about }) => about === `account:${cid}`)
    .slice(-8)
    .reverse()
    .map(({ id, text, at }) => {
      const published = zone.PAYLOAD?.qa?.find((entry) => entry.at === id);
      const answer =
        zone.QANS.findLast(({ qid }) => qid === id) ?? (published?.a ? { text: published.a, name: published.name } : undefined);
      return line(
        html`<b class="zp-lines">${text}</b>`,
        '',
        answer ? [mdHtml(answer.text), byline(answer.name)] : `Asked ${wzFmtD(at, true)} · waiting for an answer`,
      );
    });
  const box = textBox('text', 'Ask the rep something about this account — it lands on the account and under Questions', {
    maxlength: 1000,
    required: true,
  });
  return card(`Ask about ${name}`, [
    asked,
    form(act('wzAsk', element), [hidden('cid', cid), box, foot('Answers show here and under Questions.', 'Ask')]),
  ]);
}

export async function wzAsk(box: HTMLFormElement): Promise<void> {
  const { text, cid } = typedIn(box, 'text', 'cid');
  if (!text || !cid) return;
  const question = { name: readerName(), text, about: `account:${cid}` };
  const answer = await busy(submitOf(box), 'Sending…', sendAct({ kind: 'question', ...question }));
  if (!answer.ok) return tell(answer.error);
  const at = answer.at || nowText();
  if (!zone.QLIST.some(({ id }) => id === at)) zone.QLIST.push({ ...question, id: at, at });
  clear(box, { text });
  redraw();
}

const someoneElse = '__other';
const verbs = new Map([
  ['email', 'Emailed'],
  ['meeting', 'Met'],
  ['text', 'Texted'],
]);

export function wzLogHtml({ cid, logs = [], contacts = [], sender }: WorkAccount): Markup {
  const logged = logs
    .slice(-6)
    .reverse()
    .map(({ who, channel = '', text, at }) =>
      line(html`${verbs.get(channel) ?? 'Spoke with'} <b>${who || 'the customer'}</b>`, wzFmtD(at), _linkify(text)),
    );
  const people = contacts.map(({ name, email = '', title }): [string, string] => [
    name || email,
    [name || email, title].filter(Boolean).join(' — '),
  ]);
  const parts = [
    hidden('cid', cid),
    inRow(
      choice('who', 'Who you talked to', [['', 'Who you talked to'], ...people, [someoneElse, 'Someone else…']]),
      choice('channel', 'How you talked', [
        ['call', 'Call'],
        ['meeting', 'Meeting'],
        ['email', 'Email'],
        ['text', 'Text'],
      ]),
      input('other', 'Their name (if not in the list)', { class: 'zp-other', maxlength: 90 }),
    ),
    textBox('text', 'What was said, what they asked for, what you promised', { rows: 3, maxlength: 4000, required: true }),
    foot(`Lands on the account as a logged call${sender?.name ? ` ${firstName(sender.name)} can see` : ''}.`, 'Log it'),
  ];
  return card('Log a conversation', [logged, form(act('wzLog', element), parts)]);
}

export async function wzLog(box: HTMLFormElement): Promise<void> {
  const { cid, text, channel, who: chosen, other } = typedIn(box, 'cid', 'text', 'channel', 'who', 'other');
  const account = accountOf(cid);
  if (!account || !text) return;
  const who = chosen === someoneElse ? other : chosen;
  const takeOff = showMeanwhile((account.logs ??= []), { who, channel, text, at: nowText(), by: readerName() });
  redraw();
  if (!(await sendText(box, 'wz_log', { accountId: cid, who, channel, text, key: wzKey('l') }))) takeOff();
}

/** The stages of the app, and those that the page's deals are in. */
export function stageNames(): [string, string][] {
  const used = zone.PAYLOAD?.work?.lists?.pipeline?.flatMap(({ stage }) => stage || []) ?? [];
  return [...new Set([...OPP_STAGES.slice(0, -2), ...used, ...OPP_STAGES.slice(-2)])].map((stage) => [stage, stage]);
}

export function wzProposeHtml(account: WorkAccount): Markup {
  const { cid, opps = [], proposals = [] } = account;
  const proposed = proposals.toReversed().map(({ deal, stage, closeDate, status, note }) => {
    const change = [stage && `stage → ${stage}`, closeDate && `close ${wzFmtD(closeDate)}`].filter(Boolean).join(', ');
    return line(
      html`<b>${deal || 'Deal'}</b> — ${change}`,
      status === 'accepted' ? chip('accepted', 'good') : chip(status === 'passed' ? 'not taken up' : `waiting on ${repOf(account)}`),
      note,
    );
  });
  const deals = opps.map(({ id, name, stage, closeDate }): [string, string] => [
    id,
    `${name || 'Deal'}${stage ? ` — ${stage}` : ''}${closeDate ? ` · ${wzFmtD(closeDate)}` : ''}`,
  ]);
  const parts = [
    hidden('cid', cid),
    inRow(
      choice('oppId', 'Deal', deals),
      choice('stage', 'New stage', [['', 'Stage stays'], ...stageNames()]),
      input('closeDate', 'New close date', { type: 'date', title: 'New close date' }),
    ),
    input('note', 'Why (one line)', { maxlength: 300 }),
    foot('A task lands on the account for the rep to apply it or pass.', 'Propose'),
  ];
  return card('Propose a change', [proposed, opps.length > 0 && form(act('wzPropose', element), parts)]);
}

export async function wzPropose(box: HTMLFormElement): Promise<void> {
  const { cid, ...change } = typedIn(box, 'cid', 'oppId', 'stage', 'closeDate', 'note');
  const account = accountOf(cid);
  if (!account || (!change.stage && !change.closeDate)) return tell('Pick a new stage or a new close date.');
  const key = wzKey('p');
  const deal = account.opps?.find(({ id }) => id === change.oppId)?.name ?? '';
  const proposal = { ...change, id: key, deal, by: readerName(), at: nowText(), status: 'open' } as const;
  const takeOff = showMeanwhile((account.proposals ??= []), proposal);
  redraw();
  const { note, stage, closeDate } = change;
  if (await busy(submitOf(box), '', wzSend('wz_propose', { ...change, accountId: cid, deal, key }))) clear(box, { note, stage, closeDate });
  else takeOff();
}

const largestDrop = 10 * 1024 * 1024;
const fileTypes = new Map([
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  // As Chrome saves pictures on Windows.
  ['jfif', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['txt', 'text/plain'],
  ['csv', 'text/csv'],
  ['docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
]);

/** The name of the file that is on its way to each account: on a phone that can take minutes. */
const leaving = new Map<string, string>();

export function wzDropHtml(account: WorkAccount): Html {
  const rep = repOf(account);
  const sending = leaving.get(account.cid);
  const dropped = (account.drops ?? [])
    .toReversed()
    .map(({ name, at, saved }) =>
      line(
        html`${mark('clip')} <b>${name}</b>`,
        dotted(wzFmtD(at), saved ? chip('filed on the account', 'good') : chip(`waiting for ${rep}`)),
      ),
    );
  return html`${dropped}<div role="status">${sending && line(html`${mark('clip')} <b>${sending}</b>`, chip('sending — keep this page open', 'soon'))}</div><label class="zp-drop">
    <span><b>Drop a file for ${rep}</b> — PDF, Word or Excel (.docx / .xlsx), image, text or CSV, up to 10 MB. It stays here until they look at it and file it.</span>
    <input type="file" accept="${[...fileTypes.keys()].map((ending) => `.${ending}`).join()}" onchange="${act('wzDrop', element, account.cid)}">
  </label>`;
}

function base64Of(file: File): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => done(String(reader.result).split(',')[1] ?? ''));
    reader.addEventListener('error', fail);
    reader.readAsDataURL(file);
  });
}

async function upload(file: File, cid: string): Promise<void> {
  const { name, size, type } = file;
  const failed = 'Could not upload — try again.';
  // Some systems name a type after the program that opens it: there a .csv is Excel's.
  const mime = fileTypes.get(name.split('.').at(-1)?.toLowerCase() ?? '') ?? type;
  const b64 = await base64Of(file).catch(() => undefined);
  if (b64 === undefined) return tell(failed);
  const answer = await sendOnce('roomDrop', { viewer: zone.REF, name, mime, b64, about: `account:${cid}`, name_by: readerName() }, failed);
  if (!answer.ok) return tell(answer.error);
  const account = accountOf(cid);
  if (account) (account.drops ??= []).push({ h: answer.h, name, size, at: answer.at || nowText(), saved: false });
  redraw();
  bumpLive();
}

export async function wzDrop(picker: HTMLInputElement, cid: string): Promise<void> {
  const file = picker.files?.[0];
  if (!file) return;
  if (file.size > largestDrop) tell('Files up to 10 MB.');
  else if (!tellsPreview()) {
    leaving.set(cid, file.name);
    redraw();
    await busy(picker, '', upload(file, cid));
    leaving.delete(cid);
    redraw();
  }
  picker.value = '';
}

/** A form that is folded away until it is wanted. */
export function addingFold(title: string, sending: Call, parts: Content, label: string): Html {
  return fold(title, form(sending, [parts, inRow(submit(label))]), { 'data-key': title });
}

export function addContactForm(cid: string): Html {
  const boxes = [
    input('name', 'Name', { required: true, maxlength: 90 }),
    input('title', 'Title', { maxlength: 90 }),
    input('email', 'Email', { type: 'email' }),
    input('phone', 'Phone', { type: 'tel' }),
  ];
  return addingFold('Add a contact', act('wzAddContact', element), [hidden('cid', cid), boxes], 'Add contact');
}

export async function wzAddContact(box: HTMLFormElement): Promise<void> {
  const { cid, ...typed } = typedIn(box, 'cid', 'name', 'title', 'email', 'phone');
  const account = accountOf(cid);
  if (!account || !typed.name) return;
  const contact = { ...typed, email: typed.email.toLowerCase() };
  const takeOff = showMeanwhile((account.contacts ??= []), contact);
  redraw();
  const sent = new FormData(box);
  if (await busy(submitOf(box), '', wzSend('wz_contact', { ...contact, accountId: cid, key: wzKey('c') }))) resetSent(box, sent);
  else takeOff();
}
