import type { Config } from '#core/shared/config.ts';
import type { MessageTemplate, MessageTemplates } from './config.ts';

export const MESSAGE_TEMPLATE_DEFAULTS: { readonly [category: string]: readonly MessageTemplate[] } = {
  invite: [
    {
      label: 'A teammate',
      subject: '',
      body: 'I have shared {{account}} with you, so that we both see its people, its notes and what happens next.',
    },
    {
      label: 'A partner',
      subject: '',
      body: 'Let’s work {{account}} together. Whatever either of us adds to the shared account, the other sees at once.',
    },
    {
      label: 'A handover',
      subject: '',
      body: 'I am handing {{account}} over to you. Accept it with your own copy, and ask me anything in its chat.',
    },
  ],
  marketing: [
    {
      label: 'What is new',
      subject: 'New in zovira',
      body: 'Hi {{firstName}},\n\nthere is something new in zovira that may help at {{company}}.\n\nReply to this email with any question.',
    },
  ],
  support: [
    {
      label: 'Can we help?',
      subject: 'Can we help with zovira?',
      body: 'Hi {{firstName}},\n\nwe saw that something did not start as it should on your computer. Reply to this email and we will look into it with you.',
    },
  ],
};

/** A category's texts, the owner's own before the built-in ones; all of them without a category. */
export function _messageTemplates(config: Pick<Config, 'messageTemplates'>): MessageTemplates;
export function _messageTemplates(config: Pick<Config, 'messageTemplates'>, category: string): MessageTemplate[];
export function _messageTemplates(
  { messageTemplates: own = {} }: Pick<Config, 'messageTemplates'>,
  category?: string,
): MessageTemplate[] | MessageTemplates {
  const listOf = (name: string): MessageTemplate[] => {
    const list = Object.hasOwn(own, name) ? own[name] : undefined;
    if (Array.isArray(list) && list.length) return list;
    return Object.hasOwn(MESSAGE_TEMPLATE_DEFAULTS, name) ? [...(MESSAGE_TEMPLATE_DEFAULTS[name] ?? [])] : [];
  };
  if (category !== undefined) return listOf(category);
  const names = new Set([...Object.keys(MESSAGE_TEMPLATE_DEFAULTS), ...Object.keys(own).filter((name) => Array.isArray(own[name]))]);
  return Object.fromEntries([...names].map((name) => [name, listOf(name)]));
}
