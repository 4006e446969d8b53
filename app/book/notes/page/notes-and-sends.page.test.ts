import { expect, test } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const served = serve({ '/api/entity/note': { ok: true, id: 'n1', record: { id: 'n1' } } });
const tags: { [box: string]: object[] } = {};
expose({
  _isMirror: () => false,
  _mentionAttach: () => {},
  _mentionGet: (key: string) => (tags[key] ??= []),
  _mentionClear: (key: string) => void delete tags[key],
  _autoExtractContactsFromNote: async () => true,
});
const { addContactNote } = await import('./notes-and-sends.ts');

/** Opens the card of a contact, as if the user had gone to their page. */
function open(id: string): HTMLTextAreaElement {
  const context = { mode: 'entity', type: 'contact', id, record: { id }, timeline: [] } as unknown as CardContext;
  Object.assign(window, { _entityDetailState: context });
  const section = SECTION_REGISTRY['notes_timeline']!;
  document.body.innerHTML = String(section.renderEntity?.(context));
  section.afterRender?.(context, document.body);
  return document.querySelector('#contactNoteInput')!;
}

function type(box: HTMLTextAreaElement, text: string): void {
  box.value = text;
  box.dispatchEvent(new Event('input'));
}

test('a note that is begun waits on its record until it is saved', async () => {
  openFrame();
  type(open('ann'), 'Wants three loggers');
  expect(open('bo').value).toBe('');
  expect(open('ann').value).toBe('Wants three loggers');
  await addContactNote(document.createElement('button'));
  expect(served.asked.map(({ body }) => body)).toMatchObject([{ record: { entityId: 'ann', text: 'Wants three loggers' } }]);
  expect(open('ann').value).toBe('');
});

test('notes without the mails that could not be read are no whole list', async () => {
  const section = SECTION_REGISTRY['notes_timeline']!;
  const context = { mode: 'entity', type: 'contact', id: 'ann', record: { id: 'ann' } } as unknown as CardContext;
  const shown = async (): Promise<string> => String(section.renderEntity?.({ ...context, ...(await section.loadEntity?.(context)) }));
  served.answers['/api/record-notes'] = { ok: true, notes: [{ id: 'n1', text: 'Wants three loggers' }] };
  expect(await shown()).toContain('could not be read');
  served.answers['/api/email-sends-for-contact'] = { ok: true, sends: [], sequenceNames: {} };
  expect(await shown()).toContain('Wants three loggers');
});
