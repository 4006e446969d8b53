import { expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';

test('what was written from a former address stays the user’s own; one that was only typed is forgotten', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ gmailEmail: 'me@quil.example', userEmail: 'me@quil.example' });
  await app.saveConfig({ gmailEmail: 'me@quill.example', userEmail: 'me@quill.example', allowedSendFrom: 'sales@quill.example' });
  await app.store.put('email', {
    id: 'm',
    dir: 'out',
    accountEmail: 'me@quill.example',
    from: 'me@quill.example',
    to: 'ann@harlow.example',
  });
  await app.saveConfig({ gmailEmail: 'me@marsvik.example' });
  await app.saveConfig({ userEmail: 'me@marsvik.example' });
  await vi.waitFor(() => expect(app.loadConfig().allowedSendFrom).toBe('sales@quill.example, me@quill.example'));
  await app.close();
});
