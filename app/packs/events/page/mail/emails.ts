// The mails of an event as they will arrive, on its record's page.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, field, figure, select, toggle } from '#core/page/kit.ts';
import { registerSection, type CardContext } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Occasion } from '#mail/templates/shared/blocks.ts';
import type { Followup } from '#mail/templates/shared/template.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { readAgain } from '../card/open-page.ts';
import { type EventRecord, isCalledOff } from '../../shared/event.ts';
import { pageWhen, whereOf } from '../../shared/virtual.ts';
import { whenLine } from '../../shared/when-line.ts';
import { setInviteLook, ensureSequences, eventEmails, type EventEmail, type EventEmails } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evEmails?: EventEmails | null;
  }
}

type Button = HTMLButtonElement;

/** The record page that the template editor was opened from. */
export let _evEmailEditFrom: { type: string; id: string } | null = null;

const sample: { readonly [tag: string]: string } = {
  FirstName: 'Alex',
  LastName: 'Morgan',
  Name: 'Alex Morgan',
  FullName: 'Alex Morgan',
  Email: 'alex.morgan@example.com',
};
const byTag = new Map(Object.entries(sample).map(([tag, value]) => [tag.toLowerCase(), value]));

/** The mail as a document of its own, with a made-up person in place of its tags. */
export function _evEmailSample(body: string): string {
  const filled = body.replace(/\{\{\s*([A-Za-z_]+)\s*\}\}/g, (_, tag: string) => byTag.get(tag.toLowerCase()) ?? '');
  return `<!doctype html><html><head><meta charset="utf-8"><base target="_blank"><style>body{margin:0;padding:14px;background:#fff;color:#0e1729;font-family:system-ui,sans-serif}img{max-width:100%}</style></head><body>${filled}</body></html>`;
}

function fitNow(frame: HTMLIFrameElement): void {
  const { contentDocument: page } = frame;
  if (!page?.body) return;
  // A frame is never shorter within than it is drawn: it would grow at each look.
  frame.style.height = '0';
  const tall = Math.max(page.body.scrollHeight, page.documentElement.scrollHeight) + 30;
  frame.style.height = `${Math.min(1400, Math.max(560, tall))}px`;
}

/** Gives a preview its height, and again when its pictures and fonts have come. */
export function _evEmailFit(frame: HTMLIFrameElement): void {
  fitNow(frame);
  for (const ms of [350, 1200, 3000]) setTimeout(() => fitNow(frame), ms);
}

export function _evEmailShow(panelId: string, pressed: Button): void {
  const panel = document.getElementById(panelId);
  if (!panel) return;
  panel.hidden = !panel.hidden;
  pressed.textContent = panel.hidden ? 'Show' : 'Hide';
  const frame = panel.querySelector('iframe');
  if (!panel.hidden && frame) _evEmailFit(frame);
}

/** What a mail tells its readers of an event. */
export function _evOccasion(event: object): Omit<Occasion, 'kind'> {
  return {
    title: firstText(event, 'name', 'title', 'location'),
    when: whenLine(pageWhen(event as EventRecord)),
    where: whereOf(event as EventRecord),
    pageUrl: firstText(event, 'eventUrl', 'registrationUrl'),
  };
}

async function libraryMail(id: string): Promise<Followup | undefined> {
  const find = (): Followup | undefined => on._followupLibraryData.find((mail) => mail.id === id);
  if (!find()) await Promise.resolve(on.loadFollowupLibrary()).catch(() => {});
  return find();
}

export async function _evEmailEdit(id: string): Promise<void> {
  if (!(await libraryMail(id))) return void on.showToast({ kind: 'error', title: 'Template', msg: 'Could not load that email.' });
  const { type = '', id: record = '' } = on._entityDetailState ?? {};
  _evEmailEditFrom = { type, id: record };
  on.editFollowupTemplate(id);
}

export async function _evEmailTest(id: string, pressed: Button): Promise<void> {
  const title = 'Test email';
  const mail = await libraryMail(id);
  if (!mail) return void on.showToast({ kind: 'error', title, msg: 'Could not load that email.' });
  const config = await ask(readConfig, {});
  const to = ('userEmail' in config && config.userEmail?.trim()) || '';
  if (!to) return void on.showToast({ kind: 'warning', title, msg: 'Set your email in Settings first.' });
  const rest = atWork(pressed, 'Sending…');
  const { subject = '', body = '' } = mail;
  const answer = await ask(sendEmail, {
    purpose: 'personal',
    to,
    subject: `[test] ${subject}`,
    html: body,
    text: body.replace(/<[^>]+>/g, ' '),
    contactEmail: to,
    kind: 'test',
    source: 'event-email-test',
    track: false,
  });
  rest();
  if (answer.ok) on.showToast({ kind: 'success', title: `Test sent to ${to}`, msg: subject });
  else on.showToast({ kind: 'error', title, msg: answer.error || 'send failed' });
}

async function make(type: string, id: string, pressed: Button | null, rebuild: boolean): Promise<boolean> {
  const rest = atWork(pressed, rebuild ? 'Rebuilding…' : 'Creating…');
  const answer = await ask(ensureSequences, { type, id, ...(rebuild && { rebuild }) });
  if (answer.ok) return true;
  rest();
  on.showToast({
    kind: 'error',
    title: rebuild ? 'Rebuild' : 'Emails',
    msg: answer.error || (rebuild ? 'could not rebuild' : 'could not create'),
  });
  return false;
}

