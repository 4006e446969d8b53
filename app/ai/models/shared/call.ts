import type { Turn } from './assistant.ts';

/** The kinds of work by which the user decides where AI runs, each with what the settings say of it. */
export const AI_TASKS = {
  extract: 'Pulling structured fields out of text (lead details, comp plan). Tiny input, no judgment.',
  classify: 'Scoring or bucketing (ICP fit, lead quality, triage tier). Small structured input. HIGH VOLUME — this is where local pays.',
  summarize: 'Condensing a thread or a note. Medium input, low judgment.',
  draft: 'Writing an email in YOUR voice. A local model is blander. This is your outbound, so it is the one to A/B rather than assume.',
  analyze: 'Deal evaluation, account analysis, POV. Huge input AND high judgment — the one combination with no local workaround.',
  agent: 'The command bar. Tool selection, which is where the 16-point gap lives.',
} as const;
export type TaskClass = keyof typeof AI_TASKS;
export const taskClasses = Object.keys(AI_TASKS) as TaskClass[];

const stems: [RegExp, TaskClass][] = [
  [/extract|parse/, 'extract'],
  [/classif|score|triage/, 'classify'],
  [/summar|digest/, 'summarize'],
  [/analy[sz]|evaluat/, 'analyze'],
  [/^agent/, 'agent'],
];

/** The class of a finer name such as `card_summary`. What names none is a draft: that costs money, but never quietly gets worse. */
export function taskClass(task: string = ''): TaskClass {
  return stems.find(([stem]) => stem.test(task))?.[1] ?? 'draft';
}

export type AnswerKind = 'prose' | 'json' | 'brief';

export interface Picture {
  mime: string;
  base64: string;
}

/** One generation, as a feature asks for it. Provider, key and model come from the settings unless they are given. */
export interface AiCall {
  /** A task class, or a finer name that holds one. */
  task?: TaskClass | (string & {});
  system?: string;
  prompt?: string;
  /** A conversation, in the place of `prompt`. */
  messages?: Turn[];
  /** Shown to the model with the last message. */
  picture?: Picture;
  /** The size of the answer that is expected; the model gets more room than this. */
  maxTokens?: number;
  kind?: AnswerKind;
  /** Routine work, for the cheaper model. */
  tier?: 'light';
  provider?: string;
  apiKey?: string;
  model?: string;
  lightModel?: string;
  /** The answer is read by people outside, so nothing of the app's own stands before it. */
  toOthers?: boolean;
  /** For the audit log: who asks, from where, and about which record. */
  feature?: string;
  chatType?: string;
  entityType?: string;
  entityId?: string;
}

export interface Generated {
  ok: true;
  text: string;
  /** The token counts as the provider reports them. */
  usage?: unknown;
  /** The answer ended because its room was used up. */
  cut?: boolean;
}
export interface NotGenerated {
  ok: false;
  /** One sentence that a screen shows unchanged. */
  error: string;
  /** No AI is set up: the screen can say where to do that. */
  needsSetup?: boolean;
  /** The settings, a key or the account stand in the way of any request: where nobody asked for the answer, a screen says nothing. */
  shutOut?: boolean;
}
export type Generation = Generated | NotGenerated;

const baseRoom: Record<AnswerKind, number> = { prose: 500, json: 2000, brief: 2500 };

/** The most tokens an answer may have: a ceiling, for a short answer costs what it costs. */
export function roomFor(kind: string | undefined, asked: number = 0): number {
  const base = kind === 'json' || kind === 'brief' ? baseRoom[kind] : baseRoom.prose;
  return Math.min(8000, 3 * Math.max(base, Math.floor(asked) || 0));
}
