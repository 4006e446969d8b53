import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import { openFrame } from '#core/page/testing.ts';
import { _newEntityOpen, _newEntitySuggest, closeNewEntityModal, type NewForm, saveNewEntity } from './new-modal.ts';

test('"Create" says that it is at work until the answer is there', async () => {
  openFrame();
  const refused = Promise.withResolvers<string>();
  _newEntityOpen({ kind: 'contact', subtitle: '', fields: html``, save: () => refused.promise });
  const create = document.querySelector<HTMLButtonElement>('#newEntityModal [type=submit]')!;
  const saving = saveNewEntity();
  expect([create.disabled, create.textContent]).toEqual([true, 'Creating…']);
  refused.resolve('A name is needed');
  await saving;
  expect([create.disabled, create.textContent.trim()]).toEqual([false, 'Create']);
  closeNewEntityModal();
});

test('an account that is found late takes away the refusal for lack of one, and not the notice of somebody who is on file already', async () => {
  openFrame();
  const saidOf = async (outcome: Awaited<ReturnType<NewForm['save']>>): Promise<boolean> => {
    _newEntityOpen({ kind: 'contact', subtitle: '', fields: html`<p id="accountHint"></p>`, save: async () => outcome });
    await saveNewEntity();
    _newEntitySuggest('account', '✓ Linked to "Nordvik"');
    const isSaid = !document.getElementById('newEntityError')!.hidden;
    closeNewEntityModal();
    return isSaid;
  };
  expect(await saidOf('Pick the company from the dropdown')).toBe(false);
  expect(await saidOf({ ok: false, error: 'On file already? Jon.', dupe: { id: 'p1', name: 'Jon' } })).toBe(true);
});
