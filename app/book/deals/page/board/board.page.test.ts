import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers } = serve({});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { openBoard } = await import('./board.ts');

test('a deal stands where it was dropped while that is being saved, and goes back when it is refused', async () => {
  const deal = { id: 'o1', name: 'Loggers', company: 'Marsvik', stage: 'Prospecting' };
  answers['/api/opportunities'] = { ok: true, opps: [deal] };
  const place = document.createElement('div');
  place.style.height = '600px';
  document.querySelector('#main, main, body')!.append(place);
  await openBoard(place);
  const column = (): string | undefined =>
    place.querySelector<HTMLElement>('.deal-card')?.closest<HTMLElement>('.stage-column')?.dataset['stage'];
  await expect.poll(column).toBe('Prospecting');
  for (const [isRefused, stage] of [
    [true, 'Prospecting'],
    [false, 'Proposal'],
  ] as const) {
    const { promise, resolve } = Promise.withResolvers<object>();
    answers['POST /api/opportunities'] = promise;
    const drop = new DragEvent('drop', { dataTransfer: new DataTransfer(), cancelable: true });
    drop.dataTransfer!.setData('text/plain', 'o1');
    const dropped = on._pipeDrop(drop, 'Proposal');
    await expect.poll(column).toBe('Proposal');
    expect(place.querySelector('.deal-card')?.ariaBusy).toBe('true');
    resolve(isRefused ? { ok: false, error: 'No connection.' } : { ok: true, opp: { ...deal, stage: 'Proposal' } });
    await dropped;
    await expect.poll(column).toBe(stage);
    expect(place.querySelector('.deal-card')?.ariaBusy).toBeNull();
  }
  // A closed deal offers no stage, for it would refuse each.
  const ways = async (stage: string): Promise<number> => {
    answers['/api/opportunities'] = { ok: true, opps: [{ ...deal, stage }] };
    await openBoard(place);
    await expect.poll(column).toBe(stage);
    on._pipeMenu(place.querySelector('.deal-card')!, 'o1');
    return document.querySelectorAll('.menu:popover-open button').length;
  };
  expect([await ways('Qualified'), await ways('Closed Won')]).toEqual([8, 1]);
});

test('a file that is dropped where cards, columns or pages are put in order is left to the window', async () => {
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['A plan'], 'Plan.txt'));
  const drop = new DragEvent('drop', { dataTransfer, cancelable: true });
  const button = document.createElement('button');
  on._zvNavBarDragProps(button, 'inbox');
  await Promise.all([on._pipeDrop(drop, 'Proposal'), on._etHdrDrop(drop, 'company', 'city')]);
  on._zvDockDrop(drop, 'panel:inbox');
  button.dispatchEvent(drop);
  expect(drop.defaultPrevented).toBe(false);
});
