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
  item?: string;
  price?: string;
  /** Of a document: its pages as pictures. */
  pages?: string[];
  headline?: string;
  cta?: string;
  [field: string]: unknown;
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
  /** The readers who see it, by their `Viewer.id`; everyone when empty. Presentation, not privacy. */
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
  /** Of `embed`: a whole document, which wins over `url`, and the address that it came from. */
  html?: string;
  url?: string;
  base?: string;
  /** Of a card: the block that it was made from. */
  raw?: Block;
  /** Of a Work Zone's section: who wrote it (`ai` for the AI summaries), and its days; `t` names a prompt. */
  team?: string;
  log?: { items?: { t?: string; [field: string]: unknown }[]; [field: string]: unknown }[];
  [field: string]: unknown;
}

/** Whether a block was written for named readers, and so is never reused for others. */
export function hasAudience({ audIds, aud }: Block): boolean {
  return Boolean(audIds?.length || aud?.length);
}
