// Mails everybody who verified an address: a welcome at once, and two more on days of their own. The owner writes the mails.
import { z } from 'zod';
import { reasonOf } from '#core/server/trouble.ts';
import { escaped, fill } from '#team/owner-console/shared/mail-merge.ts';
import { onboardingKey, onboardingMail, wholeEmail } from '#team/owner-console/shared/onboarding-form.ts';
import {
  mailKeys,
  type DripAction,
  type MailKey,
  type OnboardingMail,
  type OnboardingMails,
} from '#team/owner-console/shared/onboarding.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forOwner, keepSetting, readSetting } from './settings.ts';
import { allSignups } from './signups.ts';

const dayMs = 86_400_000;
const lookMs = 10 * 60_000;

export const onboardingTables = `
  CREATE TABLE IF NOT EXISTS transport_onboarding (
    email TEXT PRIMARY KEY, since INTEGER NOT NULL, isPaused INTEGER NOT NULL DEFAULT 0, mailed TEXT NOT NULL DEFAULT '[]');`;

const builtIn: OnboardingMails = {
  welcome1: {
    subject: 'Welcome to zovira',
    heroTitle: 'Good to have you, {{firstName}}',
    intro: 'Your address is verified. What you keep in zovira stays on your own computer unless you share it; here is where to begin.',
    cta: { label: '', url: '' },
    blocks: [
      { title: 'Connect your mailbox', desc: 'Your mail appears beside the companies and people that it is about.', url: '' },
      { title: 'Bring your records', desc: 'Import a spreadsheet, or connect the CRM that you use today.', url: '' },
    ],
  },
  familiar2: {
    subject: 'Two things worth trying in zovira',
    heroTitle: 'Getting familiar',
    intro: 'A few days in, these save the most time.',
    cta: { label: '', url: '' },
    blocks: [
      {
        title: 'Say what you want done',
        desc: 'Press “Switch to Start” on the dashboard, then type a name, a day or a change into its box.',
        url: '',
      },
      { title: 'Share an account', desc: 'A colleague sees its people and notes, and keeps them in step.', url: '' },
    ],
    delayDays: 3,
  },
  working3: {
    subject: 'Let zovira do the chasing',
    heroTitle: 'Now let it work for you',
    intro: 'Sequences write to people on the days that you set, and agents propose the next step for your yes.',
    cta: { label: '', url: '' },
    blocks: [{ title: 'Reply to this email', desc: 'We read every answer, and like to hear what is missing.', url: '' }],
    delayDays: 7,
  },
};

/** Where a button or a title leads; the owner may have typed it without `https://`. */
function link(typed: string): string {
  const address = wholeAddress(typed);
  return /^https?:\/\//i.test(address) ? address : '';
}

/** The mail as a document that mail programs show; whatever was typed stands in it as text. */
function htmlOf({ heroTitle, intro, cta, blocks }: OnboardingMail, name: string): string {
  // Without a name the greeting ends before it.
  const words = (text: string): string => escaped(fill(text, { name }).replace(/,?\s*\{\{.*?\}\}/g, '')).replace(/\n/g, '<br>');
  const rows = blocks.map(({ title, desc, url }) => {
    const head = link(url) ? `<a href="${escaped(link(url))}">${words(title)}</a>` : words(title);
    return `<p style="margin:0 0 16px"><b>${head}</b><br>${words(desc)}</p>`;
  });
  const button =
    cta.label && link(cta.url)
      ? `<p><a href="${escaped(link(cta.url))}" style="display:inline-block;padding:10px 18px;border-radius:6px;background:#4c3db2;color:#fff;text-decoration:none">${words(cta.label)}</a></p>`
      : '';
  return `<!doctype html><meta charset="utf-8"><body style="margin:0;padding:24px;font:16px/1.5 system-ui,sans-serif;color:#1d1747"><div style="max-width:560px;margin:auto"><h1 style="font-size:24px">${words(heroTitle)}</h1><p>${words(intro)}</p>${button}${rows.join('')}</div></body>`;
}

const mailsOf = (cloud: Cloud): OnboardingMails => ({ ...builtIn, ...readSetting<Partial<OnboardingMails>>(cloud, 'onboardingMails') });
const noticeAddress = (cloud: Cloud): string => readSetting<string>(cloud, 'onboardingNotice') ?? cloud.setting('OWNER_EMAIL') ?? '';

async function send(cloud: Cloud, to: string, mail: OnboardingMail, name: string): Promise<void> {
  const html = htmlOf(mail, name);
  const { heroTitle, intro, cta, blocks } = mail;
  const button = cta.label && link(cta.url) ? [`${cta.label}: ${link(cta.url)}`] : [];
  const text = [heroTitle, intro, ...button, ...blocks.map(({ title, desc, url }) => [title, desc, link(url)].filter(Boolean).join('\n'))];
  const plain = (words: string): string => fill(words, { name }).replace(/,?\s*\{\{.*?\}\}/g, '');
  // Its sender is the cloud's, where nobody reads.
  const replyTo = noticeAddress(cloud) || undefined;
  await cloud.sendMail({ to, replyTo, subject: plain(mail.subject), html, text: plain(text.join('\n\n')) });
}

interface Drip {
  email: string;
  since: number;
  isPaused: number;
  mailed: string;
}

/**
 * Sends what is due. A mail is noted before it leaves, so that nobody gets it twice; one that failed is taken back. After
 * a late one, as when they were paused, the next keeps its distance.
 */
