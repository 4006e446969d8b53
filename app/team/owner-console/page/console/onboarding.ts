import { drawInto, rewriteInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, chip, empty, field, row, textArea } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { mailKeys, onboardingMails, type DripAction, type MailKey, type OnboardingMail, type Verified } from '../../shared/onboarding.ts';
import {
  ownerOnboard,
  previewOnboarding,
  removeInstall,
  saveOnboarding,
  setDrip,
  setNotifyEmail,
  tryOnboarding,
  type Onboarding,
} from '../../shared/owner-routes.ts';
import { ownerAsk } from './owner-ask.ts';

const mount = 'ownerOnboardMount';
const sampleName = 'Alex';
const usualDelay = 3;
export const _OB_LABELS: typeof onboardingMails = onboardingMails;
export const _obState: { secret: string; data: Onboarding | null; tab: 'signups' | MailKey } = { secret: '', data: null, tab: 'signups' };

/** What was written and not saved, by mail: it waits there while another is looked at, and is sent with none of them. */
const drafts = new Map<MailKey, OnboardingMail>();

function keepDraft(): void {
  const { data, tab } = _obState;
  if (!data || tab === 'signups' || !document.getElementById('obSubject')) return;
  const mail = _obCollect(tab);
  if (JSON.stringify(mail) === JSON.stringify(data.emails[tab])) drafts.delete(tab);
  else drafts.set(tab, mail);
}

export async function _renderOwnerOnboard(secret: string): Promise<void> {
  _obState.secret = secret;
  const answer = await ownerAsk(ownerOnboard, {}, secret);
  if (answer.ok) {
    keepDraft();
    _obState.data = answer;
    // It may tell of an attempt that failed.
    say('obNotifyMsg', '');
    return _obPaint();
  }
  const error = answer.error || 'Failed to load onboarding data.';
  if (document.getElementById('obBody')) return say('obNotifyMsg', error, 'late');
  const hint = 'The onboarding ops live in the transport function — deploy functions first if this is a fresh build.';
  drawInto(mount, html`<p class="late">${error}</p>${!/proxy/i.test(error) && html`<p class="hint">${hint}</p>`}`);
}

export function _obPaint(): void {
  const { data, tab } = _obState;
  if (!data) return;
  const { leadsCreated, signupSyncError, notifyEmail, signups } = data;
  const news = leadsCreated > 0 && html` — <b class="ok">${counted(leadsCreated, 'new lead')}</b> just created`;
  const tabs = [['signups', `Signups (${signups.length})`] as const, ...mailKeys.map((key) => [key, _OB_LABELS[key]] as const)];
  // Each by itself: an address that is being typed stays when the news above it changes.
  if (!document.getElementById('obBody'))
    drawInto(mount, html`<div id="obHead"></div><div id="obNotice"></div><div id="obTabs"></div><div id="obBody"></div>`);
  rewriteInto(
    'obHead',
    html`<p>Every verified signup gets the welcome email immediately, then two follow-ups on their own schedule — sent from the cloud, whether or not this app is running. Each signup also lands as a <b>Lead</b> in your CRM (source: zovira signup)${news}.</p>
      ${signupSyncError && html`<p class="soon">Signup pull: ${signupSyncError}</p>`}`,
  );
  rewriteInto(
    'obNotice',
    html`<div class="row own-acts" data-enter>
      ${field({ label: 'Signup notices go to', type: 'email', value: notifyEmail, more: { id: 'obNotifyEmail' } })}${button({ label: 'Save', small: true, press: call('_obSaveNotify') })}
      <span id="obNotifyMsg" class="says" role="status"></span>
    </div>`,
  );
  rewriteInto(
    'obTabs',
    html`<div class="row own-acts">${tabs.map(([key, label]) => chip({ label, on: key === tab, press: call('_obTab', key) }))}</div>`,
  );
  rewriteInto('obBody', tab === 'signups' ? _obPaintSignups(signups) : _obPaintEditor(tab, drafts.get(tab) ?? data.emails[tab]));
  if (tab !== 'signups') void _obPreview(tab);
}

export function _obTab(key: typeof _obState.tab): void {
  keepDraft();
  _obState.tab = key;
  _obPaint();
}

