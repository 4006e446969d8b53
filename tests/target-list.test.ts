import { expect, test } from 'vitest';
import { startApollo } from '../services/stand-ins/apollo.ts';
import { startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';

test('new companies are found past a failing page, and end on one list with their people and a grade', async () => {
  const at = (many: number): number[] => Array.from({ length: many }, (_, one) => one);
  const apollo = await startApollo({
    organizations: at(30).map((one) => ({ name: `Polar ${one}`, primary_domain: `polar${one}.example`, industry: 'Dairy' })),
    people: at(30).map((one) => ({
      id: `p${one}`,
      first_name: 'Ida',
      last_name: `Holm${one}`,
      title: 'Owner',
      domain: `polar${one}.example`,
    })),
  });
  const ai = await startAi({ json: { grade: 'B', score: 78, findings: ['Need: yes'] } });
  await using app = await startApp({ companies: 20 });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  const aiPersona = { targetCustomer: 'Dairies', industry: 'Dairy' };
  await post('/api/config', { ...ai.config('openai'), aiPersona, apolloUrl: apollo.url, apolloApiKey: apollo.key });
  await post('/api/entity/company', { record: { companyName: 'Polar 2', companyUrl: 'polar2.example' } });
  apollo.brokenPage = 2;

  const page = await app.open();
  const stage = page.locator('#zvStartStage');
  const press = (name: string): Promise<void> => stage.getByRole('button', { name, exact: true }).first().click();
  await page.waitForFunction(() => '_zvsWizOpen' in globalThis);
  await page.evaluate('window._zvsWizOpen("target_list")');
  await stage.getByLabel('Job titles you want').fill('owner');
  await stage.getByLabel('Companies', { exact: true }).fill('50');
  await press('Continue');
  await stage.getByText('Apollo answered 500').waitFor();
  const ticks = stage.getByRole('checkbox');
  expect([await ticks.count(), await stage.getByRole('checkbox', { name: 'Polar 2', exact: true }).isChecked()]).toEqual([25, false]);
  for (const one of at(25).slice(4)) await stage.getByRole('checkbox', { name: `Polar ${one}`, exact: true }).uncheck();
  await press('Continue');
  await stage.getByText('surname hidden').first().waitFor();
  await press('Continue');
  await stage.getByText(/^Reveal 3 people/).click();
  await press('Add them');
  await stage.getByText('ICP fit scored for 3 companies: 3 strong').waitFor();
  await stage.getByText('3 people added, each on their account.').waitFor();

  const { records } = (await (await app.request('/api/entity/company')).json()) as {
    records: { companyName?: string; icpGrade?: string }[];
  };
  const polar = records
    .filter(({ companyName }) => companyName?.startsWith('Polar'))
    .map(({ companyName, icpGrade }) => `${companyName} ${icpGrade}`);
  expect(polar.toSorted()).toEqual(['Polar 0 B', 'Polar 1 B', 'Polar 2 undefined', 'Polar 3 B']);
  await Promise.all([apollo.close(), ai.close()]);
});
