import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Activity } from '#book/notes/shared/activity.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const start = new Date(2025, 3, 9, 10).toISOString();
const meeting = (more: Partial<Activity>): Activity => ({ id: 'm1', subject: 'Demo', activityType: 'demo', meetingStart: start, ...more });
const held = { status: 'done', outcome: 'held' };
const words = (html: string): string => {
  document.createElement('div').innerHTML = html;
  return html
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
};

const fix = 'Add a note Fix date or account After the meeting ›';
const rescheduleMail = { from: 'dana@harlow.example', said: 'can we move it' } as NonNullable<Activity['rescheduleMail']>;
test.each([
  [{ ...held, heldVia: 'auto' }, `✓ Held · logged automatically Not held? Rescheduled? ${fix}`],
  [{ ...held, heldVia: 'recording' }, `✓ Held · recorded ${fix}`],
  [{ ...held, heldVia: 'user' }, `✓ Held · you said so ${fix}`],
  [{ status: 'cancelled', outcome: 'not_held' }, '✗ Not held It was held'],
  [{ status: 'open', rescheduleMail }, '⚠ dana@harlow.example wrote “can we move it” Held anyway Rescheduled Not held'],
  [{ status: 'open', outcome: 'rescheduled' }, '↻ Rescheduled Set the new time'],
  [{ status: 'open' }, ''],
  [{ ...held, activityType: 'task' }, ''],
])('a meeting with %o reads "%s"', (fields, text) => {
  expect(words(String(on.chipFor({ id: 'm1', _act: meeting(fields) })))).toBe(text);
});

const page = {
  '/api/entity-layout': { ok: true, layout: [{ type: 'notes', enabled: true, x: 1, y: 1, w: 12, h: 6 }] },
  '/api/entity-signals': { ok: true },
  '/api/entity/company/co-1': { ok: true, record: { id: 'co-1', companyName: 'Marsvik' } },
  'GET /api/entity/note': {
    ok: true,
    records: [
      { id: 'n1', text: 'They want prices.', activityId: 'm1', date: new Date(2025, 3, 10).toISOString() },
      { id: 'n2', text: 'Dana: Hello there, we begin.', isTranscript: true, activityId: 'm1', date: start },
    ],
  },
  'GET /api/activities': {
    ok: true,
    activities: [meeting({ ...held, heldVia: 'auto' }), meeting({ id: 'm2', subject: 'Demo again', companyId: '' })],
  },
};
beforeEach(async () => {
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
  Object.assign(answers, page);
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(document.querySelector('#zvHeld_m1')).not.toBeNull());
  asked.length = 0;
});
const chip = (): HTMLElement => document.querySelector<HTMLElement>('#zvHeld_m1')!;
const press = (label: string, within: ParentNode = document): void =>
  [...within.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === label)?.click();

test('a meeting and its notes are one row, which takes the user’s word', async () => {
  const rows = [...document.querySelectorAll<HTMLElement>('[data-ntrow]')].map(({ dataset }) => dataset['ntrow']);
  expect(rows).toEqual(['n1', 'n2', 'm2']);
  expect(words(chip().innerHTML)).toBe(`↳ Demo ✓ Held · recorded ${fix}`);
  answers['/api/meetings/held'] = { ok: false, error: 'That meeting is not on the books any more.' };
  await on._zvMeetingHeld('m1', 'not_held');
  expect(chip().textContent).toContain('That meeting is not on the books any more.');
  answers['/api/meetings/held'] = { ok: true, activity: meeting({ status: 'cancelled', outcome: 'not_held' }) };
  await on._zvMeetingHeld('m1', 'not_held');
  expect(words(chip().innerHTML)).toBe('✗ Not held It was held');
});

test('the sheet sends what was changed alone, and stays when that is refused', async () => {
  press('Fix date or account', chip());
  const save = document.querySelector<HTMLButtonElement>('#zvMeetFixSave')!;
  const wrong = (): string => document.querySelector('#zvMeetFixErr')?.textContent ?? '';
  await on._zvMeetingFixSave();
  expect(wrong()).toMatch(/^Nothing is changed yet/);
  on._zvMeetingFixTo('co-2', 'Harlow');
  expect(document.querySelector('#zvMeetFixAcct')?.textContent).toBe('Will move to Harlow');
  answers['/api/meetings/correct'] = { ok: false, error: 'That account is gone.' };
  await on._zvMeetingFixSave();
  expect([wrong(), save.disabled, save.textContent]).toEqual(['That account is gone.', false, 'Save']);
  expect(asked.find(({ path }) => path === '/api/meetings/correct')?.body).toEqual({ activityId: 'm1', companyId: 'co-2' });
  answers['/api/meetings/correct'] = { ok: true, subject: 'Demo', changed: ['on Harlow'] };
  await on._zvMeetingFixSave();
  await vi.waitFor(() => expect(document.querySelector('#zvMeetFix')).toBeNull());
  expect(document.querySelector('.toast-msg')?.textContent).toBe('“Demo” is now on Harlow.');
});

test('what was typed for a captured meeting survives each new drawing of its form, and a new capture begins anew', () => {
  const form = document.createElement('div');
  document.body.append(form);
  const draw = (subject: string): void => {
    form.innerHTML = `<input id="zvMeetSubj" value="${subject}"><input id="zvMeetDate" value="2025-04-10"><select id="zvMeetType"><option>call<option>demo</select>`;
    on._zvMeetKeepApply();
  };
  const values = (): string[] => ['Subj', 'Date', 'Type'].map((name) => document.querySelector<HTMLInputElement>(`#zvMeet${name}`)!.value);
  draw('Meeting');
  for (const [id, value] of [
    ['zvMeetDate', '2025-04-08'],
    ['zvMeetType', 'demo'],
  ] as const) {
    const control = document.querySelector<HTMLInputElement>(`#${id}`)!;
    control.value = value;
    control.dispatchEvent(new Event('input'));
  }
  draw('Meeting with Harlow');
  expect(values()).toEqual(['Meeting with Harlow', '2025-04-08', 'demo']);
  on._zvMeetKeepReset();
  draw('Meeting');
  expect(values()).toEqual(['Meeting', '2025-04-10', 'call']);
});