export function _obPaintSignups(signups: readonly Verified[]): Html {
  const line = ({ key, email, name, company, installIds, verifiedAt, isPaused, mailed = [] }: Verified): Html => {
    const drip: [string, DripAction] = isPaused ? ['Go on', 'resume'] : ['Pause', 'pause'];
    return row({
      title: name || email,
      detail: [
        company,
        name && email,
        counted(installIds.length, 'install'),
        `${mailed.length} of ${mailKeys.length} emails`,
        isPaused && 'paused',
      ]
        .filter(Boolean)
        .join(' · '),
      detailFigure: nearDay(verifiedAt),
      actions: html`${mailed.length < mailKeys.length && button({ label: drip[0], small: true, press: call('_obDrip', key, drip[1]) })}
        ${button({ label: 'Start again', small: true, press: call('_obDrip', key, 'restart') })}${button({ label: 'Remove', small: true, press: call('_obRemove', key) })}`,
    });
  };
  return html`<span id="obSignupMsg" class="says" role="status"></span>${signups.length ? html`<div class="own-long">${lateRows(signups, line, 20)}</div>` : empty({ text: 'Nobody has verified an address yet.' })}`;
}

const blockRow = ({ title, desc, url }: OnboardingMail['blocks'][number]): Html => html`<div class="obBlockRow own-fields">
  ${field({ label: 'Title', value: title, over: true, more: { class: 'obBlkTitle' } })}${field({ label: 'Link', value: url, over: true, more: { class: 'obBlkUrl', placeholder: 'https://' } })}
  ${field({ label: 'Text', value: desc, over: true, full: true, more: { class: 'obBlkDesc' } })}
</div>`;

export function _obPaintEditor(which: MailKey, mail: OnboardingMail): Html {
  const { subject, heroTitle, intro, cta, blocks, delayDays } = mail;
  return html`<div class="own-mail">
    <div class="own-fields">
      ${field({ label: 'Subject', value: subject, over: true, more: { id: 'obSubject' } })}
      ${which !== 'welcome1' && field({ label: 'Days after the welcome', type: 'number', value: delayDays, over: true, more: { id: 'obDelay', min: 0 } })}
      ${field({ label: 'Headline', value: heroTitle, over: true, more: { id: 'obHero' } })}${textArea({ label: 'First words', value: intro, rows: 3, over: true, more: { id: 'obIntro' } })}
      ${field({ label: 'Button', value: cta.label, over: true, more: { id: 'obCtaLabel' } })}${field({ label: 'It leads to', value: cta.url, over: true, more: { id: 'obCtaUrl', placeholder: 'https://' } })}
      <div id="obBlocks">${[...blocks, { title: '', desc: '', url: '' }].map(blockRow)}</div>
      <div class="row own-acts">
        ${button({ label: 'Preview', small: true, press: call('_obPreview', which) })}${button({ label: 'Save', small: true, press: call('_obSaveTpl', which) })}
        ${button({ label: 'Send me a test', small: true, press: call('_obSendTest', which) })}${button({ label: 'Built-in text', small: true, press: call('_obResetTpl', which) })}
      </div>
      <span id="obTplMsg" class="says" role="status"></span>
    </div>
    <iframe id="obPreviewFrame" title="Preview of the email" sandbox></iframe>
  </div>`;
}

export function _obCollect(which: MailKey): OnboardingMail {
  const blocks = [...document.querySelectorAll('#obBlocks .obBlockRow')].map((line) => {
    const read = (name: string): string => line.querySelector<HTMLInputElement>(`.${name}`)?.value.trim() ?? '';
    return { title: read('obBlkTitle'), desc: read('obBlkDesc'), url: read('obBlkUrl') };
  });
  return {
    subject: typed('obSubject'),
    heroTitle: typed('obHero'),
    intro: typed('obIntro'),
    cta: { label: typed('obCtaLabel'), url: typed('obCtaUrl') },
    blocks: blocks.filter(({ title, desc }) => title || desc),
    ...(which !== 'welcome1' && { delayDays: Number(typed('obDelay')) || 0 }),
  };
}

export async function _obPreview(which: MailKey): Promise<void> {
  const frame = document.querySelector<HTMLIFrameElement>('#obPreviewFrame');
  if (!frame) return;
  const sent = { which, tpl: withDelay(_obCollect(which)), sampleName };
  const answer = await ownerAsk(previewOnboarding, sent, _obState.secret);
  if (answer.ok && answer.html) frame.srcdoc = answer.html;
}

