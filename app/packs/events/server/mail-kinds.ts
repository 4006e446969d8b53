/** The mails that an event makes for itself, and the words they begin with. */
import type { Followup } from '#mail/templates/shared/template.ts';
import type { MailKind } from './mail-body.ts';

const hi = 'Hi {{FirstName}},\n\n';
/** Whoever looks for a way out in a reminder would otherwise find that of the mails alone, and keep the seat. */
const cannotCome = '\n\nCan’t make it after all? Just reply to this email.';

export const kinds: Readonly<Record<string, MailKind>> = {
  invite: {
    tail: 'Invite',
    subject: (name) => `You’re invited: ${name}`,
    words: (name) => `${hi}I would love to have you at ${name}. Please let me know on the page below whether you can come.`,
    button: 'Save my seat',
    tells: true,
    walkIn: { words: (name) => `${hi}I would love to have you at ${name}. Come by any time while it is open.`, button: 'See its page' },
  },
  inviteAgain: {
    tail: 'Invite (second note)',
    subject: (name) => `Will you join us? ${name}`,
    words: (name) => `${hi}A short note in case my invitation to ${name} went under. I would still love to have you there.`,
    button: 'Save my seat',
    walkIn: {
      words: (name) => `${hi}A short note in case my invitation to ${name} went under. Come by any time while it is open.`,
      button: 'See its page',
    },
  },
  waitlist: {
    tail: 'Invite (waitlist)',
    subject: (name) => `${name}: join the waiting list`,
    words: (name) =>
      `${hi}${name} is full at the moment, and I would still love to have you there. Put your name on the waiting list, and you hear from us as soon as a seat is free.`,
    button: 'Join the waiting list',
    tells: true,
  },
  confirmation: {
    tail: 'Confirmation',
    subject: (name) => `You’re registered — ${name}`,
    words: () => `${hi}You have a seat. We look forward to seeing you.`,
    button: 'See the event page',
    calendar: true,
  },
  week: {
    tail: 'Reminder (1 week)',
    subject: (name) => `One week to go: ${name}`,
    words: (name) => `${hi}${name} is a week away. The attached invitation puts it on your calendar.${cannotCome}`,
    button: 'See the event page',
  },
  before: {
    tail: 'Reminder (day before)',
    subject: (name) => `Tomorrow: ${name}`,
    words: () => `${hi}We look forward to seeing you tomorrow.${cannotCome}\n\nHere is all you need:`,
    button: 'See the event page',
  },
  day: {
    tail: 'Day of',
    subject: (name) => `Today: ${name}`,
    words: () => `${hi}Today is the day. See you soon:`,
    button: 'See the event page',
  },
  thanks: {
    tail: 'Thank you',
    subject: (name) => `Thank you for coming to ${name}`,
    words: (name) => `${hi}It was good to have you at ${name}. If a question stayed open, just reply to this email.`,
    isOver: true,
    walkIn: {
      subject: (name) => `Thank you for coming by: ${name}`,
      words: () => `${hi}It was good to meet you. If a question stayed open, just reply to this email.`,
    },
  },
  later: {
    tail: 'Follow-up',
    subject: (name) => `After ${name}`,
    words: (name) => `${hi}I hope ${name} gave you something to take along. Shall we talk about what it could mean for you?`,
    isOver: true,
    walkIn: {
      subject: (name) => `After your visit: ${name}`,
      words: () =>
        `${hi}Thank you again for coming by. Is there anything that you would like to know or to see once more? Just reply to this email.`,
    },
  },
  missed: {
    tail: 'We missed you',
    subject: (name) => `Sorry we missed you at ${name}`,
    words: (name) =>
      `${hi}It is a pity that you could not make it to ${name}. I am glad to tell you what you missed: just reply to this email.`,
    isOver: true,
  },
};

/** An event's name as those of its templates begin: with a dash of its own it would end too soon. */
export const inTemplate = (name: string): string => name.replaceAll(' — ', ' – ');

/** What a template's name says behind the event's, by which its kind is known. */
const tailOf = ({ name = '' }: Pick<Followup, 'name'>): string => (name.includes(' — ') ? name.slice(name.indexOf(' — ') + 3) : '');

export const isOfKind = (mail: Pick<Followup, 'name'>, kind: MailKind | undefined): boolean => tailOf(mail) === kind?.tail;
