/** The first mail to a Work Zone's reader. It names one sender, and says what the page is for in the reader's terms. */
import { phrase } from '#core/shared/phrase.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { serviceLine } from '#zones/mails/shared/markup.ts';

export interface Invite {
  senderName?: string | undefined;
  readerName?: string | undefined;
  lens?: string | undefined;
  accounts?: readonly (string | undefined)[];
  url: string;
  hasPassword?: boolean | undefined;
}

export const TILES: readonly (readonly [title: string, line: string])[] = [
  ['Account plan', 'Where each deal stands and what is next'],
  ['Focus this week', 'Meetings ahead and what needs doing'],
  ['Calls and notes', 'A summary of each, as they happen'],
  ['What changed', 'Since you last looked'],
];

const firstName = (name = ''): string => firstNameOf(name.slice(0, 120));
const senderOf = ({ senderName = '' }: Invite): string => senderName.slice(0, 90).trim() || 'Your teammate';

export function aboutFor(invite: Invite): { what: string; why: string } {
  const who = firstName(invite.senderName) || 'the sender';
  return invite.lens === 'manager'
    ? { what: `the deals ${who} is working, account by account`, why: 'so you can see where each one stands without asking' }
    : { what: `the accounts you and ${who} are working together`, why: 'so you are both on the same page' };
}

export function accountsLine(names: readonly (string | undefined)[] = []): string {
  const shown = names.map((name = '') => name.slice(0, 80).trim()).filter(Boolean);
  return shown.slice(0, 3).join(', ') + (shown.length > 3 ? ` and ${shown.length - 3} more` : '');
}

export function subject(invite: Invite): string {
  const about = invite.lens === 'manager' ? 'their accounts, kept current' : 'the accounts you are working together';
  return `${senderOf(invite)} set up a Work Zone for you — ${about}`;
}

/** The same sentences, for the text and for the page. */
export function lines(invite: Invite): Record<'opening' | 'about' | 'accounts' | 'current' | 'password' | 'reply', string> {
  const [sender, first, reader] = [senderOf(invite), firstName(invite.senderName), firstName(invite.readerName)];
  const { what, why } = aboutFor(invite);
  return {
    opening: `${sender} set up a Work Zone for you.`,
    about: `${reader ? `${reader}, this` : 'This'} is one page for ${what}, ${why}: the account plan, what to focus on, meetings and call summaries, and what changed.`,
    accounts: phrase('On it now: ', accountsLine(invite.accounts)),
    current: `It is kept current from ${first ? `${first}’s` : 'their'} records as things move. Nothing to fill in.`,
    password: invite.hasPassword ? `${first || 'They'} will send the password separately.` : '',
    reply: `Something missing or wrong? Reply to this email and it reaches ${sender}.`,
  };
}

export function text(invite: Invite): string {
  const { opening, about, accounts, current, password, reply } = lines(invite);
  return [
    opening,
    '',
    about,
    ...(accounts ? ['', accounts] : []),
    '',
    current,
    '',
    `Open your Work Zone (this link is yours): ${invite.url.slice(0, 900)}`,
    ...(password ? [password] : []),
    '',
    reply,
    '',
    '--',
    serviceLine,
    '',
  ].join('\n');
}
