/** Adds a buyer or a seller: who, what they look for or sell, one press, and a form for them to fill in. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, row, select, textArea } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { sendText } from '#outreach/texts/shared/routes.ts';
import { addPerson, intakeEmail, intakeSent } from '../../shared/intake.ts';
import { backHome, current, drawn, option, stage } from './pieces.ts';

type Answer<Of extends { answer?: unknown }> = NonNullable<Of['answer']>;
type Mail = { loading: true } | (Answer<typeof intakeEmail> & { loading?: false }) | { ok: false; error: string; loading?: false };
interface PersonView extends ViewState {
  view: 'ap';
  kind: 'buyer' | 'seller';
  /** Who, details, what happens, the result. */
  step: number;
  q: string;
  hits: RecordHit[] | undefined;
  pick?: RecordHit | undefined;
  p: { firstName: string; lastName: string; email: string; phone: string };
  /** The name that `p` has from the search, where nobody was found, or from the words that opened this. */
  taken: string;
  /** A buyer's search, or a seller's home. */
  o: { [field: string]: string };
  form: boolean;
  home: 'ask' | 'none' | 'known' | '';
  listing: boolean;
  busy: boolean;
  busyText?: string;
  error: string;
  result?: Answer<typeof addPerson> & { phone: string };
  mail?: Mail | undefined;
  sent: boolean;
  texted: boolean;
}
const mine = (): PersonView | undefined => current<PersonView>('ap');
const mostHits = 8;
const tell = (title: string, msg?: string, kind: 'error' | 'success' = 'error'): void => void on.showToast({ kind, title, msg });

/** Whoever writes a last name with a capital means the small letters before it: "Anna van der Berg". */
function nameIn(typed: string): Pick<PersonView['p'], 'firstName' | 'lastName'> {
  const isWritten = /\s\p{Lu}/u.test(typed);
  const capitals = (letter: string, at: number): string => (at && isWritten ? letter : letter.toUpperCase());
  const { first, last } = splitName(typed.trim().replace(/(?<![\p{L}\p{M}])(?!and\s)\p{Ll}/gu, capitals));
  return { firstName: first, lastName: last };
}
const fullName = ({ firstName, lastName }: Pick<PersonView['p'], 'firstName' | 'lastName'>): string => `${firstName} ${lastName}`.trim();

export function openAp(kind: string, who = ''): void {
  const name = nameIn(who);
  const isSeller = kind === 'seller';
  const view: PersonView = {
    view: 'ap',
    kind: isSeller ? 'seller' : 'buyer',
    step: 1,
    said: isSeller ? 'add a seller' : 'add a buyer',
    q: fullName(name),
    hits: undefined,
    p: { ...name, email: '', phone: '' },
    taken: fullName(name),
    o: {},
    form: true,
    home: '',
    listing: false,
    busy: false,
    error: '',
    sent: false,
    texted: false,
  };
  stage().takeBack();
  stage().show(view);
  if (view.q) _zvsApFind(view.q);
}

/** Whoever types into another field meanwhile stays there. */
function focusBack(): void {
  const box = document.querySelector<HTMLInputElement>('#zvsApQ');
  if (box === document.activeElement || document.activeElement?.matches('#zvStartStage :is(input, textarea, select)')) return;
  box?.focus();
  box?.setSelectionRange(box.value.length, box.value.length);
}
/** Whoever is not on file is added by the name that was searched for, unless another was typed. */
function takeName(view: PersonView, searched: string): void {
  if (fullName(view.p) !== view.taken) return;
  Object.assign(view.p, nameIn(searched));
  view.taken = fullName(view.p);
}
const finding = typedSearch(
  220,
  (q) => ask(recordSearch, { type: 'contact', q, mode: 'work' }),
  (answer, q) => {
    const view = mine();
    if (!view) return;
    const hits = answer.ok
      ? answer.results.filter(({ entityType, otherSide }) => entityType === 'contact' && !otherSide).slice(0, mostHits)
      : undefined;
    // The name that came with the words stays, also beside others who are called alike.
    if (hits && q !== view.taken) takeName(view, hits.length > 0 || /[\d@]/.test(q) ? '' : q);
    drawn(view, { hits, error: answer.ok ? '' : `The search did not answer: ${answer.error}` });
    focusBack();
  },
);
export function _zvsApFind(text: string): void {
  const view = mine();
  if (!view) return;
  view.q = text;
  finding.cancel();
  if (text.trim().length >= 2) return finding.search(text.trim());
  drawn(view, { hits: undefined });
  focusBack();
}
export function _zvsApPick(id: string): void {
  const view = mine();
  if (view && !view.busy) drawn(view, { pick: view.hits?.find((hit) => hit.id === id), error: '' });
}

