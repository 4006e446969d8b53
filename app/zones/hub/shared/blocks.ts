import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import type { PublishedComponent } from './component.ts';
import type { QuoteGroup } from './quote-fields.ts';

export type BlockKind =
  | 'overview'
  | 'section'
  | 'notes'
  | 'tasks'
  | 'pricing'
  | 'links'
  | 'docs'
  | 'video'
  | 'qa'
  | 'updates'
  | 'schedule'
  | 'cases'
  | 'form'
  | 'emails'
  | 'component'
  | 'calllog'
  | 'about'
  | 'embed'
  | 'contacts'
  | `bz_${string}`;

/** One row of a block; which fields it has follows from the block's kind. */
export interface BlockRow {
  id?: string;
  label?: string;
  url?: string;
  /** A web address or a data address. */
  image?: string;
  blurb?: string;
  note?: string;
  /** Of a step: `YYYY-MM-DD`, or empty. */
  due?: string;
  done?: boolean;
  doneAt?: string;
  /** What a reader had said of a step when the builder showed it: a `done` that is the same was not changed by the seller. */
  saidDone?: boolean;
  /** It came from this account's own files or quotes, and so is for no other customer. */
  ofAccount?: boolean;
  item?: string;
  price?: string;
  /** Of a document: its pages as pictures. */
  pages?: string[];
  headline?: string;
  cta?: string;
  /** Of `qa`. */
  q?: string;
  a?: string;
  [field: string]: unknown;
}

/** A row of `bz_inspections`. */
export interface InspectionRow extends BlockRow {
  /** `listing:` and the id of a home that the page shows; empty for another home. */
  home?: string;
  homeLabel?: string;
  /** The home is not on the page. */
  other?: boolean;
  when?: string;
  who?: string;
  result?: string;
  items?: {
    section?: string;
    /** `major`, `review` or `note`. */
    severity?: string;
    ratingLabel?: string;
    repairs?: boolean;
    monitor?: boolean;
    text?: string;
  }[];
  /** The filed inspection, and how many pages of its report are in the store. */
  inspId?: string;
  pagesOnFile?: number;
}

export interface CallLogRow {
  id?: string;
  title?: string;
  at?: string;
  summary?: string;
  ai?: boolean;
  /** The recording, and its password. */
  url?: string;
  pw?: string;
  /** On a Work Zone: a transcript exists, and on a partner's page its text. */
  has?: boolean;
  transcript?: string;
}

export interface PublishedThread {
  subject: string;
  msgs: { dir: 'in' | 'out'; from: string; at: string; body: string }[];
}

/** One section of a zone. A card is the same section in the shape that the page's fixed places read. */
export interface Block {
  id?: string;
  kind: BlockKind | (string & {});
  title?: string;
  /** Stays in the builder and its draft, and is never published. */
  hidden?: boolean;
  /** Blocks that name the same tab share it. */
  tab?: string;
  col?: 'side' | '';
  /** The readers who see it, by their `Viewer.id`; everyone when empty. It is sent to nobody else. */
  audIds?: string[];
  /** The same, as older payloads carry it. */
  aud?: string[];
  showFrom?: string;
  showUntil?: string;
  rows?: BlockRow[];
  /** In the zones' markdown. */
  body?: string;
  note?: string;
  /** Whom a text speaks to. */
  role?: string;

