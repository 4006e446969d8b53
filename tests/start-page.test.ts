import { expect, onTestFinished, test } from 'vitest';
import { startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('Start opens what is typed without AI, leaves questions to the assistant, and works the tasks of the day', async () => {
  const ai = await startAi();
  onTestFinished(() => ai.close());
  ai.say('We promised them a second quote.');
  await using app = await startApp({ companies: 30 });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  await post('/api/config', { userName: 'Elin Hale', userEmail: 'me@quill.example', ...ai.config('openai') });
  const all = async (type: string): Promise<{ id: string; dueDate?: string }[]> =>
    ((await (await app.request(`/api/entity/${type}`)).json()) as { records: { id: string }[] }).records;
  // The first look at a stale deal adds a task for today; once that is done, later looks add none.
  for (const { id } of await all('opportunity')) await app.request(`/api/opportunity-rating?oppId=${id}`);
  for (const { id, dueDate } of await all('activity')) if (dueDate) await post('/api/entity/activity', { record: { id, status: 'done' } });
  const due = new Date();
  due.setHours(15, 30, 0, 0);
  for (const [at, subject] of ['One', 'Two', 'Three'].entries())
    await post('/api/entity/activity', { record: { id: `t${at}`, subject, dueDate: due.toISOString(), status: 'open' } });

  const page = await app.open();
  await button(page, 'Switch to Start').click();
  const [box, stage] = [page.locator('#zvsInHost #dashInput'), page.locator('#zvStartStage')];
  const type = async (text: string): Promise<void> => {
    await box.fill(text);
    await box.press('Escape');
    await box.press('Enter');
  };
  await type('open deals over $125,000');
  await stage.getByText('Over $125K').waitFor();
  await type('what does tomorrow look like');
  await stage.getByText('Meetings tomorrow').waitFor();
  await type('bring up Marsvki Seafood');
  await page.locator('#edRecordHead', { hasText: 'Marsvik Seafood' }).waitFor();
  // The app's own work may have asked meanwhile.
  expect(ai.asked.filter((one) => /over \$125|tomorrow look|marsvki/i.test(JSON.stringify(one)))).toEqual([]);

  await page.evaluate(`goPanel('summary')`);
  await type('what did we promise them last?');
  await stage.getByText('We promised them a second quote.').waitFor();
  await button(page, 'Back').click();
  await stage.getByText('Meetings tomorrow').waitFor();

  await button(page, 'Start').click();
  await stage.getByText('3 tasks · 3 due today').click();
  await stage.getByText('3 in all').waitFor();
  // Nobody names a task by its number before it is shown.
  await stage.getByText('Three', { exact: true }).waitFor();
  await type('tomorrow 1 3');
  await stage.getByText('Tomorrow: Three').waitFor();
  const moved = (await (await app.request('/api/entity/activity/t2')).json()) as { record: { dueDate: string } };
  due.setDate(due.getDate() + 1);
  expect(moved.record.dueDate).toBe(due.toISOString());
  await button(page, 'Start').click();
  await stage.getByText('1 task · 1 due today').waitFor();
});
