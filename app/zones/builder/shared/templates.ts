// Layouts that the seller uses again.
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { hasAudience, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { ZoneSections } from '#zones/hub/shared/payload.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { _rbId, _rbTaskId } from './blocks.ts';

/** A card of a template from before zones were made of blocks; its lists are texts, one entry a line. */
export interface OldCard extends Pick<Block, 'kind' | 'title' | 'role' | 'text' | 'note' | 'calUrl'> {
  variant?: string;
  rowsText?: string;
  itemsText?: string;
  slotsText?: string;
  fieldsText?: string;
}
export interface TemplateContent {
  /** When there are any, they are the whole layout. */
  blocks?: Block[];
  goalLabel?: string;
  overview?: string;
  tasks?: string[];
  sections?: NonNullable<ZoneSections['sections']>;
  cards?: OldCard[];
}
export interface ZoneTemplate extends BaseRecord {
  name: string;
  content: TemplateContent;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    zone_template: ZoneTemplate;
  }
}

export const listTemplates: Route<object, { ok: true; templates: ZoneTemplate[] }> = route('GET', '/api/room/templates');
/** Takes the place of one with the same name. */
export const saveTemplate: Route<{ name: string; content: TemplateContent }, { ok: true; id: string }> = route(
  'POST',
  '/api/room/template-save',
);
export const deleteTemplate: Route<{ id: string }, { ok: true }> = route('POST', '/api/room/template-delete');

const lines = (text = ''): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
const parts = (line: string): string[] => line.split('|').map((part) => part.trim());

/** An old card with its lists read. */
export function cardOfTexts({ rowsText, itemsText, slotsText, fieldsText, ...card }: OldCard): Block {
  const rows = lines(rowsText).flatMap((line): BlockRow[] => {
    const [item = '', price = '', ...note] = parts(line);
    return item ? [{ item, price, note: note.join(' | ') }] : [];
  });
  const links = lines(itemsText).flatMap((line): BlockRow[] => {
    const [label = '', url = '', ...blurb] = parts(line);
    return label ? [{ label, url, blurb: blurb.join(' | ') }] : [];
  });
  return {
    ...card,
    ...(card.text !== undefined && { body: card.text }),
    ...(rowsText !== undefined && { rows }),
    ...(itemsText !== undefined && { rows: links }),
    ...(slotsText !== undefined && { rows: lines(slotsText).map((label) => ({ label })) }),
    ...(fieldsText !== undefined && { body: lines(fieldsText).join('\n') }),
  };
}

/** A template's blocks for another zone: new ones, which everybody sees, with their steps still to do. */
export function freshBlocks(blocks: readonly Block[]): Block[] {
  return structuredClone(blocks as Block[]).map((block) => ({
    ...block,
    id: _rbId(),
    audIds: [],
    ...(block.kind === 'tasks' && {
      rows: (block.rows ?? []).map(({ label = '' }) => ({ id: _rbTaskId(), label, due: '', done: false })),
    }),
  }));
}

/** What a block holds of the account that it was made for, beside its rows. */
const ofAccount = {
  emails: { threadKeys: [], threads: undefined },
  component: { componentIds: [], items: undefined },
  calllog: { callIds: undefined, calls: [] },
  notes: { title: kindLabels['notes'], callIds: undefined, note: '', body: '' },
  updates: { rows: [] },
  schedule: { rows: [] },
  pricing: { quoteDocId: '', quoteLabel: '', quoteAt: '', quoteLocked: false, oppId: undefined, oppName: undefined },
  tasks: { autoOff: [], brought: [] },
};

/**
 * A layout for other customers: without the calls, mail, files, quotes and data of this one, and without what was written for
 * named readers or for its own days.
 */
export function reusable(blocks: readonly Block[]): Block[] {
  const quotes = new Set(blocks.flatMap(({ quoteLabel }) => quoteLabel || []));
  const isOfAccount = ({ kind }: Block, row: BlockRow): boolean =>
    Boolean(row.ofAccount || row['made'] || (kind === 'docs' && quotes.has(row.label ?? '')) || (kind === 'qa' && row['at']));
  return structuredClone(blocks.filter((block) => !hasAudience(block)))
    .filter(({ kind, party }) => kind !== 'about' || !party || party === 'mine')
    .map(({ showFrom: _from, showUntil: _until, ...block }) => ({
      ...block,
      ...(block.rows && { rows: block.made ? [] : block.rows.filter((row) => !isOfAccount(block, row)) }),
      ...(block.made && { body: '' }),
      ...(Object.hasOwn(ofAccount, block.kind) && ofAccount[block.kind as keyof typeof ofAccount]),
    }));
}

/** A template's blocks for the zone that shows `held`. What a page tells of its own record has the place that the template gives it. */
export function laidOver(held: readonly Block[], template: readonly Block[]): Block[] {
  const blocks = freshBlocks(template).flatMap((block) => (block.made ? held.filter(({ made }) => made?.as === block.made?.as) : block));
  return [...new Set(blocks)];
}
