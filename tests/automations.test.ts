import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a ready-made automation is tried on a real record without a trace, runs once it is on, and not when it was left', async () => {
  await using app = await startApp({ companies: 20 });
  const page = await app.open();
  const stage = page.locator('#zvStartStage');
  const press = (name: string | RegExp): Promise<void> => stage.getByRole('button', { name }).first().click();
  const addLead = async (firstName: string): Promise<void> => {
    const record = { firstName, lastName: 'Vornholt', email: `${firstName}@vornholt.example` };
    expect((await app.request('/api/entity/lead', { method: 'POST', body: JSON.stringify({ record }) })).ok).toBe(true);
  };
  const tasksFor = async (name: string): Promise<number> => {
    const { records } = (await (await app.request('/api/entity/activity')).json()) as { records: { subject?: string }[] };
    return records.filter(({ subject }) => subject === `Get in touch with ${name} Vornholt`).length;
  };
  const tryOne = async (): Promise<void> => {
    await page.keyboard.press('Control+,');
    await page.getByRole('tab', { name: 'Automations' }).click();
    await button(page, 'Ready-made').click();
    await press(/^Answer new leads/);
    await press('Continue');
    await press('Try them');
    await stage.getByText('it would fire').waitFor();
  };

  await addLead('Zofia');
  await tryOne();
  expect([(await stage.innerText()).includes('Tried on Zofia Vornholt'), await tasksFor('Zofia')]).toEqual([true, 0]);
  await button(page, 'Companies').click();
  await addLead('Yann');

  await tryOne();
  await press('Turn them on');
  await stage.getByText('On: Answer new leads').waitFor();
  await addLead('Xenia');
  await expect.poll(() => tasksFor('Xenia')).toBe(1);
  expect(await tasksFor('Yann')).toBe(0);
});
