// What of a zone its reader is shown.
import { isShownTo, rowsShownTo, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { zone } from './state.ts';

/** The sections for this reader. A payload without blocks has the same content in fields of its own. */
export function blocksOf({ blocks, overview, sections = [], cards = [], docs = [] }: ZonePayload): Block[] {
  const older: Block[] = [
    ...(overview ? [{ kind: 'overview', body: overview }] : []),
    ...sections.map((section) => ({ ...section, kind: 'section' })),
    ...cards,
    ...(docs.length ? [{ kind: 'docs', rows: docs }] : []),
  ];
  return (blocks?.length ? blocks : older).filter((block) => isShownTo(block, zone.VIEWER?.id, zone.REF));
}

/** The rows of a kind of section, for a place of its own on the page. */
export function rowsShown({ blocks }: ZonePayload, kind: string): BlockRow[] | undefined {
  return rowsShownTo(blocks, kind, zone.VIEWER?.id, zone.REF);
}
