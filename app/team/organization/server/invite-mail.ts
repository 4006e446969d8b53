// The mail that brings somebody the team invite made for them.
import { xmlText as e } from '#core/shared/xml-text.ts';
import type { Refused } from '#core/shared/route.ts';
import { muted, type Letter } from '#zones/mails/shared/markup.ts';
import type { downloads } from '../shared/downloads.ts';

const address = /^[^\s@<>,;"]+@[^\s@<>,;"]+\.[^\s@<>,;"]+$/;

/** The address in lower case; empty for what is none. */
export function okEmail(text: unknown): string {
  const email = String(text ?? '')
    .trim()
    .toLowerCase();
  return email.length <= 200 && address.test(email) ? email : '';
}

export interface Asked {
  orgId: string;
  hasKey: boolean;
  email: string;
  invite: string;
  /** The invite that this install's organization and key give for the same code. */
  expected: string;
}

/** Only invites of this install's own organization, with the key that it holds, are ever sent. */
export function maySend({ orgId, hasKey, email, invite, expected }: Asked): { ok: true } | (Refused & { status: number }) {
  if (!orgId || !hasKey)
    return { ok: false, status: 409, error: 'This computer does not hold your organization’s team key, so it has no invite to send.' };
  if (!okEmail(email)) return { ok: false, status: 400, error: 'Enter the person’s email address.' };
  const given = invite.trim();
  if (!given.startsWith('zvteam1:') || !expected || given !== expected)
    return { ok: false, status: 400, error: 'That is not an invite made by this organization.' };
  return { ok: true };
}

export interface Invitation {
  invite: string;
  email: string;
  /** Who it is for. */
  name: string;
  /** Who sends it. */
  from: string;
  orgName: string;
  it: boolean;
}

const cut = (text: string, longest = 300): string => text.replace(/\s+/g, ' ').trim().slice(0, longest);

export function inviteLetter(given: Invitation, { DL_MAC, DL_WIN }: ReturnType<typeof downloads>): Letter {
  const [name, from, org] = [cut(given.name, 90), cut(given.from, 90) || 'Your administrator', cut(given.orgName, 120) || 'your team'];
  const [email, invite] = [cut(given.email), cut(given.invite, 400)];
  const role = given.it ? ' as an IT administrator' : '';
  const hello = name ? `Hello ${name},` : 'Hello,';
  const intro = `${from} invites you to ${org} on zovira${role}.`;
  const steps = [
    'Download the app and install it.',
    `Open it and make your account with this address: ${email}`,
    'When it asks whether your company sent you a code, paste the invite below and press Join.',
  ];
  const once = `The invite works once, for ${email} only, on your own verified computer.`;
  const link = (label: string, url: string): string => `<a href="${e(url)}">${e(label)}</a>`;
  const box = 'margin:16px 0;padding:12px 14px;border:1px solid #e4e7ec;font:13px/1.5 monospace;word-break:break-all';
  const [first, ...others] = steps.map((step) => e(step));
  return {
    subject: `${from} invites you to ${org} on zovira`,
    text: [
      hello,
      '',
      intro,
      '',
      ...steps.map((step, at) => `${at + 1}. ${step}`),
      '',
      `Mac: ${DL_MAC}`,
      `Windows: ${DL_WIN}`,
      '',
      invite,
      '',
      once,
    ].join('\n'),
    html: `<div style="max-width:600px;margin:0 auto;padding:24px;font:15px/1.5 -apple-system,Segoe UI,Helvetica,Arial,sans-serif;color:#101828">
<p>${e(hello)}</p><p>${e(intro)}</p>
<ol><li>${first} ${link('For Mac', DL_MAC)} · ${link('For Windows', DL_WIN)}</li>${others.map((step) => `<li>${step}</li>`).join('')}</ol>
<div style="${box}">${e(invite)}</div><p style="${muted}">${e(once)}</p></div>`,
  };
}
