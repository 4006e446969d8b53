import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { openConfig } from '#core/server/config/open.ts';
import { startApp } from './kit/app.ts';

const openTab = (page: Page, tab: string, sub = ''): Promise<unknown> =>
  page.evaluate(`goPanel('config').then(() => _cfgSub('${tab}', '${sub}'))`);
const saved = (page: Page): Promise<unknown> =>
  page.waitForResponse((answer) => answer.url().endsWith('/api/config') && answer.request().method() === 'POST');

test('each card saved alone leaves every other value as it was, and no answer holds a key', async () => {
  await using app = await startApp();
  const keys = {
    psiApiKey: 'secret-psi',
    apolloApiKey: 'secret-apollo',
    aiAnthropicKey: 'secret-a',
    aiOpenaiKey: 'secret-o',
    sfClientSecret: 'secret-sf',
    hubspotToken: 'secret-hs',
  };
  const aiPersona = {
    role: 'Skipper',
    promptLibrary: [{ name: 'Tides', prompt: 'When?', origin: 'pack', showOnContact: true, webSearch: false }],
  };
  const filled = {
    ...keys,
    aiProvider: 'openai',
    signature: 'Ann',
    userName: 'Ann Lee',
    userTitle: 'Cook',
    quotaAmount: 5000,
    retries: 7,
    calIcsOutlook: 'https://cal.example',
    trustedSenders: ['a.example'],
  };
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ ...filled, aiPersona }) });
  await app.restart();
  const page = await app.open();
  const answers: Promise<string>[] = [];
  page.on('response', (answer) => answer.url().includes('/api/') && answers.push(answer.text().catch(() => '')));
  const saves = {
    me: ['saveIdentityConfig', '_saveQuota'],
    ai: ['saveAiConfig', 'saveAiPersonaConfig'],
    crm: ['saveSfConfig', '_hsSave'],
    email: ['_saveMailIntake'],
  };
  for (const [place, names] of Object.entries(saves)) {
    await openTab(page, place === 'me' ? 'me' : 'integrations', place);
    for (const name of names) await page.evaluate(`${name}()`);
  }
  await openTab(page, 'integrations', 'advanced');
  await page.getByRole('checkbox', { name: 'Let the AI write its reads of zones' }).uncheck({ force: true });
  await page.locator('.card', { hasText: 'Keys, audits' }).getByRole('button', { name: 'Save' }).click();
  await Promise.all([saved(page), page.getByRole('button', { name: 'Yes, save it' }).click()]);
  await page.getByText('Not running: switched off.').waitFor();

  expect((await Promise.all(answers)).join()).not.toContain('secret-');
  const rules = [{ secrets: [...Object.keys(keys), 'aiApiKey', 'calIcsOutlook'] }];
  expect(openConfig(app.dataDir, rules).load()).toMatchObject({
    ...filled,
    aiApiKey: 'secret-o',
    aiPersona: { roleCustom: 'Skipper', promptLibrary: aiPersona.promptLibrary },
  });
});

test('a card that stood open while another window saved writes nothing back over it', async () => {
  await using app = await startApp();
  const page = await app.open();
  const client = { clientId: 'google', clientSecret: 'secret-google' };
  // What another window saves; then a field of the card, what is typed there, and what saves it.
  const cards: [place: string, elsewhere: object, field: string, save: string][] = [
    [
      'ai',
      { aiProvider: 'anthropic', aiAnthropicKey: 'secret-anthropic', aiMode: 'local', aiPersona: { targetCustomer: 'Harbours' } },
      'cfgAiModel',
      'await saveAiPersonaConfig(); await saveAiConfig()',
    ],
    [
      'crm',
      { sfClientId: 'client', sfClientSecret: 'secret-salesforce', hubspotToken: 'secret-hubspot' },
      'cfgSfLoginHost',
      '_hsSave(); await saveSfConfig()',
    ],
    ['email', { gmailEmail: 'ann@quill.example', gmailAppPassword: 'secret-password' }, 'cfgAllowedSendFrom', 'await saveEmailConfig()'],
    ['email', { outlookClientId: 'registered', outlookClientSecret: 'secret-outlook' }, 'cfgOutlookTenant', 'await saveOutlookOAuth()'],
    ['email', { gmail: { ...client, refreshToken: 'secret-refresh', calendar: true } }, 'cfgGmailClientId', 'await disconnectGmail()'],
    ['calendar', { googleClientId: 'google', googleClientSecret: 'secret-calendar' }, 'cfgCalIcsOutlook', 'await saveCalendarSettings()'],
  ];
  for (const [place, change, field, save] of cards) {
    await openTab(page, 'integrations', place);
    await page.locator(`#${field}`).waitFor({ state: 'attached' });
    await app.request('/api/config', { method: 'POST', body: JSON.stringify(change) });
    await page.evaluate(`(async () => { document.getElementById("${field}").value = "mine"; ${save}; })()`);
  }
  const secrets = [
    'aiAnthropicKey',
    'aiApiKey',
    'sfClientSecret',
    'hubspotToken',
    'gmailAppPassword',
    'outlookClientSecret',
    'googleClientSecret',
    'calIcsOutlook',
  ];
  const kept = openConfig(app.dataDir, [{ secrets: [...secrets, 'gmail.clientSecret', 'gmail.refreshToken'] }]).load();
  const elsewhere = Object.assign({}, ...cards.map(([, change]) => change)) as object;
  expect(kept).toMatchObject({
    ...elsewhere,
    gmail: client,
    aiApiKey: 'secret-anthropic',
    aiModel: 'mine',
    sfLoginHost: 'mine',
    allowedSendFrom: 'mine',
    outlookTenant: 'mine',
    calIcsOutlook: 'mine',
  });
  expect(kept.gmail?.refreshToken).toBeUndefined();
});

test('a pasted signature keeps its table and loses its scripts, and a refused save says so', async () => {
  await using app = await startApp();
  const page = await app.open();
  await openTab(page, 'me');
  const pasted =
    '<style>p{}</style><!--[if mso]>x<![endif]--><table><tr><td onclick="x()"><a href="java&#9;script:x()">Ann</a></td></tr></table>';
  const paste = (box: Element, text: string): unknown => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/html', text);
    return box.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  };
  await Promise.all([saved(page), page.locator('#cfgSignature').evaluate(paste, pasted)]);
  expect(await (await app.request('/api/config')).json()).toMatchObject({
    signature: '<table><tbody><tr><td><a target="_blank" rel="noopener">Ann</a></td></tr></tbody></table>',
  });
  expect(await page.locator('#sigPreview td').textContent()).toBe('Ann');

  await page.route('**/api/config', (route) => route.fulfill({ status: 500, json: { ok: false, error: 'The disk is full.' } }));
  await page.locator('#cfgSignature').fill('Ann Lee');
  await page.getByText('Save failed: The disk is full.').waitFor();
});