export async function _evEmailsMint(type: string, id: string, pressed: Button): Promise<void> {
  if (!(await make(type, id, pressed, false))) return;
  on.showToast({ kind: 'success', title: 'Emails created' });
  await readAgain();
}

export async function _evEmailsRebuild(type: string, id: string, pressed: Button | null): Promise<void> {
  const line =
    'The brand kit, colours and wording on the page card are applied to every email. Any wording you changed by hand in an email is replaced.';
  if (!(await on.showConfirm('Rebuild all the emails from the current design?', [line], 'Rebuild'))) return;
  if (!(await make(type, id, pressed, true))) return;
  on.showToast({ kind: 'success', title: 'Emails rebuilt', msg: 'Every email now wears the current design.' });
  await readAgain();
}

/** Keeps how the invitation looks, and offers to write the mails anew in it. */
export async function _evInviteLook(type: string, id: string, field: 'look' | 'tagline', picked: string): Promise<void> {
  const answer = await ask(setInviteLook, { type, id, [field]: picked });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
  else await _evEmailsRebuild(type, id, null);
  await on._zvCardRefresh(['event_emails']);
}

/** By the event service, or from the user's own mailbox. */
export async function _evSendVia(byRelay: boolean): Promise<void> {
  const answer = await ask(writeConfig, { eventSendVia: byRelay ? 'relay' : '' });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Not saved', msg: answer.error });
  await on._zvCardRefresh(['event_emails']);
}

function mailHtml({ id, name, subject, body, sequence, when, sent, queued }: EventEmail): Html {
  const [panel, tail] = [`evEmail_${id}`, name.includes(' — ') ? name.slice(name.indexOf(' — ') + 3) : name];
  const counts = [phrase('', sent > 0 && sent, ' sent'), phrase('', queued > 0 && queued, ' queued')].filter(Boolean).join(' · ');
  // One that is being read stays open while its card is drawn anew.
  const isShown = document.getElementById(panel)?.hidden === false;
  const frame = { title: tail, srcdoc: _evEmailSample(body), ...(isShown && { onload: call('_evEmailFit', element) }) };
  return html`<div class="event-mail">
    <div class="event-line">
      <div class="grow"><b>${tail}</b> <span class="muted">${[sequence, when, counts].filter(Boolean).join(' · ')}</span><br />${subject}</div>
      ${button({ label: isShown ? 'Hide' : 'Show', small: true, press: call('_evEmailShow', panel, element), more: { 'aria-controls': panel } })}
      ${button({ label: 'Edit', small: true, press: call('_evEmailEdit', id) })}
      ${button({ label: 'Send me a test', small: true, press: call('_evEmailTest', id, element) })}
    </div>
    <div id="${panel}" ${!isShown && 'hidden'}><iframe sandbox="allow-same-origin allow-popups"${attributes(frame)}></iframe></div>
  </div>`;
}

/** Where another part of the card stands: between its counts and its design. */
type Between = (context: Partial<CardContext>) => Html | '';
const between: Between[] = [];
export function addBetween(part: Between): void {
  between.push(part);
}

export function _evEmailsHtml(data: EventEmails | null, context: Partial<CardContext>): Html {
  const { type = 'event', id = '' } = context;
  if (!data?.ok) return unread('The emails of this event', 'event_emails');
  if (!data.minted)
    return empty({
      text: data.elsewhere
        ? 'Its guests get their emails from the computer that published the page. To invite people yourself, create your own.'
        : 'This event has no emails yet: invitations, confirmation, reminders and follow-ups. Publishing the page makes them too.',
      action: button({ label: 'Create the emails', press: call('_evEmailsMint', type, id, element) }),
    });
  const { sent, queued, brand, from, byRelay, emails, look, tagline } = data;
  const isHeld = queued > 0 && isCalledOff(context.record ?? {});
  return html`<div class="event-line">${figure(sent)} sent · ${figure(queued)} queued${isHeld && ', on hold while the event is called off'}</div>
    ${between.map((part) => part(context))}
    <div class="event-line">
      <span class="event-swatch" style="background:${brand.accent}"></span>
      <span class="grow">${brand.name || 'No brand kit'} <span class="muted">· from “${from}”</span></span>
      ${button({ label: 'Rebuild emails', small: true, press: call('_evEmailsRebuild', type, id, element) })}
    </div>
    <div class="event-line">
      ${select({
        label: 'Invitation',
        value: look,
        choices: [
          { value: 'card', label: 'Plain, with the event’s facts' },
          { value: 'invitation', label: 'Designed, with what the page tells' },
        ],
        change: call('_evInviteLook', type, id, 'look', value),
      })}
      ${look === 'invitation' && field({ label: 'Tagline', value: tagline, change: call('_evInviteLook', type, id, 'tagline', value), more: { maxlength: 200 } })}
    </div>
    <div class="event-switch">${toggle({ label: 'Send event mail also while this computer is off', checked: byRelay, change: call('_evSendVia', checked) })}</div>
    ${emails.map(mailHtml)}`;
}

registerSection({
  type: 'event_emails',
  label: 'Emails',
  desc: 'The invitations, reminders and follow-ups of the event, and what became of them',
  category: 'event',
  defaultSize: { w: 7, h: 4 },
  fits: ['event'],
  tables: ['followup', 'sequence', 'scheduled_email'],
  async loadEntity({ type, id }) {
    const answer = await ask(eventEmails, { type, id });
    return { evEmails: answer.ok ? answer : null };
  },
  renderEntity: (context) => _evEmailsHtml(context.evEmails ?? null, context),
});
