import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, rewriteInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, checked, on, value, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, select, textArea } from '#core/page/kit.ts';
import { fillRows } from '#core/page/late-rows.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { capital } from '#core/shared/capital.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { holds } from '#core/shared/searched.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Customer } from '#team/usage/shared/usage-report.ts';
import type { MessageTemplates } from '../../shared/config.ts';
import {
  connectCompanyEmail,
  mailCustomers,
  messageTemplates,
  ownerCustomers,
  unsubscribeCustomer,
  type CompanyChannel,
} from '../../shared/owner-routes.ts';
import { ownerAsk } from './owner-ask.ts';
import { finder, longTable, tableRow } from './tabs.ts';

const mount = 'ownerCustomersMount';
export let _custData: Customer[] = [];
export let _custSecret: string = '';
export let _custTpls: MessageTemplates = {};

const tickedBoxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('.custChk:checked')];
const tickedInstalls = (): string[] => tickedBoxes().map((box) => box.dataset['install'] ?? '');

let sought = '';
const holdsSought = ({ name, company, email, appVersion }: Customer): boolean =>
  holds([name, company, email, appVersion].join(' '), sought);

/** Every report moves the list, and so does a search; who was ticked in it stays there, and ticked. */
function rewriteTable(): void {
  const ticked = new Set(tickedInstalls());
  const { found = [], others = [] } = Object.groupBy(_custData, (one) => (!sought || holdsSought(one) ? 'found' : 'others'));
  // A mail goes to all who are ticked, so nobody of them is out of sight.
  const listed = [...found, ...others.filter(({ installId }) => ticked.has(installId))];
  rewriteInto('custTable', _custTableHtml(listed));
  if (ticked.size) fillRows(document.getElementById('custTable')!);
  for (const box of document.querySelectorAll<HTMLInputElement>('.custChk')) box.checked = ticked.has(box.dataset['install'] ?? '');
}

export function _custFind(words: string): void {
  sought = words.trim();
  rewriteTable();
}

/** Ticks everybody who is listed, also those whose rows are still to be drawn. */
export function _custTickAll(isTicked: boolean): void {
  fillRows(document.getElementById('custTable')!);
  for (const box of document.querySelectorAll<HTMLInputElement>('.custChk')) box.checked = isTicked;
  say('custSendMsg', `${counted(tickedBoxes().length, 'customer')} ticked`);
}

export async function _renderCustomers(secret: string): Promise<void> {
  _custSecret = secret;
  const answer = await ownerAsk(ownerCustomers, {}, secret);
  const failure = 'Failed to load customers.';
  // What stands there may be half written.
  if (!answer.ok && document.getElementById('custTable')) return say('custSendMsg', failure, 'late');
  if (!answer.ok) return drawInto(mount, html`<p class="late">${failure}</p>`);
  if (document.getElementById('custSendMsg')?.textContent === failure) say('custSendMsg', '');
  _custData = answer.customers ?? [];
  const channel = answer.channel ?? { connected: false, address: '', fromName: 'zovira' };
  // Each part by itself: a mail that is being written stays while the others are read anew.
  if (!document.getElementById('custTable'))
    drawInto(
      mount,
      html`<div id="custChannel"></div><div id="custCompose"></div>${finder('Find a customer', sought, call('_custFind', value))}<div id="custTable"></div>`,
    );
  rewriteInto('custChannel', _custChannelHtml(channel));
  rewriteInto('custCompose', _custComposeHtml());
  rewriteTable();
  await _custFillTemplatePicker();
}

export function _custChannelHtml({ connected, address, fromName }: CompanyChannel): Html {
  return html`<details class="own-fields" data-enter${connected ? html`` : html` open`}>
    <summary>${connected ? `Mail goes out from ${address}` : 'Connect the mailbox that customers hear from'}</summary>
    ${field({ label: 'Address', type: 'email', value: address, over: true, more: { id: 'custAddr' } })}
    ${field({ label: 'Sender’s name', value: fromName, over: true, more: { id: 'custFromName' } })}
    ${field({ label: 'Gmail app password', type: 'password', over: true, more: { id: 'custPass', placeholder: connected ? 'Unchanged' : '' } })}
    <div class="row own-acts">${button({ label: 'Test and save', small: true, press: call('_custSaveChannel') })}<span id="custChanMsg" class="says" role="status"></span></div>
  </details>`;
}

