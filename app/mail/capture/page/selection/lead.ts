/** A lead out of a passage of mail: the envelope fills the form at once, and an AI what is still blank. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { type LeadDraft, type LeadFields, leadFromMail, readLead, saveLead } from '../../shared/mail-clips.ts';
import { _evtCtxSelText, pressedMail, pressedSpeaker } from './pressed.ts';

const dialogId = 'leadSelModal';

export let _leadSelDraft: LeadDraft | null = null;
let _zvSelText = '';

const isReceived = ({ dir }: InboxMessage): boolean => dir === 'in';

/** The message that stands for the sender: a received one of the same conversation, for the user is no lead. */
export function _leadSelSource(): InboxMessage | undefined {
  const open = pressedMail() ?? on._inboxOpenMsgObj ?? undefined;
  if (!open || isReceived(open)) return open;
  const { msgs = [] } = Object.values(on._inboxThreadData).find((thread) => thread.msgs.some(({ id }) => id === open.id)) ?? {};
  return msgs.filter(isReceived).toSorted((one, other) => other.at.localeCompare(one.at))[0] ?? open;
}

/** Whom the lead is about: who wrote the passage, else who the conversation is with. */
function leadHeader({ dir, from, addr, to }: Partial<InboxMessage>): string {
  return pressedSpeaker() || (dir === 'out' ? to : from || addr) || '';
}

function place(content: Html): void {
  const body = document.getElementById('lsBody');
  if (body) body.innerHTML = content.text;
}

/** Opens the form of a new lead for the selected passage. */
export async function _leadFromSelOpen(): Promise<void> {
  _zvCtxClose();
  const text = (_zvSelText = _evtCtxSelText);
  if (!text) return;
  const source: Partial<InboxMessage> = _leadSelSource() ?? {};
  const { subject = '', at = '' } = source;
  const [sender] = _emailHeaderAddrs(leadHeader(source));
  document.querySelector<HTMLDialogElement>(`dialog#${dialogId}`)?.close();
  const body = html`<div id="lsBody">${empty({ text: 'Reading the envelope…' })}</div>`;
  const dialog = openDialog({ id: dialogId, title: 'New lead from this email', width: 640, body });
  keepsTyped(dialog, () => _leadSelDraft !== null && dialog.querySelector('.typed') !== null);
  dialog.addEventListener('input', ({ target }) => (target as Element).classList.add('typed'));
  dialog.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  const answer = await ask(leadFromMail, { text, fromEmail: sender?.email ?? '', fromName: sender?.name ?? '', subject, at });
  if (!dialog.open) return;
  if (!answer.ok) return place(empty({ text: answer.error || 'Could not read that.', alert: true }));
  _leadSelDraft = answer;
  _leadSelRender();
  void _leadSelAi(true);
}

const fields: [id: string, key: keyof LeadFields, label: string][] = [
  ['lsName', 'name', 'Name'],
  ['lsEmail', 'email', 'Email'],
  ['lsCompany', 'company', 'Company'],
  ['lsTitle', 'title', 'Title'],
  ['lsPhone', 'phone', 'Phone'],
];

/** Says who the address belongs to, and offers what fits them. */
function drawKnown({ existingLead: lead, existingContact: contact }: LeadDraft): void {
  const known = lead
    ? `${lead.name || 'The sender'} is a lead already.`
    : contact && `${contact.name || 'The sender'} is a contact already.`;
  drawInto('lsKnown', html`${known && html`<p class="hint">${known}</p>`}`);
  drawInto(
    'lsWays',
    html`${contact && button({ label: 'Note on the contact', press: call('_leadSelSave', 'contact', element) })}
      ${lead && button({ label: 'Add to the lead', press: call('_leadSelSave', 'append', element) })}
      ${button({ label: 'Save as a new lead', kind: 'primary', press: call('_leadSelSave', 'new', element) })}`,
  );
}

