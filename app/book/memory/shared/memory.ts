import { route, type Route } from '#core/shared/route.ts';

/** What memory holds, with what people call one of each. Every kind but `org` is read from the table of its name. */
export const memoryKinds = {
  /** The copies of what was sent that a mailbox keeps stand among these. */
  email: 'mail',
  email_send: 'sent mail',
  note: 'note',
  transcript: 'call',
  clip: 'web clip',
  document: 'document',
  opportunity: 'deal',
  contact: 'contact',
  company: 'company',
  activity: 'activity',
  product: 'product',
  competitor: 'competitor',
  corp_journal: 'team',
  org: 'your organization',
} as const;
export type MemoryKind = keyof typeof memoryKinds;

export function kindLabel(kind: string): string {
  return Object.hasOwn(memoryKinds, kind) ? memoryKinds[kind as MemoryKind] : kind;
}

/** Stands for the user's own organization where an account's id would. */
export const ownOrg = '__org';

/** Where a passage comes from. */
export interface Tags {
  kind: string;
  refId: string;
  title: string;
  date: string;
  companyId: string;
  company: string;
}
export interface Hit extends Tags {
  text: string;
  /** From 0 to 1; higher is closer. */
  score: number;
}

export interface Built {
  embedded: number;
  skipped: number;
  removed: number;
  model: string;
  /** It began anew, for another model. */
  rebuilt: boolean;
}
export interface MemoryJob {
  running: boolean;
  auto: boolean;
  phase: '' | 'starting' | 'wipe' | 'scan' | 'embed' | 'done' | 'error';
  embedded: number;
  total: number;
  skipped: number;
  removed: number;
  error: string;
  /** In milliseconds. */
  startedAt: number;
  result?: Built;
}
export interface MemoryStatus {
  ok: true;
  job: MemoryJob;
  /** The passages by their kind. */
  counts: { [kind: string]: number };
  model: string;
  /** How embedding runs, in a sentence. */
  why: string;
  lastIndexAt: string;
  autoIndex: boolean;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** False turns the hourly build off. */
    memAutoIndex: boolean;
    memLastIndexAt: string;
    /** The embedding models, in the place of the usual ones. */
    memLocalModel: string;
    memCloudModel: string;
  }
}

export type Started =
  | { ok: true; alreadyRunning?: undefined }
  | ({ ok: true; alreadyRunning: true } & Pick<MemoryJob, 'phase' | 'embedded' | 'total' | 'startedAt'>);
/** Starts a build in the background; `full` embeds also what has not changed. */
export const buildMemory: Route<{ kinds?: string[]; full?: boolean }, Started> = route('POST', '/api/memory/index');
export const memoryStatus: Route<object, MemoryStatus> = route('GET', '/api/memory/status');

export interface Question {
  q: string;
  k?: number;
  /** The side of the wall between work and life. */
  mode?: string;
}
/** Closest first. `note` tells why there are none. */
export const memorySearch: Route<Question, { ok: true; hits: Hit[]; note?: string }> = route('POST', '/api/memory/search');
/** "[n]" in the answer cites the n-th of `cited`. */
export const memoryAsk: Route<Question, { ok: true; answer: string; cited: Hit[]; note: string }> = route('POST', '/api/memory/ask');
