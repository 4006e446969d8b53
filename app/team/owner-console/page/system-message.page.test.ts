import { expect, test } from 'vitest';
import { openFrame, serve } from '#core/page/testing.ts';

const message = { title: 'New on Monday', body: 'A faster inbox.', link: '', level: 'info', active: true };
const served = serve({ '/api/system-message': { ok: true, message, owner: false } });
const { _renderSystemMessage, _sysMsgDismiss } = await import('./system-message.ts');

test('what the maker tells everybody is put away for good, until it says something else', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="dashSysMsgSlot"></div>');
  const slot = document.getElementById('dashSysMsgSlot')!;
  await _renderSystemMessage();
  expect(slot.textContent).toContain('From zovira');
  _sysMsgDismiss();
  await expect.poll(() => slot.textContent?.trim()).toBe('');
  await _renderSystemMessage();
  expect(slot.textContent?.trim()).toBe('');
  served.answers['/api/system-message'] = { ok: true, message: { ...message, title: 'New on Tuesday' }, owner: false };
  await _renderSystemMessage();
  expect(slot.textContent).toContain('New on Tuesday');
});