  /** Of `tasks`: the automatic steps that the owner unticked. */
  autoOff?: string[];
  /** Of `tasks`: the ids of the steps that came from the record, so that one that was taken off stays off. Of `bz_inspections`: the keys of those taken off. */
  brought?: string[];
  /** Of a text that was made from the record: which one it is, a hash that no longer fits once somebody wrote in it, and how many blocks it was made as. */
  made?: { as: string; hash: string; of?: number };
  callIds?: string[];
  calls?: CallLogRow[];
  /** Of `emails`: what the owner picked, and what the server makes of it. */
  threadKeys?: string[];
  threads?: PublishedThread[];
  /** Of `component`: what the owner picked; the server puts them into `items`. */
  componentIds?: string[];
  items?: (BlockRow | PublishedComponent)[];
  quoteFields?: string[];
  quoteGroups?: QuoteGroup[];
  /** The label of the document that holds the quote. While one is linked the questions are closed. */
  quoteLabel?: string;
  quoteLocked?: boolean;
  /** Of `form`; `ref` is the owner's own reference for its answers. */
  fields?: (string | { label?: string })[];
  groups?: QuoteGroup[];
  submitLabel?: string;
  /** It is answered in sentences, not in a word or two. */
  prose?: boolean;
  once?: boolean;
  ref?: string;
  /** Of `schedule`. */
  slots?: string[];
  calUrl?: string;
  /** Of a card: its text, and a line about a transcript. */
  text?: string;
  meta?: string;
  /** Of `about`; with `embed` the party's site shows inside the card. */
  name?: string;
  tagline?: string;
  blurb?: string;
  site?: string;
  location?: string;
  logo?: string;
  embed?: boolean;
  embedHeight?: number;
  examples?: BlockRow[];
  /** Of a Work Zone's section: its account, since two accounts can share the name in `tab`. */
  cid?: string;
  /** Of a Work Zone's section: files that the service holds by their hash, and hands to the page's readers. */
  docs?: { name: string; h: string; at?: string }[];
  /** Of `embed`: a whole document, which wins over `url`, and the address that it came from. */
  html?: string;
  url?: string;
  base?: string;
  /** Of a card: the block that it was made from. */
  raw?: Block;
  /** Of a Work Zone's section: who wrote it (`ai` for the AI summaries), and its days; `t` names a prompt. */
  team?: string;
  log?: {
    day?: string;
    items?: { k?: string; t?: string; x?: string; ai?: 1; n?: number; [field: string]: unknown }[];
    [field: string]: unknown;
  }[];
  [field: string]: unknown;
}

/** Whether those whom a block is for see it on a day. */
function isShownOn({ hidden, showFrom = '', showUntil = '' }: Block, day: string): boolean {
  return !hidden && showFrom.slice(0, 10) <= day && (!showUntil || day <= showUntil.slice(0, 10));
}
export const isShownToday = (block: Block): boolean => isShownOn(block, _zvTodayLocal());

/** The blocks as somebody sees them for whom it is another day than here: what is not for that day is hidden. */
export const blocksOn = (blocks: readonly Block[], day: string): Block[] =>
  blocks.map((block) => ({ ...block, hidden: !isShownOn(block, day), showFrom: '', showUntil: '' }));

/** Whether a block was written for named readers, and so is never reused for others. */
export function hasAudience({ audIds, aud }: Block): boolean {
  return Boolean(audIds?.length || aud?.length);
}

/** Whether a reader is shown a block today; `ids` are all that an audience may call them. */
export function isShownTo(block: Block, ...ids: (string | undefined)[]): boolean {
  const { audIds, aud = [] } = block;
  return isShownToday(block) && (!hasAudience(block) || (audIds?.length ? audIds : aud).some((id) => ids.includes(id)));
}

/**
 * The blocks as one reader may know them, also those of another day. One for others stays as an empty place, for the page reads
 * what it is made of from them all.
 */
export function blocksFor(blocks: readonly Block[], ...ids: (string | undefined)[]): Block[] {
  const isTheirs = ({ kind, audIds, aud }: Block): boolean => isShownTo({ kind, audIds, aud }, ...ids);
  return blocks.map((block) => (isTheirs(block) ? block : { kind: block.kind, hidden: true }));
}

/** What a block is, whom it is for, and what it only points at; all else is what it says. */
const besides = new Set(
  'id cid kind title tab col role party audIds aud showFrom showUntil autoOff brought made oppId threadKeys componentIds callIds'.split(
    ' ',
  ),
);
function says(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== '';
  // A row that was only just added has an id, and says nothing yet.
  return Object.entries(Object(value) as object).some(([field, one]) => field !== 'id' && says(one));
}
/** The seller left the block as it came. The sections of a home buyer's page are filled from elsewhere. */
export function isUnwritten(block: Block): boolean {
  // Of a call without notes, its day is all that was filled in.
  const isBeside = (field: string): boolean => besides.has(field) || (block.kind === 'notes' && field === 'note');
  return !block.kind.startsWith('bz_') && !Object.entries(block).some(([field, value]) => !isBeside(field) && says(value));
}

/** The rows of a kind of section that a reader is shown; nothing where the page has no such section. */
export function rowsShownTo(blocks: readonly Block[] = [], kind: string, ...ids: (string | undefined)[]): BlockRow[] | undefined {
  const own = blocks.filter((block) => block.kind === kind);
  return own.length ? own.filter((block) => isShownTo(block, ...ids)).flatMap(({ rows = [] }) => rows) : undefined;
}
