/** The Engage dialog: writing to the people of an account, or putting them into a sequence. The composer does the sending. */
import { ask } from '#core/page/ask.ts';
import { say, show, typed } from '#core/page/form-lines.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { closeOrAsk } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { draftEmail } from '#mail/composer/shared/routes.ts';
import { enrollAddress, unenrollContact } from '#outreach/sequences/shared/enrolment.ts';
import { type ListedSequence, sequenceLabel, sequenceList } from '#outreach/sequences/shared/sequence.ts';
import { _sub } from '../../shared/merge-variables.ts';
import { _engPlainToHtml, followupTemplates, renderPreview } from '../../shared/template.ts';
import {
  byId,
  closeForm,
  fillEditor,
  holdsOwnText,
  markTabs,
  mayReplace,
  openForm,
  plainText,
  setChoices,
  setValue,
  sheet,
  showOnSheet,
  statusLine,
  tabRow,
  textIn,
  valueOf,
} from '../forms.ts';
import { plannedFollowUps } from './follow-ups.ts';
import { _engRecipients, pageInView, setRecipients } from './recipients.ts';
import { variantsPane } from './variants.ts';

const dialogId = 'entityEngageOverlay';
const status = 'engStatus';

export let _engTemplateCache: { id: string; name: string; subject: string; body: string }[] = [];
/** The record that stands for the account when the dialog was opened in a shared view. */
export let _engLhSource: { type: string; id: string } | null = null;

const bodyNow = (): string => on._rteSanitizeHtml(byId('engRte')?.innerHTML ?? '');
const isTyped = (): boolean => Boolean(typed('engSubject') || byId('engRte')?.textContent.trim() || plannedFollowUps().length);

function recipientsHtml(): Html {
  const more = {
    id: 'engRecipAdd',
    placeholder: 'A name or an address',
    role: 'combobox',
    'aria-expanded': 'false',
    'aria-controls': 'engRecipDD',
    onkeydown: call('_engRecipKey', event),
    onfocus: call('_engRecipFocus', element),
    onblur: call('_engRecipHide'),
  };
  const offers = html`<div${attributes({ id: 'engRecipDD', class: 'pop offers', role: 'listbox', 'aria-label': 'People', hidden: true })}></div>`;
  return html`<div id="engRecipChips"></div>${field({ label: 'Add', input: call('_engRecipLookup', value), end: offers, more })}`;
}

function emailPane(): Html {
  const view = (id: string, label: string, key: string): [string, string, Call] => [id, label, call('_engSwitchView', key)];
  const write = button({
    label: 'Write with AI',
    icon: 'sparkle',
    small: true,
    press: call('_entityEngageAiWrite'),
    more: { id: 'engAiBtn' },
  });
  const variants = button({ label: '3 variants', icon: 'zap', small: true, press: call('_engVariants', element) });
  const library = button({ label: 'Library', small: true, kind: 'quiet', press: call('_engToLibrary') });
  return html`<div id="engPaneEmail" class="template-columns">
    <div>
      ${field({ label: 'Subject', input: call('_engSchedulePreview'), more: { id: 'engSubject', autofocus: true } })}
      ${select({ label: 'Template', choices: [], change: call('_entityEngageLoadTemplate', value), end: library, more: { id: 'engTemplate' } })}
      ${field({ label: 'AI', end: html`${write}${variants}`, more: { id: 'engAiIntent', placeholder: 'What should it say?' } })}
      ${variantsPane()}
      ${tabRow('Body', 'caps', [view('engTabVisual', 'Visual', 'visual'), view('engTabHtml', 'HTML', 'html'), view('engTabText', 'Plain', 'text')])}
      ${on._rteEditorHtml({ id: 'engRte', label: 'Message', wrapId: 'engRteWrap', source: 'apart' })}${on._rteSourceHtml('engRte')}
      <textarea id="engOneoffText" class="template-plain" aria-label="Plain text" readonly hidden></textarea>
      <div id="engFollowupRows"></div>
      <div class="block-bar">${button({ label: 'Add a follow-up', icon: 'plus', small: true, press: call('_engAddFollowupRow'), more: { id: 'engAddFuBtn' } })}</div>
    </div>
    <div class="template-preview"><p id="engPreviewSubject" class="mid cut"></p>${sheet('engOneoffPreview')}</div>
  </div>`;
}

export function _openEntityEngageModal(mode: 'email' | 'enroll', emails: readonly string[] = [], roomId?: string): void {
  const page = pageInView();
  _engLhSource = roomId && page ? { type: page.type, id: page.id } : null;
  const tabs = tabRow('Engage', 'keys', [
    ['engTabEmail', 'Email', call('_entityEngageTab', 'email')],
    ['engTabEnroll', 'Enroll', call('_entityEngageTab', 'enroll')],
  ]);
  const enrol = html`<div id="engPaneEnroll">${select({ label: 'Sequence', choices: [], more: { id: 'engSeq' } })}</div>`;
  const actions = [
    statusLine(status),
    button({ label: 'Cancel', press: call('_engCancel') }),
    button({
      label: 'Check and send',
      kind: 'primary',
      press: call('_entityEngageSend'),
      more: { id: 'engSendBtn', title: 'Opens it in the composer' },
    }),
    button({ label: 'Enroll', kind: 'primary', press: call('_entityEngageEnroll'), more: { id: 'engEnrollBtn' } }),
  ];
  const dialog = openForm(
    { id: dialogId, title: 'Engage', width: 1040, body: [tabs, recipientsHtml(), emailPane(), enrol], actions },
    isTyped,
  );
  dialog.classList.add('pinned-foot');
  dialog.addEventListener('rte-change', _engSchedulePreview);
  setRecipients(emails);
  _entityEngageTab(mode);
  _engSwitchView('visual');
  void _engRenderPreview();
  void _entityEnsureTemplates();
  void offerSequences();
}