/** Sets a field of the new person (`p.`), an answer of the second step (`o.`), or a choice. */
export function _zvsAp(key: string, given: string | boolean, redraw = true): void {
  const view = mine();
  if (!view || view.busy) return;
  const [, part, name = ''] = /^([po])\.(.+)$/.exec(key) ?? [];
  if (part) Object.assign(view[part as 'p' | 'o'], { [name]: given });
  else Object.assign(view, { [key]: given }, key === 'home' && { form: given === 'ask' });
  if (redraw) stage().render();
}

function whoFails({ pick, p }: PersonView): string {
  if (pick) return '';
  if (!p.firstName.trim() && !p.lastName.trim()) return 'Who is it? Pick somebody, or type a name.';
  return p.email.trim() && !isFullAddress(p.email.trim()) ? 'That email address doesn’t look right.' : '';
}
export function _zvsApStep(to: number): void {
  const view = mine();
  if (!view || view.busy) return;
  const who = to >= 2 ? whoFails(view) : '';
  if (who) return drawn(view, { error: who, step: 1 });
  const isSeller = to >= 3 && view.kind === 'seller';
  if (isSeller && !view.home) return drawn(view, { error: 'Is there a home? Pick one of the three.', step: 2 });
  if (isSeller && view.home === 'known' && !view.o['address']?.trim())
    return drawn(view, { error: 'The street address, at least.', step: 2 });
  drawn(view, { error: '', step: to });
}

export async function _zvsApGo(): Promise<void> {
  const view = mine();
  if (!view || view.busy) return;
  const { kind, pick, p, o, form, home, listing } = view;
  const said = Object.fromEntries(Object.entries(o).filter(([, text]) => text.trim()));
  if (said['preApproved'] === 'Not yet') said['preApproved'] = 'No';
  drawn(view, { busy: true, busyText: 'Adding…', error: '' });
  const answer = await ask(addPerson, {
    kind,
    contactId: pick?.id ?? '',
    person: pick ? {} : p,
    form,
    ...(kind === 'buyer'
      ? { profile: said }
      : { home: home || 'none', property: home === 'known' ? said : {}, listing: home === 'known' && listing }),
  });
  if (!answer.ok) return drawn(view, { busy: false, error: answer.error || 'Not added.', step: 3 });
  const result = { ...answer, phone: pick ? '' : p.phone.trim() };
  drawn(view, { busy: false, result, step: 4 });
  void on._zvsNeedsRefresh();
  if (!pick || !answer.contactId) return;
  const stored = await ask(recordByQuery, { type: 'contact', id: answer.contactId });
  const phone = stored.ok ? firstText(stored.record as AnyRecord, 'mobile', 'phone') : '';
  if (phone && mine() === view) drawn(view, { result: { ...result, phone } });
}

/** Makes the form that could not be made along with the person. */
export async function _zvsApForm(): Promise<void> {
  const view = mine();
  const { result } = view ?? {};
  if (!view || view.busy || !result) return;
  drawn(view, { busy: true });
  const answer = await ask(addPerson, { kind: view.kind, contactId: result.contactId, form: true });
  drawn(view, { busy: false, result: answer.ok ? { ...answer, phone: result.phone } : { ...result, formError: answer.error } });
}

export async function _zvsApMail(): Promise<void> {
  const view = mine();
  const id = view?.result?.form?.id;
  if (!view || !id) return;
  drawn(view, { mail: { loading: true } });
  const answer = await ask(intakeEmail, { id });
  drawn(view, { mail: answer.ok ? { ...answer, to: answer.to || (view.result?.email ?? '') } : answer });
}
export function _zvsApTo(to: string): void {
  const mail = mine()?.mail;
  if (mail && 'to' in mail) mail.to = to;
}

async function send(
  view: PersonView,
  by: 'sent' | 'texted',
  work: () => Promise<{ ok?: boolean; error?: string }>,
  to: string,
): Promise<boolean> {
  drawn(view, { busy: true });
  const answer = await work();
  drawn(view, { busy: false, ...(answer.ok && { [by]: true }) });
  if (!answer.ok) tell('Not sent', answer.error);
  else void ask(intakeSent, { id: view.result?.form?.id ?? '', to });
  return answer.ok === true;
}

