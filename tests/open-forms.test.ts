import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a form that stood open keeps what another window changed of the same thing', async () => {
  await using app = await startApp({ packs: ['real_estate'] });
  const page = await app.open();
  const read = async <Answer>(path: string): Promise<Answer> => (await app.request(`/api/${path}`)).json() as Promise<Answer>;
  const post = async (path: string, body: object): Promise<void> => {
    const answer = await app.request(`/api/${path}`, { method: 'POST', body: JSON.stringify(body) });
    expect(await answer.json(), path).toMatchObject({ ok: true });
  };
  const type = (id: string, text: string): Promise<unknown> =>
    page.evaluate(([where, value]) => Object.assign(document.getElementById(where!)!, { value }), [id, text]);

  const rule = { id: 'r1', name: 'Call', enabled: true, trigger: { type: 'clicked' }, actions: [{ type: 'mark_hot' }] };
  await post('automations', { op: 'save', rule });
  await page.evaluate(`goPanel('config:automations').then(() => _autoEdit('r1'))`);
  await post('automations', { op: 'save', rule: { ...rule, minScore: 40, enabled: false } });
  await type('autoName', 'Mine');
  await page.evaluate(`_autoSaveRule('r1')`);
  const { rules } = await read<{ rules: { id: string }[] }>('automations');
  expect(rules.find(({ id }) => id === 'r1')).toMatchObject({ ...rule, name: 'Mine', minScore: 40, enabled: false });

  await post('brand-kits', { kit: { name: 'Quill' } });
  const kits = async (): Promise<{ id: string }[]> => (await read<{ kits: { id: string }[] }>('brand-kits')).kits;
  const [kit] = await kits();
  await page.evaluate(`goPanel('config').then(() => _cfgSub('look', ''))`);
  await page.locator('#bkName').waitFor({ state: 'attached' });
  await page.evaluate(`editBrandKit('${kit!.id}')`);
  const look = { primaryColor: '#112233', logoBase64: 'data:image/png;base64,AAAA', isDefault: true };
  await post('brand-kits', { kit: { id: kit!.id, ...look } });
  await type('bkFooter', 'Mine');
  await page.evaluate('saveBrandKit()');
  expect(await kits()).toMatchObject([{ ...look, name: 'Quill', footerText: 'Mine' }]);

  // The second half of a double click finds the form empty again.
  await page.locator('#bkName').fill('Varden');
  await page.locator('form:has(#bkName) button[type=submit]').dblclick({ delay: 60 });
  await page.locator('#brandKitList').getByText('Varden').waitFor();
  expect((await read<{ kits: { name: string }[] }>('brand-kits')).kits.map(({ name }) => name)).toEqual(['Quill', 'Varden']);

  const feed = { provider: 'reso', label: 'Coast', baseUrl: 'https://mls.example', agentMlsId: 'a1', auto: false };
  await post('mls/feed/save', feed);
  const feeds = async (): Promise<{ id: string }[]> => (await read<{ feeds: { id: string }[] }>('mls/feeds')).feeds;
  const [{ id: feedId } = { id: '' }] = await feeds();
  await page.evaluate(`goPanel('config').then(() => _cfgSub('integrations', 'crm'))`);
  await page.locator('#mlsForm').waitFor({ state: 'attached' });
  await page.evaluate(`_mlsLoad().then(() => _mlsEdit('${feedId}'))`);
  await post('mls/feed/save', { id: feedId, agentMlsId: 'a2', secret: 'new' });
  await type('mlsF_label', 'Mine');
  await page.evaluate(`_mlsSave(document.createElement('button'))`);
  expect(await feeds()).toMatchObject([{ ...feed, label: 'Mine', agentMlsId: 'a2', secret: expect.stringMatching(/./) }]);

  await page.evaluate(`goPanel('privacy')`);
  await page.locator('#zvPrivMonths').waitFor();
  await post('privacy/retention', { months: 24, mode: 'auto' });
  await page.locator('#zvPrivMonths').selectOption('36');
  await page.evaluate('_zvPrivacyRetention()');
  expect(await read('privacy/status')).toMatchObject({ retention: { months: 36, mode: 'auto' } });

  await post('oneoff-template', { name: 'Hello', subject: 'Hi', htmlBody: '<p>Old</p>' });
  const mails = async (): Promise<{ id: string }[]> => (await read<{ templates: { id: string }[] }>('oneoff-templates')).templates;
  const [mail] = await mails();
  await page.evaluate(`void editOneoffTemplate('${mail!.id}')`);
  await page.locator('dialog').getByLabel('Subject').waitFor();
  await post('oneoff-template', { id: mail!.id, htmlBody: '<p>New</p>' });
  await page.locator('dialog').getByLabel('Subject').fill('Mine');
  await page.locator('dialog').getByRole('button', { name: 'Save' }).click();
  await expect.poll(mails).toMatchObject([{ name: 'Hello', subject: 'Mine', htmlBody: '<p>New</p>' }]);
});
