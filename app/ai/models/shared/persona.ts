import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { _knowledgeLibraryExtra } from './knowledge.ts';
import type { SavedPrompt } from './prompt-library.ts';

/** Who the user is and what they sell, to stand before what a model is asked to write or to judge; empty when they told nothing. */
export function personaContext({ aiPersona = {} }: Config): string {
  const { role, roleCustom, industry, companyName, targetCustomer, valueProp, contacts, customInstructions } = aiPersona;
  const told = {
    Role: role || roleCustom,
    Industry: industry,
    Company: companyName,
    'Sells to': targetCustomer,
    'Value proposition': valueProp,
    'Deals with': contacts,
    'Their instructions': customInstructions,
  };
  const lines = Object.entries(told).flatMap(([name, text]) => (text?.trim() ? `${name}: ${text.trim()}` : []));
  return lines.length ? ['=== ABOUT THE USER ===', ...lines].join('\n') : '';
}

/** The user's reference texts stand last, for a request that is too long is cut from there. */
export function withPersona(config: Config, system: string): string {
  return ([personaContext(config), system].filter(Boolean).join('\n\n') + _knowledgeLibraryExtra(config)).trim();
}

export function personaPreviewOf(config: Config): string {
  return withPersona(config, '');
}
export const personaPreview: Route<object, { ok: true; context: string }> = route('GET', '/api/ai/persona-preview');

/** A ready-made prompt that the user can add to their library. */
export interface Skill extends SavedPrompt {
  key: string;
  /** The heading that it stands under. */
  cat: string;
  desc: string;
}

export const AI_SKILL_CATALOG: readonly Skill[] = [
  {
    key: 'account-brief',
    cat: 'Research',
    name: 'Account brief',
    desc: 'What the company does, how it earns, and what changed lately',
    webSearch: true,
    prompt:
      'Write a one-page brief on {{company}} ({{url}}): what it does, who its customers are, how it earns its money, and what changed in the last twelve months. Name your sources, and say what you could not find.',
  },
  {
    key: 'why-now',
    cat: 'Research',
    name: 'Why now',
    desc: 'Recent events that give a reason to get in touch',
    webSearch: true,
    prompt:
      'Find events of the last six months at {{company}} that give me a reason to get in touch: funding, hires, launches, moves, regulation. For each give its date, its source, and one sentence on why it matters to what I sell.',
  },
  {
    key: 'buying-group',
    cat: 'Deals',
    name: 'Buying group',
    desc: 'Who decides, who pays, and whom you have not reached',
    prompt:
      'From what is on file about {{company}}, say who decides, who pays, who will use what I sell, and who may be against it. Then name the roles that I have not reached yet.',
  },
  {
    key: 'deal-risks',
    cat: 'Deals',
    name: 'Deal risks',
    desc: 'What could lose the deal, and the next step against each',
    prompt:
      'List the three things most likely to lose the open deal with {{company}}. Give the evidence on file for each, and one step that I can take this week against it.',
  },
  {
    key: 'discovery',
    cat: 'Meetings',
    name: 'Discovery questions',
    desc: 'Eight questions that the notes do not answer yet',
    prompt:
      'Write eight open questions for my next talk with {{contact}} at {{company}} ({{industry}}). Ask nothing that the notes and mails on file answer already.',
  },
  {
    key: 'objections',
    cat: 'Meetings',
    name: 'Likely objections',
    desc: 'What they will say against it, with an honest answer',
    prompt:
      'Which objections is {{company}} most likely to raise? Give each in their words, and a short, honest answer that rests on my value proposition.',
  },
  {
    key: 'first-mail',
    cat: 'Writing',
    name: 'First email',
    desc: 'Under a hundred words, with one question',
    prompt:
      'Write a first email to {{contact}} at {{company}}: under a hundred words, one specific observation about their business, one question, no flattery.',
  },
  {
    key: 'revive',
    cat: 'Writing',
    name: 'Revive a quiet deal',
    desc: 'A short note that picks up where it stopped',
    prompt:
      'Write a short email to {{contact}} that picks up the last thing we discussed, offers something new, and makes it easy to say no.',
  },
];

/** Tries one provider with a short question, and no other when it fails. A masked key stands for that provider's stored one. */
export const aiTest: Route<{ provider?: string; apiKey?: string; model?: string }, { ok: true; preview: string }> = route(
  'POST',
  '/api/ai-test',
);