export function _leadSelRender(): void {
  const draft = _leadSelDraft;
  if (!draft) return;
  place(html`<div id="lsKnown"></div>${fields.map(([id, key, label]) => field({ label, value: draft[key], more: { id } }))}
    ${textArea({ label: 'Notes', value: draft.notes, rows: 5, more: { id: 'lsNotes' } })}
    <p class="says" id="lsAiTag" role="status"></p>
    <p class="lead-acts">${button({ label: 'Read again', icon: 'sparkle', small: true, press: call('_leadSelAi', false) })}<span class="grow"></span>
      <span id="lsWays" class="row"></span></p>`);
  drawKnown(draft);
}

/** Whether another address was typed whose lead is on file: the form shows that first, and saves nothing. */
async function isOnFile(email: string): Promise<boolean> {
  const draft = _leadSelDraft;
  if (!draft || email.toLowerCase() === draft.email.toLowerCase()) return false;
  const answer = await ask(leadFromMail, { text: '', fromEmail: email, fromName: '', subject: '', at: '' });
  if (!answer.ok || !answer.existingLead || draft !== _leadSelDraft) return false;
  drawKnown((_leadSelDraft = answer));
  showToast({
    kind: 'info',
    title: `${answer.existingLead.name || email} is a lead already`,
    msg: 'Add this to that lead, or save a second one.',
  });
  return true;
}

function tag(words: string): void {
  document.getElementById('lsAiTag')?.replaceChildren(words);
}

/** Has an AI read the passage for what is still blank in the form. */
export async function _leadSelAi(isQuiet: boolean): Promise<void> {
  const text = _zvSelText;
  if (!text) return;
  tag('✨ reading…');
  const answer = await ask(readLead, { text });
  if (text !== _zvSelText) return;
  if (!answer.ok) {
    tag('');
    if (!isQuiet) showToast({ kind: 'error', title: 'AI', msg: answer.error || 'Could not read that passage.' });
    return;
  }
  const { found } = answer;
  const filled = (['name', 'company', 'title', 'phone'] as const).filter((key) => {
    const id = fields.find(([, own]) => own === key)?.[0] ?? '';
    const box = document.querySelector<HTMLInputElement>(`#${id}`);
    if (!box || box.value.trim() || !found[key]) return false;
    box.value = found[key];
    return true;
  });
  tag(found.intent ? `✨ ${found.intent}` : filled.length ? `✨ filled ${filled.join(', ')}` : '');
}

/** Saves the form as a new lead, or on the record that the sender has. */
export async function _leadSelSave(mode: 'new' | 'append' | 'contact', pressed: HTMLButtonElement): Promise<void> {
  const { existingLead, existingContact } = _leadSelDraft ?? {};
  const [name = '', email = '', company = '', title = '', phone = ''] = fields.map(([id]) => typed(id));
  if (pressed.disabled) return;
  if (email.indexOf('@') < 1) return void showToast({ kind: 'error', title: 'Lead', msg: 'A valid email is required.' });
  const done = atWork(pressed, 'Saving…');
  if (mode === 'new' && (await isOnFile(email))) return done();
  const answer = await ask(saveLead, {
    name,
    email,
    company,
    title,
    phone,
    notes: typed('lsNotes'),
    source: 'email',
    ...(mode === 'append' && existingLead && { appendToLeadId: existingLead.id }),
    ...(mode === 'contact' && existingContact && { noteOnContactId: existingContact.id }),
  });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Lead', msg: answer.error || 'failed' });
  document.querySelector<HTMLDialogElement>(`dialog#${dialogId}`)?.close();
  const [said, msg] = answer.notedOnContact
    ? ['Noted', 'Logged on their contact record.']
    : answer.appended
      ? ['Appended', 'Added to the existing lead.']
      : ['Lead created', `${name || email} is in your Leads.`];
  showToast({ kind: 'success', title: said, msg });
}

/** Hands the passage to the table of questions and answers. */
export function _leadCtxQa(): void {
  _zvCtxClose();
  const { id = '', companyId = '', subject = '' } = pressedMail() ?? {};
  void on._qaOpen(_evtCtxSelText, '', { id, companyId, subject });
}