export async function _engCancel(): Promise<void> {
  const dialog = byId<HTMLDialogElement>(dialogId);
  if (dialog) await closeOrAsk(dialog, isTyped());
}

export async function _engToLibrary(): Promise<void> {
  await _engCancel();
  if (!byId<HTMLDialogElement>(dialogId)?.open) await on.goPanel('followup-library');
}

export function _entityEngageTab(which: string): void {
  const enrols = which === 'enroll';
  markTabs(enrols ? 'engTabEnroll' : 'engTabEmail');
  for (const id of ['engPaneEnroll', 'engEnrollBtn']) show(id, enrols);
  for (const id of ['engPaneEmail', 'engSendBtn']) show(id, !enrols);
}

/** The Visual editor holds the body, and follows what is typed into the source. */
export function _engSwitchView(view: string): void {
  on._rteSyncToTextarea('engRte', 'engBody');
  setValue('engOneoffText', plainText(valueOf('engBody')));
  markTabs({ html: 'engTabHtml', text: 'engTabText' }[view] ?? 'engTabVisual');
  show('engBody', view === 'html');
  show('engOneoffText', view === 'text');
  show('engRteWrap', view !== 'html' && view !== 'text');
  _engSchedulePreview();
}

export function _engApplyToEditor(content: string): void {
  fillEditor('engRte', content);
  setValue('engOneoffText', plainText(content));
}

export async function _entityEnsureTemplates(): Promise<void> {
  const fill = (): void =>
    setChoices(
      'engTemplate',
      '— or load a template —',
      _engTemplateCache.map(({ id, name }) => ({ value: id, label: name })),
    );
  fill();
  const answer = await ask(followupTemplates, {});
  _engTemplateCache = (answer.ok ? answer.followups : []).map(({ id, name, subject = '', body = '' }) => ({
    id,
    name: name || subject || 'Template',
    subject,
    body,
  }));
  fill();
}

export async function _entityEngageLoadTemplate(id: string): Promise<void> {
  const template = _engTemplateCache.find((one) => one.id === id);
  if (!template) return;
  if (holdsOwnText('engRte') && !(await mayReplace())) return setValue('engTemplate');
  setValue('engSubject', template.subject);
  _engApplyToEditor(template.body);
  say(status, `Loaded template: ${template.name}`);
}

/** The subject and the body as the first recipient would read them. */
async function filled(): Promise<{ subject: string; body: string }> {
  const [email = ''] = _engRecipients();
  const {
    id = '',
    firstName = '',
    lastName = '',
    company = '',
    url = '',
    jobTitle = '',
    companyId: theirs = '',
  } = on._entityContactObjs[email] ?? {};
  const page = pageInView();
  const companyId = page?.type === 'company' ? page.id : firstText(page?.record ?? {}, 'companyId') || theirs;
  const fallbackVars = { FirstName: firstName, LastName: lastName, Email: email, Company: company, Url: url, URL: url, JobTitle: jobTitle };
  const written = { subject: valueOf('engSubject'), body: bodyNow() };
  const shared = { lighthouseType: _engLhSource?.type ?? '', lighthouseId: _engLhSource?.id ?? '' };
  const request = { ...written, ...shared, companyId, fallbackVars, contactId: id, contactEmail: email };
  const answer = (written.body.trim() || written.subject) && (await ask(renderPreview, request));
  if (answer && answer.ok) return { subject: answer.subject, body: answer.rendered };
  return {
    subject: _sub(written.subject, fallbackVars, '', { into: 'subject' }),
    body: _sub(written.body, fallbackVars, 'INSERTTABLE', { into: 'html' }),
  };
}

function drawPreview({ subject, body }: { subject: string; body: string }): void {
  byId('engPreviewSubject')?.replaceChildren(subject && `Subject: ${subject}`);
  showOnSheet('engOneoffPreview', body, 'Preview will appear here');
}

const preview = typedSearch(200, filled, drawPreview);

export function _engSchedulePreview(): void {
  preview.search('');
}

export async function _engRenderPreview(): Promise<void> {
  preview.cancel();
  drawPreview(await filled());
}

