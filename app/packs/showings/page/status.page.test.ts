import { expect, test, vi } from 'vitest';
import { expose } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

test('a day’s status is told as set only when it was', async () => {
  openFrame();
  const { answers } = serve({});
  expose({ _entityDetailState: null, _reRerenderPage: vi.fn(() => Promise.resolve()) });
  const { _sdSetStatus } = await import('./status.ts');
  const told = async (closes: boolean): Promise<string[]> => {
    document.querySelector('#toasts')?.replaceChildren();
    await _sdSetStatus('day-1', 'Cancelled', closes);
    return [...document.querySelectorAll('.toast-title, .toast-msg')].map(({ textContent }) => textContent);
  };
  answers['POST /api/entity/showing_day'] = { ok: false, error: 'Locked.' };
  expect(await told(true)).toEqual(['Could not update the day', 'Locked.']);
  answers['POST /api/entity/showing_day'] = { ok: true, id: 'day-1' };
  answers['/api/showing-day/unpublish'] = { ok: false, error: 'No connection.' };
  expect([await told(true), await told(false)]).toEqual([
    ['Day cancelled', 'The Vozi Zevir is still open: No connection.'],
    ['Day cancelled'],
  ]);
  answers['/api/showing-day/unpublish'] = { ok: true };
  expect(await told(true)).toEqual(['Day cancelled', 'The Vozi Zevir is closed to new answers; what came in stays.']);
});
