// The design that is being worked on, one at a time.
import type { EventRecord } from '../../shared/event.ts';
import type { FormField, PageBlock } from '../../shared/page-design.ts';

/** As it is typed: the label may still be empty, and the choices one text. */
export interface DraftField {
  key?: string;
  label: string;
  type: FormField['type'];
  required: boolean;
  options?: string[] | string;
}

export interface Design {
  id: string;
  type: string;
  rec: EventRecord;
  blocks: PageBlock[];
  form: { fields: DraftField[] };
  /** Both as they are stored, as far as this design knows. */
  stored: Pick<EventRecord, 'pageBlocks' | 'pageForm'>;
  /** The blocks whose editors are open. */
  open: { [blockId: string]: true };
  dirty: boolean;
}

export const D: Design = { id: '', type: '', rec: { id: '' }, blocks: [], form: { fields: [] }, stored: {}, open: {}, dirty: false };
