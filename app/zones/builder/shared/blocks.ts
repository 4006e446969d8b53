// From the builder's list of blocks to what is published, and back.
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { hasAudience, isUnwritten, type Block, type BlockRow } from '#zones/hub/shared/blocks.ts';
import type { AgendaEntry, ZonePayload, ZoneSections } from '#zones/hub/shared/payload.ts';
import { formTitleForReaders } from '#zones/hub/shared/tabs.ts';

export function _rbId(): string {
  return `b${Math.random().toString(36).slice(2, 12)}`;
}

export function _rbTaskId(): string {
  return `t${_rbId()}`;
}

/** What is published of `list` for these readers, without rows that were only begun. A block whose readers have all left is for nobody, not for everyone. */
export function projection(list: readonly Block[], readerIds: readonly string[]): ZoneSections {
  const blocks = list.flatMap((block) => {
    const audIds = (block.audIds ?? []).filter((id) => readerIds.includes(id));
    const { id, kind, autoOff = [] } = block;
    const rows = block.rows?.filter((row) => !isUnwritten({ kind: '', rows: [row] }));
    if (!block.hidden && (!hasAudience(block) || audIds.length))
      return { ...block, ...(kind === 'form' && { title: formTitleForReaders(block.title) }), audIds, ...(rows && { rows }) };
    // The past calls show without their block, too: those that were unticked in it stay off the page.
    return autoOff.length ? { id, kind, autoOff, rows: [], audIds: [] } : [];
  });
  // The fixed places of the page show to every reader.
  const ofKind = (wanted: string): Block[] => blocks.filter((block) => block.kind === wanted && !hasAudience(block));
  const rowsOf = (kind: string): BlockRow[] => ofKind(kind).flatMap(({ rows = [] }) => rows);
  const texts = ofKind('section');
  return {
    blocks,
    overview: ofKind('overview')[0]?.body ?? '',
    tasks: rowsOf('tasks').filter(({ label }) => label?.trim()),
    sections: texts.filter(({ role }) => !role).map(({ title, body }) => ({ title, body })),
    cards: texts.filter(({ role }) => role),
    docs: [...rowsOf('links'), ...rowsOf('docs')].flatMap(({ label, url }) => (url?.startsWith('http') ? { label, url } : [])),
    updates: rowsOf('updates').flatMap(({ label = '' }) => {
      const [, at, text = label] = /^(\d{4}-\d\d-\d\d) · (.*)/s.exec(label) ?? [];
      return text ? { at, text } : [];
    }),
    qa: rowsOf('qa').flatMap(({ q, a }) => (q?.trim() ? { q, a } : [])),
    showContacts: ofKind('contacts').length > 0,
  };
}

/** The agenda as a seller types it; a topic alone needs no bars. */
export function agendaText({ agenda = [] }: ZonePayload): string {
  const written = ({ time, label, who }: AgendaEntry): string => (time || who ? [time, label, ...(who ? [who] : [])].join(' | ') : label);
  return agenda.map(written).join('\n');
}

/** The blocks of a published zone, also of one that holds its content in the older fields alone. */
export function _roomBlocksFromLegacy(content: ZoneSections): Block[] {
  const { blocks = [], overview = '', sections = [], cards = [], tasks = [], docs = [], updates = [], qa = [], showContacts } = content;
  const withRows = (kind: string, rows: BlockRow[]): Block[] => (rows.length ? [{ kind, rows }] : []);
  const older: Block[] = [
    { kind: 'overview', body: overview },
    ...sections.map((section) => ({ ...section, kind: 'section' })),
    ...cards.map((card) => card.raw ?? card),
    ...withRows(
      'tasks',
      tasks.map((step) => ({ ...step })),
    ),
    ...withRows('links', docs),
    ...withRows(
      'updates',
      updates.map(({ at, text }) => ({ label: [at && localDayOf(at), text].filter(Boolean).join(' · ') })),
    ),
    // An answer to a reader's question stays with that question.
    ...withRows(
      'qa',
      qa.flatMap(({ q, a, at }) => (at ? [] : { q, a })),
    ),
    ...(showContacts === false ? [] : [{ kind: 'contacts' }]),
  ];
  return structuredClone(blocks.length ? blocks : older).map(({ aud, ...block }) => ({
    ...block,
    id: block.id || _rbId(),
    audIds: block.audIds?.length ? block.audIds : (aud ?? []),
  }));
}

/**
 * The usual blocks of a new zone, with those that its record brings in the place of their kind, and the rest after them.
 * What a template brings has no ids yet, and a block without one can't be hidden, moved or removed.
 */
export function startWith(usual: Block[], given: readonly Block[]): Block[] {
  const brought = given.map((block) => ({ ...block, id: block.id || _rbId() }));
  const replaced = usual.map((block) => brought.find(({ kind }) => kind === block.kind) ?? block);
  return [...replaced, ...brought.filter((block) => !replaced.includes(block))];
}

/** Takes an entry out and puts it in at `to`; false, and nothing changes, unless both are different places of the list. */
export function moveWithin(list: unknown[], from: number, to: number): boolean {
  if (from === to || !(from in list) || !(to in list)) return false;
  list.splice(to, 0, ...list.splice(from, 1));
  return true;
}
