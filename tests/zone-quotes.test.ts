import { expect, test } from 'vitest';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

/** A PDF of pages that compress badly: each is a picture of noise. */
function noisyPdf(pages: number): Buffer {
  const [width, height] = [300, 200];
  const objects: Uint8Array[] = [Buffer.from('<< /Type /Catalog /Pages 2 0 R >>')];
  const kids = Array.from({ length: pages }, (_, at) => `${3 + at * 3} 0 R`);
  objects.push(Buffer.from(`<< /Type /Pages /Count ${pages} /Kids [${kids.join(' ')}] >>`));
  const stream = (dictionary: string, data: Uint8Array): Uint8Array =>
    Buffer.concat([Buffer.from(`<< ${dictionary} /Length ${data.length} >>\nstream\n`), data, Buffer.from('\nendstream')]);
  for (let at = 0; at < pages; at += 1) {
    const first = 3 + at * 3;
    const resources = `<< /XObject << /I ${first + 2} 0 R >> >>`;
    objects.push(Buffer.from(`<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 400] /Contents ${first + 1} 0 R /Resources ${resources} >>`));
    objects.push(stream('', Buffer.from('600 0 0 400 0 0 cm /I Do')));
    const noise = Buffer.from(Array.from({ length: width * height * 3 }, () => Math.random() * 256));
    const image = `/Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ColorSpace /DeviceRGB /BitsPerComponent 8`;
    objects.push(stream(image, noise));
  }
  const parts: Uint8Array[] = [Buffer.from('%PDF-1.4\n')];
  const offsets: number[] = [];
  for (const [at, object] of objects.entries()) {
    offsets.push(parts.reduce((sum, { length }) => sum + length, 0));
    parts.push(Buffer.from(`${at + 1} 0 obj\n`), object, Buffer.from('\nendobj\n'));
  }
  const start = parts.reduce((sum, { length }) => sum + length, 0);
  const table = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`).join('');
  const size = objects.length + 1;
  parts.push(
    Buffer.from(`xref\n0 ${size}\n0000000000 65535 f \n${table}trailer << /Size ${size} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF`),
  );
  return Buffer.concat(parts);
}

test('a heavy deck survives leaving at once, and a reader who asks what it costs is answered on their page', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const read = async (path: string): Promise<Record<string, unknown>> =>
    (await app.request(path)).json() as Promise<Record<string, unknown>>;
  const send = (path: string, sent: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(sent) });
  const { userEmail: email, installId } = await read('/api/config');
  await send('/api/config', { appToken: world.cloud.callers.issue({ email: String(email), installId: String(installId) }) });
  const deck = { entityType: 'company', entityId: 'company-5', filename: 'Deck.pdf', mimeType: 'application/pdf' };
  await send('/api/documents/upload', { ...deck, dataB64: noisyPdf(10).toString('base64') });
  const page = await app.open();
  const faults: string[] = [];
  // The quote's own frame runs nothing, and says so.
  page.on('pageerror', ({ message }) => message.includes('sandboxed') || faults.push(message));
  const press = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).last().click();
  const open = (): Promise<unknown> => page.evaluate(`_roomOpen('company-5', 'company')`);
  async function add(kind: string): Promise<void> {
    await press('Add a block');
    await page.locator('#rbAddPop').getByText(kind, { exact: true }).click();
  }

  await open();
  await add('Documents');
  await press('From the account’s files');
  await page.locator('#roomMiniModal').getByText('Deck.pdf').click();
  await page.getByText('10 pages to turn').waitFor();
  await press('Back');
  await open();
  await press('Restore it');
  const { draft } = (await read('/api/room/draft?entityId=company-5')) as { draft: { bytes: number } };
  expect(draft.bytes).toBeGreaterThan(1024 ** 2);

  await add('Pricing');
  await page.getByLabel('Numbers to ask for').fill('Seats');
  await page.locator('.roomCon').first().check();
  await press('Publish');
  await page.getByRole('button', { name: 'Unpublish', exact: true }).waitFor();
  const { room } = (await read('/api/room/prefill?entityId=company-5')) as {
    room: { id: string; url: string; content: { viewers: Record<string, { kind: string }> } };
  };
  const [ref = ''] = Object.entries(room.content.viewers).find(([, { kind }]) => kind === 'buyer') ?? [];
  const reader = await page.context().newPage();
  await reader.goto(personalLink(room.url, ref));
  await reader.locator('[data-tab]', { hasText: 'Pricing' }).click();
  await reader.getByLabel('Seats').fill('5');
  await reader.getByRole('button', { name: 'Request a quote' }).click();
  await reader.getByRole('button', { name: 'OK' }).click();
  await reader.getByText('Quote requested').waitFor();
  await send('/api/room/activity', { id: room.id });

  await page.evaluate('location.reload()');
  await press('Price it now');
  await press('Next');
  await press('Build the proposal');
  await page.locator('#pp-unitPrice-0').fill('1234');
  await press('Save');
  await page.locator('#ppMsg').getByText('v1').waitFor();
  await page.locator('#ppOverlay').getByRole('button', { name: 'Close', exact: true }).first().click();
  await page.getByText('Version 1 of its proposal').waitFor();
  await press('Next');
  await press('Next');
  await press('Post the quote');
  await page.getByText('Version 1 is on').waitFor();
  await reader.getByText('$1,234').first().waitFor({ state: 'attached' });
  expect(faults).toEqual([]);
});
