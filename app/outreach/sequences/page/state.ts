import type { Followup } from '#mail/templates/shared/template.ts';
import type { ListedSequence, Sequence, Step } from '../shared/sequence.ts';

interface Shelf {
  sequences: ListedSequence[];
  templates: Followup[];
  /** The user's, for previews. */
  signature: string;
  showsArchived: boolean;
  tab: 'seq' | 'tpl';
  /** The template that the second tab shows, and what is searched for there. */
  picked: string;
  search: string;
}
/** What the page of sequences has read; the editor's pickers draw on it too. */
export const shelf: Shelf = { sequences: [], templates: [], signature: '', showsArchived: false, tab: 'seq', picked: '', search: '' };

interface Draft {
  /** Null for a new sequence. */
  stored: Sequence | null;
  /** A copy: nothing changes in the list until a save. */
  steps: Step[];
  /** The step whose "+ New" is making a template, and the templates that there were before. */
  awaitsTemplate: { step: Step; known: Set<string> } | null;
}
/** What the editor works on. */
export const draft: Draft = { stored: null, steps: [], awaitsTemplate: null };

export const templateOf = (id: string | undefined): Followup | undefined => shelf.templates.find((template) => template.id === id);
export const templateName = (id: string | undefined): string => templateOf(id)?.name || 'Template';
