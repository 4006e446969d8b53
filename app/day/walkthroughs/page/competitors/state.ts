import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { CandidateDeal, KnowledgeKey, Researched } from '#insight/competitors/shared/competitor.ts';
import type { Overview, Sources, WebStatus } from '#insight/competitors/shared/setup.ts';
import type { FlowState } from '../flow.ts';

export interface Which {
  type: TableName;
  id: string;
}
export interface PageToRead {
  url: string;
  why: string;
  state: '' | 'reading' | 'done' | 'failed';
  note: string;
}
export interface UploadedFile {
  name: string;
  state: 'uploading' | 'done' | 'failed';
  note: string;
}

/** What was gathered for one competitor; the next one begins afresh. */
export interface Gathered {
  src?: Sources | undefined;
  pages: PageToRead[];
  deals?: { candidates: CandidateDeal[]; alreadyLinked: number; note: string } | undefined;
  /** The ticked deals, and the ticked files of the user's own. */
  pick: Set<string>;
  files: Set<string>;
  uploaded: UploadedFile[];
  research?: Researched | undefined;
  /** A build has answered, if only to say why it can't be. */
  isAsked: boolean;
  /** As it is stored. */
  rec?: AnyRecord | undefined;
  edits: { [field: string]: string };
  /** What was done, in order, for the last card. */
  done: string[];
  dealsLinked: number;
}
export const nothingYet = (): Gathered => ({
  src: undefined,
  pages: [],
  deals: undefined,
  pick: new Set(),
  files: new Set(),
  uploaded: [],
  research: undefined,
  isAsked: false,
  rec: undefined,
  edits: {},
  done: [],
  dealsLinked: 0,
});

export interface CompetitorState extends FlowState, Gathered {
  list: Overview['competitors'];
  suggest: Overview['suggest'];
  webInfo: WebStatus;
  comp?: (Which & { name: string }) | undefined;
  /** The build also reads the live web, and rewrites what holds something. */
  web: boolean;
  overwrite: boolean;
}

export const LABEL: Readonly<Record<KnowledgeKey, string>> = {
  website: 'Website',
  hqLocation: 'Headquarters',
  ownership: 'Owned by',
  category: 'Category',
  positioning: 'Positioning',
  pricing: 'Pricing',
  priceRange: 'Price range',
  strengths: 'Strengths',
  weaknesses: 'Gaps',
  objections: 'Objections you’ll hear',
  objectionHandling: 'How to answer them',
  trapQuestions: 'Questions that expose them',
  whyWeWin: 'Why you win',
  whyWeLose: 'Why you lose',
};
export const GROUPS: readonly (readonly [title: string, fields: readonly KnowledgeKey[]])[] = [
  ['Who they are', ['website', 'hqLocation', 'ownership', 'category']],
  ['What they offer', ['positioning', 'pricing', 'priceRange']],
  ['In a deal', ['strengths', 'weaknesses', 'objections', 'objectionHandling', 'trapQuestions']],
  ['Won and lost', ['whyWeWin', 'whyWeLose']],
];
export const oneLine: ReadonlySet<string> = new Set<KnowledgeKey>(['website', 'hqLocation', 'ownership', 'category', 'priceRange']);
export const labelsOf = (fields: readonly string[]): string => fields.map((field) => LABEL[field as KnowledgeKey] ?? field).join(', ');
