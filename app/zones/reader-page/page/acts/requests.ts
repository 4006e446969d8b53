// A free request, straight to the seller's team.
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { html, type Html } from '#core/page/html.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';
import { act } from '../base/act.ts';
import { boxOf, busy, byId, clear, flash, flashesPreview, say, submitOf, typedIn } from '../base/controls.ts';
import { askFor, cancelButton, standingDialog } from '../base/dialogs.ts';
import { sendAct } from '../base/live.ts';
import { asLink, button, card, chip, errorLine, form, inRow, input, noteLine, submit, textBox, type Markup } from '../base/markup.ts';
import { _whoName, knownReader, redraw, rememberName, zone } from '../base/state.ts';

let recipients: TeamPerson[] = [];

export function requestCard(): Markup {
  const words = 'Need something specific — pricing, a doc, an intro, a call? Send it and it goes straight to the team.';
  return card('Request something', [noteLine(words), inRow(button('Make a request', act('openRequest'), { id: 'reqOpen' }))]);
}

export function _renderReqPills(): Html {
  const pills = recipients.map(({ name, email }, at) =>
    chip([name || email, ' ', button('×', act('_reqRemove', at), { ...asLink, 'aria-label': `Remove ${name || email}` })]),
  );
  return inRow(html`<span class="zp-note">To</span>`, pills, button('+ Add', act('_reqAddPrompt'), asLink));
}

export function requestDialog(): Html {
  const known = knownReader().name;
  const parts = [
    noteLine('Tell the team what you need — it goes straight to them.'),
    _renderReqPills(),
    input('category', 'What kind? (optional — e.g. Pricing, Access, Intro)', { maxlength: 80 }),
    textBox('text', 'Describe what you need…', { rows: 4, maxlength: 2000 }),
    known ? noteLine(html`Requesting as <b>${known}</b>`) : input('name', 'Your name', { value: _whoName(), maxlength: 120 }),
    errorLine(),
    html`<div class="zp-row zp-end">${cancelButton()}${submit('Send request')}</div>`,
  ];
  return standingDialog('reqDialog', 'Request something', form(act('sendRequest'), parts, { id: 'reqForm' }));
}

export function openRequest(): void {
  if (flashesPreview('reqOpen')) return;
  const { team = [], sharedBy } = zone.PAYLOAD ?? {};
  recipients = team.filter(({ name }) => name);
  if (!recipients.length) recipients = [{ name: sharedBy?.name || 'The team', email: sharedBy?.email }];
  redraw();
  byId<HTMLDialogElement>('reqDialog').showModal();
  say(byId('reqForm'), '');
  boxOf(byId('reqForm'), 'text').focus();
}

export function closeRequest(): void {
  byId<HTMLDialogElement>('reqDialog').close();
}

export async function _reqAddPrompt(): Promise<void> {
  const typed = await askFor('Add a recipient (name or email)');
  if (typed) recipients.push(isFullAddress(typed) ? { name: typed.split('@')[0], email: typed } : { name: typed });
  redraw();
}

export function _reqRemove(index: number): void {
  recipients.splice(index, 1);
  redraw();
}

export async function sendRequest(): Promise<void> {
  const box = byId('reqForm');
  const { name: typed, category, text } = typedIn(box, 'name', 'category', 'text');
  const name = knownReader().name || typed;
  if (!name) return say(box, 'Add your name so they know who’s asking.', 'name');
  if (!text) return say(box, 'Describe what you need first.', 'text');
  say(box, '');
  const to = recipients.map((one) => one.email || one.name || '');
  const answer = await busy(submitOf(box), 'Sending…', sendAct({ kind: 'request', name, category, text, to }));
  if (!answer.ok) return say(box, answer.error);
  rememberName(name);
  clear(box, { text, category });
  closeRequest();
  flash('reqOpen', '✓ Sent — the team has it.', 4000);
}