export function _custComposeHtml(): Html {
  return html`<div class="own-fields">
    ${select({ label: 'Template', value: '', over: true, choices: [{ value: '', label: 'Load template…' }], change: call('_custApplyTemplate'), more: { id: 'custTplPick' } })}
    ${select({
      label: 'To',
      value: 'selected',
      over: true,
      choices: [
        { value: 'selected', label: 'Those ticked below' },
        { value: 'all', label: 'All customers' },
      ],
      more: { id: 'custAudience' },
    })}
    ${select({ label: 'Kind', value: 'marketing', over: true, choices: ['marketing', 'invite', 'support'].map((key) => ({ value: key, label: capital(key) })), more: { id: 'custCat' } })}
    ${field({ label: 'Subject', over: true, full: true, more: { id: 'custSubj' } })}
    ${textArea({ label: 'Text', rows: 7, over: true, hint: '{{firstName}}, {{name}}, {{company}} and {{email}} become each customer’s own.', more: { id: 'custBody' } })}
    ${checkbox({ label: 'The text is HTML', more: { id: 'custHtml' } })}
    <div class="row own-acts">
      ${button({ label: 'Write an invitation', small: true, press: call('_custInviteTemplate') })}${button({ label: 'Send', small: true, press: call('_custSend') })}
      <span id="custSendMsg" class="says" role="status"></span>
    </div>
  </div>`;
}

function customerLine({ id, installId, name, company, email, appVersion, lastEmailedAt, emailCount, unsubscribed }: Customer): Html {
  return tableRow(
    [
      html`<input type="checkbox" class="chk custChk" data-install="${installId}" aria-label="Write to ${name || email}" />`,
      html`${name || email}<small class="muted">${company}</small>`,
      email,
      html`<span class="num">${appVersion}</span>`,
      unsubscribed ? 'unsubscribed' : emailCount ? `${emailCount} · ${nearDay(lastEmailedAt)}` : '',
      button({ label: unsubscribed ? 'Mail again' : 'No more mail', small: true, press: call('_custUnsubscribe', id, !unsubscribed) }),
    ],
    id,
  );
}

export function _custTableHtml(customers: readonly Customer[]): Html {
  if (!customers.length) return empty({ text: sought ? 'No customer has these words.' : 'Whoever reports becomes a customer here.' });
  // A row that comes into view late shows what was changed until then.
  const line = (listed: Customer): Html => customerLine(_custData.find(({ id }) => id === listed.id) ?? listed);
  const all = html`<input type="checkbox" class="chk" aria-label="Tick all that are listed" onchange="${call('_custTickAll', checked)}" />`;
  return longTable('customers', [all, 'Customer', 'Email', 'Version', 'Mailed', ''], customers, line);
}

export async function _custFillTemplatePicker(): Promise<void> {
  const picker = document.getElementById('custTplPick') as HTMLSelectElement | null;
  const answer = picker && (await ask(messageTemplates, {}));
  if (!picker || !answer?.ok || !answer.templates || Array.isArray(answer.templates)) return;
  _custTpls = answer.templates;
  picker.length = 1;
  for (const [category, list] of Object.entries(_custTpls))
    for (const [at, { label }] of list.entries())
      picker.add(new Option(`${category}: ${label || `Template ${at + 1}`}`, `${category}::${at}`));
}

export function _custApplyTemplate(): void {
  const picker = document.getElementById('custTplPick') as HTMLSelectElement | null;
  if (!picker?.value) return;
  const [category = '', at] = picker.value.split('::');
  picker.selectedIndex = 0;
  const template = _custTpls[category]?.[Number(at)];
  if (!template) return;
  if (template.subject) setValue('custSubj', template.subject);
  setValue('custBody', template.body ?? '');
  const kind = document.getElementById('custCat') as HTMLSelectElement | null;
  if ([...(kind?.options ?? [])].some((option) => option.value === category)) setValue('custCat', category);
}

const redraw = (ms: number): void => void setTimeout(() => void _renderCustomers(_custSecret), ms);

