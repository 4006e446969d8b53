import type { Note } from '#book/notes/shared/note.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { SavedPrompt } from './prompt-library.ts';

/** What a prompt may name of the record that it is run on. */
export interface PromptFacts {
  company?: string;
  contact?: string;
  url?: string;
  industry?: string;
}
const anyContact = 'the primary external contact at the company';

/** What a saved prompt may ask of a record. */
export function factsOf(type: string, record: object): Required<PromptFacts> {
  const isPerson = type === 'contact' || type === 'lead';
  return {
    // A deal with a partner names them alone.
    company: firstText(
      record,
      ...(isPerson ? ['company', 'companyName', 'partnerName'] : ['companyName', 'company', 'partnerName', 'name']),
    ),
    contact: isPerson ? displayName(type, record) : firstText(record, 'contactName'),
    url: firstText(record, 'companyUrl', 'url', 'website'),
    industry: firstText(record, 'companyIndustry', 'industry'),
  };
}

/** Fills what a saved prompt asks of the record. */
export function _aiaResolvePrompt(prompt: string, { company = '', contact, url = '', industry = '' }: PromptFacts): string {
  const filled = {
    '{{company}}': company,
    '{{contact}}': contact || anyContact,
    '{{url}}': url,
    '{{industry}}': industry,
    '{{notes}}': '',
  };
  return Object.entries(filled).reduce((text, [token, value]) => text.replaceAll(token, () => value), prompt);
}

const plain = (name: string): string => name.trim().toLowerCase();
const ofKind: { readonly [kind: string]: string } = { ai_chat: '__chat__', ai_doc_summary: '__doc__', ai_note: '__note__' };

/** Under which analysis a run is listed: its prompt, or its kind where it names none. */
export function _aiaRunKey({ promptName, kind = '' }: Pick<Note, 'promptName' | 'kind'>, library: readonly SavedPrompt[] = []): string {
  if (!promptName) return (Object.hasOwn(ofKind, kind) && ofKind[kind]) || '__summary__';
  const name = plain(promptName);
  if (name === 'next action') return 'next best action';
  // A run for one meeting is named by its prompt, then the meeting.
  const at = name.indexOf(' — ');
  const prompt = at > 0 ? name.slice(0, at) : '';
  return prompt && library.some((saved) => plain(saved.name) === prompt) ? prompt : name;
}

/** One analysis: what is run, and the key of its runs. */
export interface Entry {
  key: string;
  label: string;
  /** A text with places for the record's facts; `instr` is sent as it stands and comes first. */
  prompt?: string;
  instr?: string;
  webSearch: boolean;
  /** Else it only shows what was run elsewhere. */
  runnable: boolean;
}

const builtIn: readonly Entry[] = [
  {
    key: 'summary',
    label: 'Summary',
    instr:
      'Sum up where things stand, for the seller who looks after this record: who they are, what they want, what is open, what is at risk. At most 150 words, no headings.',
    webSearch: false,
    runnable: true,
  },
  {
    key: 'next best action',
    label: 'Next best action',
    instr:
      'Name the one thing the seller should do next and why, with the person to do it with. Then the sentence to open with. At most 80 words.',
    webSearch: false,
    runnable: true,
  },
];

/** What runs without a prompt's name are called. */
const kinds: { readonly [key: string]: string } = {
  __summary__: 'Earlier summaries',
  __chat__: 'From the chat',
  __doc__: 'Documents',
  __note__: 'AI notes',
};

function fromLibrary(library: readonly SavedPrompt[], type: string): Entry[] {
  const offered = library.filter(
    ({ name, prompt, showOnContact }) => name?.trim() && prompt && (type !== 'contact' || showOnContact !== false),
  );
  return offered.map(({ name, prompt, webSearch = false }) => ({
    key: name.trim().toLowerCase(),
    label: name.trim(),
    prompt,
    webSearch,
    runnable: true,
  }));
}

/** The analyses of a record: those that can be run, then what else was run; a saved prompt takes the place of a built-in one of its name. */
export function entriesFor(type: string, library: readonly SavedPrompt[], runsByKey: { readonly [key: string]: readonly Note[] }): Entry[] {
  const saved = fromLibrary(library, type);
  const runnable = [...builtIn.filter(({ key }) => !saved.some((one) => one.key === key)), ...saved];
  const known = new Set(runnable.map(({ key }) => key));
  const others = Object.entries(runsByKey).filter(([key]) => !known.has(key));
  return [
    ...runnable,
    ...others.map(([key, runs]) => ({ key, label: kinds[key] ?? runs[0]?.promptName ?? key, webSearch: false, runnable: false })),
  ];
}

/** The runs of each analysis, in the order given. */
export function groupRuns(runs: readonly Note[], library: readonly SavedPrompt[]): { [key: string]: Note[] } {
  return Object.fromEntries(Map.groupBy(runs, (run) => _aiaRunKey(run, library)));
}