export async function _zvsApMailSend(): Promise<void> {
  const view = mine();
  const mail = view?.mail;
  if (!view || view.busy || !mail || !('to' in mail)) return;
  const to = mail.to.trim();
  if (!isFullAddress(to)) return tell('Who to?', 'That email doesn’t look right.');
  const { subject, html: body, text } = mail;
  const sent = {
    purpose: 'personal' as const,
    to: [to],
    subject,
    html: body,
    text,
    contactId: view.result?.contactId ?? '',
    contactEmail: to,
  };
  if (!(await send(view, 'sent', () => ask(sendEmail, sent), to))) return;
  drawn(view, { mail: undefined });
  tell('Sent', `The form is on its way to ${to}.`, 'success');
}

export async function _zvsApText(): Promise<void> {
  const view = mine();
  const { form, contactName = '', contactId = '' } = view?.result ?? {};
  if (!view || view.busy || !form) return;
  const about =
    view.kind === 'seller'
      ? 'a few quick questions about your home, so I can price it and plan the sale: '
      : 'a few quick questions about what you’re looking for, so I can send you the right homes: ';
  const text = `Hi ${firstNameOf(contactName) || 'there'}, ${about}${form.url}`;
  await send(view, 'texted', () => ask(sendText, { contactId, text }), 'text');
}

// How it is drawn.

const typed = (label: string, key: string, held: string | undefined, type = 'text', hint?: string): Html =>
  field({ label, type, value: held, hint, input: call('_zvsAp', key, value, false) });

function whoStep({ q, hits, pick, p, kind }: PersonView): Html {
  const kit = on._zvsWizKit;
  if (pick)
    return row({
      title: pick.name,
      detail: pick.sub || pick.email || '',
      actions: button({ label: 'Someone else', small: true, press: call('_zvsApPick', '') }),
    });
  const found = hits?.map(({ id, name, sub }) => row({ title: name, detail: sub, press: call('_zvsApPick', id) }));
  return html`${field({ label: 'On file already?', type: 'search', value: q, input: call('_zvsApFind', value), more: { id: 'zvsApQ', placeholder: 'Type a name' } })}
    ${found && (found.length > 0 ? found : empty({ text: 'Nobody by that name. Add them below.' }))}
    ${kit.lbl(`Or a new ${kind}`)}${typed('First name', 'p.firstName', p.firstName)}${typed('Last name', 'p.lastName', p.lastName)}
    ${typed('Email', 'p.email', p.email, 'email')}${typed('Phone', 'p.phone', p.phone, 'tel')}`;
}

function buyerStep({ o }: PersonView): Html {
  const choices = ['', 'Yes', 'Not yet'].map((one) => ({ value: one, label: one || 'Not known' }));
  return html`${typed('Towns or neighborhoods', 'o.areas', o['areas'], 'text', 'With commas between them')}
    ${typed('Most they want to spend', 'o.priceMax', o['priceMax'], 'text', 'Like 450k')}${typed('Bedrooms, at least', 'o.bedsMin', o['bedsMin'])}
    ${typed('Bathrooms, at least', 'o.bathsMin', o['bathsMin'])}${typed('Kind of home', 'o.propertyTypes', o['propertyTypes'])}
    ${typed('It must have', 'o.mustHaves', o['mustHaves'])}${typed('What rules a home out', 'o.dealBreakers', o['dealBreakers'])}
    ${select({ label: 'Pre-approved', value: o['preApproved'], choices, change: call('_zvsAp', 'o.preApproved', value) })}
    ${typed('When they want to move', 'o.timeline', o['timeline'])}${textArea({ label: 'Notes', rows: 2, value: o['notes'], input: call('_zvsAp', 'o.notes', value, false) })}`;
}

function sellerStep({ o, home, listing }: PersonView): Html {
  const kit = on._zvsWizKit;
  const tiles = [
    { k: 'ask', t: 'Ask them', sub: 'They tell about it in a short form' },
    { k: 'known', t: 'I know the home', sub: 'Its address and what it is like' },
    { k: 'none', t: 'Not yet', sub: 'Only the person, for now' },
  ];
  const own = html`${typed('Street address', 'o.address', o['address'])}${typed('Town', 'o.city', o['city'])}${typed('State', 'o.state', o['state'])}${typed('Zip', 'o.zip', o['zip'])}
    ${typed('Kind of home', 'o.propertyType', o['propertyType'])}${typed('Bedrooms', 'o.beds', o['beds'])}${typed('Bathrooms', 'o.baths', o['baths'])}${typed('Square feet', 'o.sqft', o['sqft'])}
    ${option('Make a listing of it', 'It starts as “Coming soon”', listing, call('_zvsAp', 'listing', checked))}`;
  return html`${kit.lbl('Is there a home?')}${kit.tiles(stage(), tiles, home, '_zvsApHome')}${home === 'known' && own}`;
}
export function _zvsApHome(home: string): void {
  _zvsAp('home', home);
}