export async function sendDue(cloud: Cloud, only?: string): Promise<void> {
  const mails = mailsOf(cloud);
  const drips = cloud.db.prepare<[], Drip>('SELECT * FROM transport_onboarding WHERE isPaused = 0 AND json_array_length(mailed) < 3').all();
  const names = new Map(drips.length ? allSignups(cloud).map(({ email, name }) => [email, name]) : []);
  const note = cloud.db.prepare('UPDATE transport_onboarding SET mailed = ?, since = max(since, ?) WHERE email = ?');
  const read = cloud.db.prepare<[string], Drip>('SELECT * FROM transport_onboarding WHERE email = ?');
  for (const { email } of drips) {
    if (only && email !== only) continue;
    // The mails before it took their time: they may have been paused or begun anew since.
    const { since, mailed, isPaused } = read.get(email) ?? { since: 0, mailed: '[]', isPaused: 1 };
    if (isPaused) continue;
    const had = JSON.parse(mailed) as MailKey[];
    const due = mailKeys.find((key) => !had.includes(key));
    const delayMs = ((due && mails[due].delayDays) ?? 0) * dayMs;
    if (!due || cloud.now() < since + delayMs) continue;
    note.run(JSON.stringify([...had, due]), cloud.now() - delayMs, email);
    try {
      await send(cloud, email, mails[due], names.get(email) ?? '');
    } catch (error) {
      note.run(mailed, since, email);
      cloud.log(`[onboarding] ${due} could not be sent: ${reasonOf(error)}`);
    }
  }
}

/** Begins for an address that was verified for the first time, and tells the owner. */
export async function welcome(cloud: Cloud, email: string): Promise<void> {
  const isNew = cloud.db.prepare('INSERT OR IGNORE INTO transport_onboarding (email, since) VALUES (?, ?)').run(email, cloud.now()).changes;
  if (!isNew) return;
  await sendDue(cloud, email);
  const to = noticeAddress(cloud);
  if (!to) return;
  const notice = { to, replyTo: email, subject: `${email} signed up for zovira`, text: `${email} has verified their address.` };
  await cloud.sendMail(notice).catch((error: unknown) => cloud.log(`[onboarding] no notice of a sign-up: ${reasonOf(error)}`));
}

function drip({ key, action }: { key: string; action: DripAction }, cloud: Cloud): object {
  if (!cloud.db.prepare('SELECT 1 FROM transport_signups WHERE email = ?').get(key))
    throw new Refusal(404, 'This sign-up is not in the list any more.');
  cloud.db.prepare('INSERT OR IGNORE INTO transport_onboarding (email, since, isPaused) VALUES (?, ?, 1)').run(key, cloud.now());
  if (action === 'restart')
    cloud.db.prepare("UPDATE transport_onboarding SET since = ?, isPaused = 0, mailed = '[]' WHERE email = ?").run(cloud.now(), key);
  else cloud.db.prepare('UPDATE transport_onboarding SET isPaused = ? WHERE email = ?').run(Number(action === 'pause'), key);
  return { ok: true };
}

export const onboarding: Endpoint[] = [
  forOwner('onboardList', {}, (_, cloud) => {
    const drips = new Map(
      cloud.db
        .prepare<[], Drip>('SELECT * FROM transport_onboarding')
        .all()
        .map((one) => [one.email, one]),
    );
    const signups = allSignups(cloud).map((one) => {
      const own = drips.get(one.email);
      return { ...one, isPaused: Boolean(own?.isPaused), mailed: JSON.parse(own?.mailed ?? '[]') };
    });
    return { ok: true, signups, notifyEmail: noticeAddress(cloud), emails: mailsOf(cloud), defaults: builtIn };
  }),
  forOwner('onboardMails', { emails: z.record(onboardingKey, onboardingMail) }, (sent, cloud) => {
    keepSetting(cloud, 'onboardingMails', sent.emails);
    return { ok: true, emails: mailsOf(cloud) };
  }),
  forOwner('onboardNotice', { noticeEmail: z.union([z.literal(''), wholeEmail]) }, (sent, cloud) => {
    keepSetting(cloud, 'onboardingNotice', sent.noticeEmail);
    return { ok: true };
  }),
  forOwner('onboardPreview', { tpl: onboardingMail, sampleName: z.string().max(100) }, ({ tpl, sampleName }) => ({
    ok: true,
    html: htmlOf(tpl, sampleName),
  })),
  forOwner('onboardSend', { to: wholeEmail, tpl: onboardingMail, sampleName: z.string().max(100) }, async (sent, cloud) => {
    try {
      await send(cloud, sent.to, sent.tpl, sent.sampleName);
      return { ok: true };
    } catch (error) {
      throw new Refusal(502, reasonOf(error));
    }
  }),
  // Somebody who wants no more mail is not always a sign-up.
  forOwner('onboardLeave', { address: z.string().transform(plainAddress), hasLeft: z.boolean() }, ({ address, hasLeft }, { db }) => {
    db.prepare('UPDATE transport_onboarding SET isPaused = ? WHERE email = ?').run(Number(hasLeft), address);
    return { ok: true };
  }),
  forOwner('onboardDrip', { key: z.string(), action: z.enum(['pause', 'resume', 'restart']) }, drip),
];

export function startOnboarding(cloud: Cloud): void {
  cloud.every('onboarding mails', lookMs, () => sendDue(cloud));
}