export async function _custSaveChannel(): Promise<void> {
  say('custChanMsg', 'Testing…');
  const sent = { address: typed('custAddr'), fromName: typed('custFromName'), appPassword: typed('custPass') };
  const answer = await ownerAsk(connectCompanyEmail, sent, _custSecret);
  if (!answer.ok) return say('custChanMsg', answer.error || 'Failed.', 'late');
  say('custChanMsg', answer.connected ? 'Connected.' : 'Saved.', 'ok');
  redraw(600);
}

export async function _custUnsubscribe(id: string, unsubscribed: boolean): Promise<void> {
  const answer = await ownerAsk(unsubscribeCustomer, { id, unsubscribed }, _custSecret);
  if (!answer.ok) say('custSendMsg', answer.error || 'Failed.', 'late');
  // It holds here where only the cloud could not be told.
  if (!answer.ok && answer.status !== 502) return;
  const address = _custData.find((one) => one.id === id)?.email.toLowerCase();
  // Their other computers too; what is ticked and written stays.
  _custData = _custData.map((one) => (one.id === id || (address && one.email.toLowerCase() === address) ? { ...one, unsubscribed } : one));
  for (const line of document.querySelectorAll<HTMLElement>('#custTable [data-row]')) {
    const customer = _custData.find((one) => one.id === line.dataset['row']);
    if (!customer || (customer.id !== id && customer.email.toLowerCase() !== address)) continue;
    const wasTicked = line.querySelector<HTMLInputElement>('.custChk')?.checked ?? false;
    line.insertAdjacentHTML('afterend', customerLine(customer).text);
    line.nextElementSibling!.querySelector<HTMLInputElement>('.custChk')!.checked = wasTicked;
    line.remove();
  }
  wasTouched(document.getElementById('custTable'));
}

export function _custInviteTemplate(): void {
  const lines = [
    'Hi there,',
    '',
    'You have been invited to try zovira — Quorvel: a local-first workspace for people who sell, running entirely on your own machine.',
    '',
    'Reply to this email and we will send a download link and your registration details.',
    '',
    '— The zovira team',
  ];
  setValue('custCat', 'invite');
  setValue('custSubj', 'You are invited to zovira');
  setValue('custBody', lines.join('\n'));
}

let isSending = false;
wrap('onEvent', 'mail to customers', (before) => (event) => {
  if (event.type === 'customers_mailed' && isSending) say('custSendMsg', `Sending… ${grouped(event.done)} of ${grouped(event.of)} done`);
  before(event);
});

export async function _custSend(): Promise<void> {
  const [subject, body] = [typed('custSubj'), typed('custBody')];
  if (!subject || !body) return say('custSendMsg', 'Subject + body required.', 'late');
  const category = typed('custCat') || 'marketing';
  const isAll = typed('custAudience') === 'all';
  const ticked = tickedInstalls();
  if (!isAll && !ticked.length) return say('custSendMsg', 'Select at least one customer.', 'late');
  const count = isAll ? _custData.length : ticked.length;
  if (!(await on.showConfirm(`Send this email to ${count} customer(s)?`, [], 'Send'))) return;
  say('custSendMsg', 'Sending…');
  const words = isTicked('custHtml') ? { html: body } : { text: body };
  isSending = true;
  const answer = await ownerAsk(mailCustomers, { subject, category, ...words, ...(!isAll && { installIds: ticked }) }, _custSecret);
  isSending = false;
  if (!answer.ok) return say('custSendMsg', answer.error || 'Failed.', 'late');
  const { sent, failed = [], skipped = [] } = answer;
  const why = [...failed, ...skipped].map((one) => `${one.email}: ${one.why}`).slice(0, 5);
  say('custSendMsg', [`Sent ${sent}, failed ${failed.length}, skipped ${skipped.length}.`, why.join('; ')].join(' ').trim(), 'ok');
  // Where somebody got none, the words stay for them.
  if (!why.length) for (const id of ['custSubj', 'custBody']) setValue(id, '');
  // With other words it would be another mail, and go to those who have this one.
  for (const box of tickedBoxes()) box.checked = false;
  redraw(800);
}