function happens({ kind, pick, p, o, form, home, listing }: PersonView): string[] {
  const name = pick?.name || [p.firstName, p.lastName].filter(Boolean).join(' ').trim();
  const wishes = Object.values(o).filter((text) => text.trim()).length;
  const own =
    kind === 'buyer'
      ? `${name} gets a search${wishes ? ' with what you typed' : ''}. Every home on the market is judged against it from now on.`
      : '';
  return [
    pick ? `${name} is on file already, and becomes a ${kind} too.` : `${name} becomes a new contact.`,
    own,
    kind === 'seller' && home === 'known'
      ? `${o['address']} goes on file as theirs${listing ? ', with a listing that starts as “Coming soon”' : ''}.`
      : '',
    form ? 'A short form is made for them, at a link of its own. What they answer fills their record.' : 'No form is made.',
    form ? 'Nothing is sent yet. You choose that next.' : 'Nothing is sent.',
  ].filter(Boolean);
}

function mailCard({ mail, busy }: PersonView): Html | '' {
  if (!mail) return '';
  if (mail.loading) return html`<p class="hint" role="status">Writing the email…</p>`;
  if (!('to' in mail)) return html`<p class="soon">${mail.error || 'The email could not be written.'}</p>`;
  return html`<div class="zvm-queued">${field({ label: 'To', type: 'email', value: mail.to, input: call('_zvsApTo', value) })}<p><b>${mail.subject}</b></p><p class="zva-mail">${mail.text}</p>
    ${button({ label: busy ? 'Sending…' : 'Send it', kind: 'primary', press: call('_zvsApMailSend'), disabled: busy })}</div>`;
}

function doneCard(view: PersonView): Html {
  const [kit, at] = [on._zvsWizKit, stage()];
  const { result, kind, sent, texted, mail, busy, pick, p } = view;
  if (!result) return html``;
  const { contactName, contactId, form, formError, phone } = result;
  const typedName = fullName(p);
  const isOther = !pick && comparable(typedName) !== comparable(contactName);
  const parts = [
    { ok: true, text: `${contactName} is a ${kind} on your book.` },
    ...(isOther ? [{ ok: true, text: `They were on file already, and no “${typedName}” was added.` }] : []),
    ...(form ? [{ ok: true, text: html`Their form: <a href="${form.url}" target="_blank" rel="noopener">${form.url}</a>` }] : []),
    ...(formError ? [{ ok: false, text: `The form was not made: ${formError}` }] : []),
    ...(sent ? [{ ok: true, text: 'It went out by email.' }] : []),
    ...(texted ? [{ ok: true, text: 'It went out by text.' }] : []),
  ];
  const buttons = [
    ...(formError ? [kit.btn(at, busy ? 'Trying…' : 'Try again', call('_zvsApForm'), true)] : []),
    ...(form && !sent && !mail ? [kit.btn(at, 'Email them the form', call('_zvsApMail'), true)] : []),
    ...(form && !texted && phone && !busy ? [kit.btn(at, 'Text it', call('_zvsApText'))] : []),
    kit.btn(at, `Open ${contactName}`, call('_zvsRec', 'contact', contactId)),
    backHome(),
  ];
  return html`${kit.done(at, `${contactName} is added`, parts, buttons)}${mailCard(view)}`;
}

on._zvsView<PersonView>('ap', {
  hasBox: () => false,
  draw(view) {
    const [kit, at] = [on._zvsWizKit, stage()];
    const { kind, step, form, home } = view;
    const steps = ['Who', kind === 'buyer' ? 'What they look for' : 'Their home', 'Here’s what happens', 'Done'];
    const head = kit.head(kind === 'buyer' ? 'Add a buyer' : 'Add a seller', '', steps, step, '_zvsApStep');
    if (step === 4) return html`${head}${doneCard(view)}`;
    const wants = option(
      'Make a form for them',
      'A few questions that they answer themselves',
      form,
      call('_zvsAp', 'form', checked),
      kind === 'seller' && home === '',
    );
    const body =
      step === 1
        ? whoStep(view)
        : step === 2
          ? html`${kind === 'buyer' ? buyerStep(view) : sellerStep(view)}${wants}`
          : kit.what(happens(view));
    const press = step === 3 ? call('_zvsApGo') : call('_zvsApStep', step + 1);
    return html`${head}${kit.card(at, html`${kit.h2(at, steps[step - 1]!)}${body}${kit.nav(at, view, step - 1, press, step === 3 ? `Add the ${kind}` : 'Continue', '_zvsApStep')}`)}`;
  },
});