export async function _entityEngageAiWrite(): Promise<void> {
  const [record, pressed] = [_engLhSource ?? pageInView(), byId<HTMLButtonElement>('engAiBtn')];
  if (!record?.id || !pressed) return say(status, 'No record is loaded — open this from an entity page or a shared account.', 'soon');
  if (holdsOwnText('engRte') && !(await mayReplace('The AI’s text takes the place of yours.'))) return;
  const before = textIn('engRte');
  say(status, 'Writing with full account context…');
  pressed.disabled = true;
  const answer = await ask(draftEmail, { entityType: record.type, entityId: record.id, intent: typed('engAiIntent') });
  pressed.disabled = false;
  if (!pressed.isConnected) return;
  if (!answer.ok)
    return say(status, [answer.error || 'AI request failed', 'hint' in answer && answer.hint].filter(Boolean).join(' — '), 'late');
  if (answer.subject) setValue('engSubject', answer.subject);
  // What was typed meanwhile stays, under it.
  _engApplyToEditor(_engPlainToHtml(answer.body) + (textIn('engRte') === before ? '' : bodyNow()));
  say(status, '✓ Draft written from the account context — review and edit before generating.', 'ok');
  on._zvDraftShelfNote(answer, byId(status));
}

/** Hands the mail to the composer: filled in for one person, as it is written for several. Its follow-ups wait until it has gone. */
export async function _entityEngageSend(): Promise<void> {
  if (!addTyped()) return;
  const [recipients, planned, page] = [_engRecipients(), plannedFollowUps(), pageInView()];
  if (!recipients.length) return say(status, 'Add at least one recipient.', 'soon');
  const { subject, body } = recipients.length === 1 ? await filled() : { subject: valueOf('engSubject'), body: bodyNow() };
  if (!byId<HTMLDialogElement>(dialogId)?.open) return;
  const contacts = Object.fromEntries(recipients.map((email) => [email.toLowerCase(), on._entityContactObjs[email]?.id ?? '']));
  const followUps = planned.length ? { planned, contacts } : undefined;
  const companyId = page?.type === 'company' ? page.id : '';
  const mail = { to: recipients.join(', '), subject, bodyHtml: body, companyId, kind: 'oneoff', source: 'email_oneoff_card', followUps };
  // A mail that is being written elsewhere is saved first; while it can't be, this one stays here.
  if (!(await on._inboxComposeClose())) return;
  closeForm(dialogId);
  await on._mailCompose({ mode: 'new', ...mail });
}

/** An address that was typed but not confirmed with Enter counts too. False when it is none: nothing goes without that person. */
function addTyped(): boolean {
  if (!typed('engRecipAdd').includes('@')) return true;
  on._engAddRecipient();
  return !typed('engRecipAdd');
}

async function offerSequences(): Promise<void> {
  const fill = (sequences: readonly ListedSequence[]): void =>
    setChoices(
      'engSeq',
      '— pick a sequence —',
      sequences.map((sequence) => ({ value: sequence.id, label: sequenceLabel(sequence) })),
    );
  fill(on._entitySeqCache);
  const answer = await ask(sequenceList, { toEnroll: '1' });
  if (answer.ok) fill(answer.sequences);
}

export async function _entityEngageEnroll(): Promise<void> {
  if (!addTyped()) return;
  const [sequence, recipients, pressed] = [valueOf('engSeq'), _engRecipients(), byId<HTMLButtonElement>('engEnrollBtn')];
  if (!sequence) return say(status, 'Pick a sequence first.', 'soon');
  if (!recipients.length) return say(status, 'Add at least one recipient.', 'soon');
  say(status, `Enrolling ${counted(recipients.length, 'contact')}…`);
  if (pressed) pressed.disabled = true;
  const reasons: string[] = [];
  let enrolled = 0;
  for (const email of recipients) {
    const answer = await ask(enrollAddress, { email, sequence, contactId: on._entityContactObjs[email]?.id });
    const reason = !answer.ok && ('blocked' in answer ? answer.blocked[0]?.reason : answer.error);
    if (answer.ok) enrolled++;
    else if (reason) reasons.push(`${email}: ${reason}`);
  }
  if (pressed) pressed.disabled = false;
  const skipped = recipients.length - enrolled;
  say(status, [`✓ Enrolled ${enrolled}${skipped ? ` · ${skipped} skipped` : ''}`, ...reasons].join('\n'), skipped ? 'soon' : 'ok');
  showToast(
    enrolled
      ? { kind: 'success', title: `Enrolled ${counted(enrolled, 'contact')}` }
      : { kind: 'error', title: 'Not enrolled', msg: reasons[0] },
  );
  if (enrolled && on._entityDetailState) await on._entityDetailRefresh();
}

/** Takes the open contact out of their sequence. */
export async function _entityUnenrollSelf(): Promise<void> {
  const page = on._entityDetailState;
  if (page?.type !== 'contact' || !page.id) return;
  say('entitySeqStatus', 'Unenrolling…');
  const answer = await ask(unenrollContact, { contactId: page.id, reason: 'manual' });
  if ('error' in answer) return say('entitySeqStatus', `Error: ${answer.error || 'unenroll failed'}`, 'late');
  Object.assign(page.record, { currentSequence: '', sequence: '', Sequence: '', status: '' });
  showToast({ kind: 'success', title: 'Unenrolled from sequence' });
  await on._entityDetailRefresh();
}