/** A day before the welcome can't be meant. */
const withDelay = (mail: OnboardingMail): OnboardingMail => ((mail.delayDays ?? 0) < 0 ? { ...mail, delayDays: usualDelay } : mail);

export async function _obSaveTpl(which: MailKey): Promise<void> {
  const { data, secret } = _obState;
  if (!data) return;
  const emails = { ...data.emails, [which]: withDelay(_obCollect(which)) };
  say('obTplMsg', 'Saving…');
  const answer = await ownerAsk(saveOnboarding, { emails }, secret);
  if (!answer.ok) return say('obTplMsg', answer.error || 'Failed.', 'late');
  data.emails = answer.emails ?? emails;
  // An empty or negative number of days was read as another.
  if (_obState.tab === which) setValue('obDelay', emails[which].delayDays ?? '');
  say('obTplMsg', 'Saved — future sends use this.', 'ok');
  await _obPreview(which);
}

export function _obResetTpl(which: MailKey): void {
  const { data } = _obState;
  const builtIn = data?.defaults[which];
  if (!data || !builtIn) return;
  data.emails = { ...data.emails, [which]: structuredClone(builtIn) };
  drafts.delete(which);
  wasTouched(document.getElementById('obBody'));
  _obPaint();
  say('obTplMsg', 'Default restored — Save to keep it.');
}

export async function _obSendTest(which: MailKey): Promise<void> {
  const to = typed('obNotifyEmail') || _obState.data?.notifyEmail;
  if (!to) return say('obTplMsg', 'Set the notice email above first.', 'late');
  say('obTplMsg', `Sending test to ${to}…`);
  const answer = await ownerAsk(tryOnboarding, { which, to, tpl: withDelay(_obCollect(which)), test: true, sampleName }, _obState.secret);
  if (answer.ok) say('obTplMsg', `Test sent to ${to}.`, 'ok');
  else say('obTplMsg', answer.error || 'Failed.', 'late');
}

export async function _obSaveNotify(): Promise<void> {
  const email = typed('obNotifyEmail');
  const answer = await ownerAsk(setNotifyEmail, { email }, _obState.secret);
  if (!answer.ok) return say('obNotifyMsg', answer.error || 'Failed.', 'late');
  if (_obState.data) _obState.data.notifyEmail = email;
  setValue('obNotifyEmail', email);
  say('obNotifyMsg', 'Saved.', 'ok');
}

export async function _obDrip(key: string, action: DripAction): Promise<void> {
  say('obSignupMsg', 'Working…');
  const answer = await ownerAsk(setDrip, { key, action }, _obState.secret);
  if (!answer.ok) return say('obSignupMsg', answer.error || 'Failed.', 'late');
  await _renderOwnerOnboard(_obState.secret);
  // Where the row says the same as before, nothing was drawn.
  say('obSignupMsg', '');
}

/** Takes one install off the list everywhere; what went wrong, if anything. */
async function removeOne(installId: string, emailKey: string): Promise<string> {
  const answer = await ownerAsk(removeInstall, { installId, emailKey }, _obState.secret);
  if (!answer.ok) return answer.error || 'not removed';
  const { cloud } = answer.removed;
  if (cloud?.ok) return '';
  return `removed here, but the cloud did not answer${cloud?.error ? `: ${cloud.error}` : ' (is the transport function deployed?)'}`;
}

export async function _obRemove(key: string): Promise<void> {
  const signup = _obState.data?.signups.find((one) => String(one.key) === String(key));
  if (!signup) return;
  const installs = signup.installIds?.length ? signup.installIds : [signup.installId].filter(Boolean);
  if (!installs.length) return say('obSignupMsg', 'This row names no install to remove.', 'late');
  const what = `${counted(installs.length, 'install')} removed everywhere: this list, customers and usage here, and in the cloud what the install sent. The address can then be verified on another computer, and the app on that computer keeps its own data.`;
  if (!(await on.showConfirm(`Remove ${signup.email || 'this signup'}?`, [what], 'Remove'))) return;
  say('obSignupMsg', 'Removing…');
  const failures: string[] = [];
  for (const installId of installs) {
    const failed = await removeOne(installId, signup.key);
    if (failed) failures.push(failed);
  }
  if (failures[0]) say('obSignupMsg', failures[0], 'late');
  else await _renderOwnerOnboard(_obState.secret);
}
